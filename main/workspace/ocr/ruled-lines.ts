const WHITE = 255;
/** A line is at least this long, as a share of the page's longer side, and this many times as long as it is thick. */
const MIN_LENGTH_SHARE = 1 / 14;
const MIN_SLENDERNESS = 30;
/** Noise breaks a line for a pixel or two. */
const MAX_BREAK = 3;
/** The pixels beside a line that are darker than paper, but not yet ink. */
const FRINGE = 3;

interface GrayImage {
  data: Uint8ClampedArray;
  width: number;
  height: number;
}

/** The ink of a line in one row of pixels; where a character touches it, the line is taken to go on as it came. */
interface Section {
  y: number;
  from: number;
  to: number;
  standsAlone: boolean;
}

/**
 * Whitens the upright lines of tables, also slightly tilted ones: the engine reads "|9.4" as "19.4". Level lines stay,
 * since without them it reads a table column by column.
 */
export function eraseUprightLines({ data, width, height }: GrayImage, threshold: number): void {
  const minLength = Math.max(width, height) * MIN_LENGTH_SHARE;
  const maxThickness = minLength / 10;
  const isInk = (x: number, y: number) => x >= 0 && x < width && (data[(y * width + x) * 4] ?? WHITE) <= threshold;

  const sectionAt = (y: number, near: number): Section | undefined => {
    const start = [near, near - 1, near + 1].find((x) => isInk(x, y));
    if (start === undefined) return undefined;
    let [from, to] = [start, start];
    while (to - from <= maxThickness && isInk(from - 1, y)) from--;
    while (to - from <= maxThickness && isInk(to + 1, y)) to++;
    return { y, from, to, standsAlone: true };
  };

  const follow = (start: Section, step: 1 | -1): Section[] => {
    const sections: Section[] = [];
    let [last, usual, missing] = [start, start.to - start.from, 0];
    for (let y = start.y + step; y >= 0 && y < height && missing <= MAX_BREAK; y += step) {
      const found = sectionAt(y, (last.from + last.to) >> 1);
      missing = found ? 0 : missing + 1;
      const standsAlone = found && found.to - found.from <= Math.min(usual + 2, maxThickness);
      last = standsAlone ? found : { ...last, y, standsAlone: false };
      usual += (last.to - last.from - usual) / 16;
      sections.push(last);
    }
    return sections;
  };

  const erase = ({ y, from, to }: Section) => {
    const [left, right] = [Math.max(0, from - FRINGE), Math.min(width - 1, to + FRINGE)];
    const isCrossed = isInk(left - 1, y) && isInk(right + 1, y);
    if (!isCrossed) data.fill(WHITE, (y * width + left) * 4, (y * width + right + 1) * 4);
  };

  for (let y = 0; y < height; y += Math.ceil(minLength / 4)) {
    for (let x = 0; x < width; x++) {
      const seed = isInk(x, y) && sectionAt(y, x);
      if (!seed) continue;
      x = seed.to;
      if (seed.to - seed.from >= maxThickness) continue;
      const line = [seed, ...follow(seed, -1), ...follow(seed, 1)];
      const length = line.filter(({ standsAlone }) => standsAlone).length;
      if (length >= Math.max(minLength, MIN_SLENDERNESS * (seed.to - seed.from + 1))) line.forEach(erase);
    }
  }
}
