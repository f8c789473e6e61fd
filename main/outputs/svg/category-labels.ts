import { textWidthUnits, wrapText } from '../line-breaking.ts';

const MIN_SPACING = 80;
const GAP = 8;
const MAX_LINES = 3;
/** More than three lines of the widest chart hold. */
const MAX_CHARS = 1_000;

/** The text's first lines. What they can't hold is marked by an ellipsis. */
export function fitText(text: string, maximumUnits: number, maximumLines: number): string[] {
  const lines = wrapText(text.slice(0, MAX_CHARS), maximumUnits);
  if (lines.length <= maximumLines) return lines;
  let last = lines[maximumLines - 1] ?? '';
  while (last && textWidthUnits(`${last}…`) > maximumUnits) last = last.slice(0, -1);
  return [...lines.slice(0, maximumLines - 1), `${last}…`];
}

/**
 * The lines under each category. Where many share the width only every so many have a label; the last category keeps
 * its own if that is room enough.
 */
export function labelCategories(categories: string[], width: number, fontSize: number): string[][] {
  const { length } = categories;
  const spacing = width / length;
  const stride = Math.max(1, Math.ceil(length / Math.max(7, Math.floor(width / MIN_SPACING))));
  const linesOf = (index: number) => fitText(categories[index] ?? '', (stride * spacing - GAP) / fontSize, MAX_LINES);
  const widthOf = (index: number) => Math.max(...linesOf(index).map(textWidthUnits)) * fontSize;

  const last = length - 1;
  const distance = last % stride;
  const hasRoom = (widthOf(last - distance) + widthOf(last)) / 2 + GAP <= distance * spacing;
  return categories.map((_, index) => (index % stride === 0 || (index === last && hasRoom) ? linesOf(index) : []));
}
