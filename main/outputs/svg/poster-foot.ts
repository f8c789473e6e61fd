// The reference block and the footer line below it.

import type { JsonObject } from '../../../contracts/values.ts';
import { listField, requireText, textField } from '../fields.ts';
import { type PosterPage, WHITE } from './poster-page.ts';
import { filledTexts, linesOf, linesWithin } from './poster-text.ts';
import { svgRect, svgText } from './svg-elements.ts';

const COLUMN_GAP = 22;
const REFERENCE = { size: 14.5, lineHeight: 19 };
const FOOTER = { size: 16, lineHeight: 20, anchor: 'middle' } as const;

export interface PosterFoot {
  footer: string[];
  footerHeight: number;
  /** The lines of each column. */
  references: string[][];
  referencesHeight: number;
}

/**
 * The outer width is shared out after the gaps between columns are taken off. Measuring and
 * drawing both use this, so wrapped lines fit the columns they are drawn in.
 */
const referenceColumnWidth = ({ contentWidth, columns }: PosterPage) =>
  (contentWidth - COLUMN_GAP * (columns - 1)) / columns;

function referenceColumns(input: JsonObject, page: PosterPage): string[][] {
  const given = listField(input, 'references').map((reference, index) =>
    requireText(reference, `第 ${index + 1} 条参考文献必须是字符串。`),
  );
  // The 22 leaves 12 to the left of the text, where drawReferences starts it, and 10 to the right.
  const units = (referenceColumnWidth(page) - 22) / REFERENCE.size;
  // Numbers are given after filledTexts has run, so they follow on without gaps.
  const entries = filledTexts(given).map((reference, index) => linesOf(`[${index + 1}] ${reference}`, units));
  // Entries are shared out by count and not by length, and none is split between columns. Seven
  // entries in three columns give 3, 3 and 1; four give 2, 2 and an empty column.
  const share = Math.ceil(entries.length / page.columns);
  return Array.from({ length: page.columns }, (_, column) =>
    entries.slice(column * share, (column + 1) * share).flat(),
  );
}

export function measureFoot(input: JsonObject, page: PosterPage): PosterFoot {
  const line = filledTexts([textField(input, 'contact'), textField(input, 'footer')]).join('  ·  ');
  const footer = linesWithin(line, page.contentWidth / FOOTER.size, 2, '联系方式或页脚超过两行容量，请精简后重试。');
  // One line takes 50 and two take 70. Without a footer, 20 remain as the lower margin.
  const footerHeight = footer.length > 0 ? 30 + FOOTER.lineHeight * footer.length : 20;

  const references = referenceColumns(input, page);
  const longest = Math.max(...references.map((lines) => lines.length));
  // Ten lines in the longest column need 58 + 190 + 18 = 266. Without references the height is 0,
  // which is also the sign for drawReferences to draw nothing.
  const referencesHeight = longest > 0 ? 58 + REFERENCE.lineHeight * longest + 18 : 0;
  if (referencesHeight > page.maxReferencesHeight) {
    throw new Error('参考文献区超过页面容量，请减少条目或缩短为规范的精简引文格式。');
  }
  return { footer, footerHeight, references, referencesHeight };
}

function drawReferences({ references, referencesHeight: height }: PosterFoot, page: PosterPage, y: number): string[] {
  if (height === 0) return [];
  const { margin: x, contentWidth: width, theme } = page;
  const step = referenceColumnWidth(page) + COLUMN_GAP;
  return [
    svgRect({ x, y, width, height }, WHITE, theme.line, 1.2),
    svgRect({ x, y, width, height: 42 }, theme.accentDark),
    svgText(['参考文献'], x + 14, y + 29, { size: 22, color: WHITE, weight: 720 }),
    ...references.map((lines, column) =>
      svgText(lines, x + 12 + column * step, y + 62, { ...REFERENCE, color: theme.ink }),
    ),
  ];
}

export function drawFoot(foot: PosterFoot, page: PosterPage, canvasHeight: number): string[] {
  // The foot is placed upwards from the lower edge, with the references directly on top of the
  // footer. The canvas height must therefore already include both heights.
  const footerTop = canvasHeight - foot.footerHeight;
  return [
    ...drawReferences(foot, page, footerTop - foot.referencesHeight),
    svgText(foot.footer, page.width / 2, footerTop + 24, { ...FOOTER, color: page.theme.muted }),
  ];
}
