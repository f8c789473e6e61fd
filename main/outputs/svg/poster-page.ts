// The sizes and colours that follow from a poster's choices. Lengths are layout units, two to the millimetre.

import { type JsonObject, oneOf } from '../../../contracts/values.ts';

export const UNITS_PER_MM = 2;
export const WHITE = '#FFFFFF';

/**
 * The themes share one set of keys. Panels look colours up by key, and a key missing from one
 * theme would drop out of keyof PosterTheme and fail type checking where it is used.
 */
const posterThemes = {
  forest: {
    paper: '#F8FAF6',
    panel: '#FFFFFF',
    ink: '#16251B',
    muted: '#526057',
    accent: '#1D5A35',
    accentDark: '#143D26',
    line: '#9BAA9D',
    pale: '#EAF2E8',
    result: '#EEF5EE',
    conclusion: '#FFF7DC',
    highlight: '#8A5A00',
  },
  ocean: {
    paper: '#F7FBFC',
    panel: '#FFFFFF',
    ink: '#132A34',
    muted: '#53666E',
    accent: '#17677A',
    accentDark: '#104755',
    line: '#96ADB4',
    pale: '#E5F2F5',
    result: '#EDF6F8',
    conclusion: '#FFF4D8',
    highlight: '#8A5700',
  },
  earth: {
    paper: '#FBF9F2',
    panel: '#FFFFFF',
    ink: '#30271D',
    muted: '#675F55',
    accent: '#7A531E',
    accentDark: '#543812',
    line: '#B1A58E',
    pale: '#F4EEDC',
    result: '#F7F1E4',
    conclusion: '#EEF5E8',
    highlight: '#315C24',
  },
};

const PAGE_SIZES = {
  A0: { shortMm: 841, longMm: 1189, margin: 42, logoSize: 112, maxReferencesHeight: 420 },
  A1: { shortMm: 594, longMm: 841, margin: 34, logoSize: 96, maxReferencesHeight: 310 },
};

const ORIENTATIONS = {
  portrait: { columns: 2, titleSize: 62, leastHeightShare: 0.72 },
  landscape: { columns: 3, titleSize: 60, leastHeightShare: 0.78 },
};

/**
 * A text size serves twice: it is the drawn font size, and panels divide their width by it to find
 * how much fits on a line. A larger size therefore also produces more lines.
 */
const DENSITIES = {
  dense: {
    body: { size: 20, lineHeight: 27 },
    caption: { size: 15.5, lineHeight: 21 },
    heading: { size: 27, lineHeight: 34 },
    gap: 18,
  },
  balanced: {
    body: { size: 22, lineHeight: 30 },
    caption: { size: 17, lineHeight: 23 },
    heading: { size: 29, lineHeight: 37 },
    gap: 24,
  },
};

export function posterPage(input: JsonObject) {
  const orientation = oneOf(['landscape'], input.orientation, 'portrait');
  const pageSize = oneOf(['A1'], input.pageSize, 'A0');
  // The two millimetre sides are taken out here, so that only the remaining settings are spread
  // into the page.
  const { shortMm, longMm, ...paper } = PAGE_SIZES[pageSize];
  const format = ORIENTATIONS[orientation];
  const density = DENSITIES[oneOf(['balanced'], input.density, 'dense')];
  const [widthMm, heightMm] = orientation === 'portrait' ? [shortMm, longMm] : [longMm, shortMm];
  // A portrait A0 is 841 * 2 = 1682 wide. Less two margins of 42 that leaves 1598, and with the
  // dense gap of 18 each of the two columns gets 790.
  const width = widthMm * UNITS_PER_MM;
  const contentWidth = width - 2 * paper.margin;
  // The spread groups have no key in common. A new key that repeats one of another group would
  // silently replace it.
  return {
    orientation,
    pageSize,
    pageMode: oneOf(['a-series'], input.pageMode, 'fit'),
    theme: posterThemes[oneOf(['ocean', 'earth'], input.theme, 'forest')],
    ...paper,
    ...format,
    ...density,
    width,
    greatestHeight: heightMm * UNITS_PER_MM,
    contentWidth,
    columnWidth: (contentWidth - density.gap * (format.columns - 1)) / format.columns,
  } as const;
}

export type PosterPage = ReturnType<typeof posterPage>;
export type PosterTheme = PosterPage['theme'];
