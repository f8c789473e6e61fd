/** A full-width mark brings its own blank. */
const BLANK = '[\\s，。；：、！？]';

/** "$R^2=0.93$", but neither "$2 + $3" nor "$2+$3": no blank stands right inside its dollars, and no digit behind. */
export const DOLLAR_FORMULA = new RegExp(`\\$(?!${BLANK})[^$]+(?<!${BLANK})\\$(?!\\d)`);
