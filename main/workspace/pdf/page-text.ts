import { clamp } from '../../../contracts/values.ts';
import { cleanText } from '../documents/reading.ts';
import type { PdfTextItem } from './pdf-document.ts';

/** How far, in points, the baseline may move within one line, as it does for a subscript. */
const lineTolerance = (height: number) => clamp(0.55 * height, 2, 8);
/** The widest gap, in points, between two items of one word. */
const letterGap = (height: number) => Math.max(1.5, 0.18 * height);

/** Rebuilds the lines of a page from its positioned runs of text. */
export function pdfText(items: readonly PdfTextItem[]): string {
  const lines: string[] = [];
  let line = '';
  // A position that is not known is NaN, and no distance from it counts as large.
  let previous = { y: Number.NaN, endX: Number.NaN, height: 0 };
  const closeLine = () => {
    if (line.trim()) lines.push(cleanText(line));
    line = '';
  };
  for (const item of items) {
    const [, , , verticalScale = 0, x = Number.NaN, y = Number.NaN] = item.transform;
    const height = Math.abs(item.height ?? verticalScale);
    const startsLine = Math.abs(y - previous.y) > lineTolerance(Math.max(height, previous.height));
    if (startsLine) closeLine();
    if (line && x - previous.endX > letterGap(height) && !/\s/.test(line.slice(-1))) line += ' ';
    line += item.str;
    previous = { y: Number.isFinite(y) ? y : previous.y, endX: x + Math.abs(item.width ?? 0), height };
    // The last item of a line stays on it: a change of font may fall in the middle of a word.
    if (item.hasEOL) closeLine();
  }
  closeLine();
  return lines.join('\n');
}
