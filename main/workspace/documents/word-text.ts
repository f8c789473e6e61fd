// The text that a reader of a Word document sees.

import { cleanText } from './reading.ts';
import { symbolText } from './word-symbols.ts';
import { elements, tags, textAfter, xmlAttribute } from './xml-scan.ts';

export interface WordParagraph {
  text: string;
  style?: string;
  numbered: boolean;
}

const CHARACTER_ELEMENTS: Record<string, string> = {
  'w:tab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:nobreakhyphen': '-',
};
/** Tracked deletions, and the place from which text was moved away. */
const REMOVED_CONTENT = ['w:del', 'w:movefrom'];
const SCANNED = ['w:p', 'w:t', 'w:sym', 'w:pstyle', 'w:numpr', ...REMOVED_CONTENT, ...Object.keys(CHARACTER_ELEMENTS)];

/** All paragraphs in the order in which they begin, so those of a text box follow the one that holds the box. */
export function wordParagraphs(xml: string): WordParagraph[] {
  const paragraphs: WordParagraph[] = [];
  const unclosed: WordParagraph[] = [];
  let removedDepth = 0;
  for (const tag of tags(xml, ...SCANNED)) {
    const current = unclosed.at(-1);
    if (REMOVED_CONTENT.includes(tag.name)) {
      removedDepth += { open: 1, close: -1, empty: 0 }[tag.kind];
    } else if (tag.kind === 'close') {
      if (tag.name === 'w:p') unclosed.pop();
    } else if (tag.name === 'w:p') {
      const paragraph = { text: '', numbered: false };
      paragraphs.push(paragraph);
      if (tag.kind === 'open') unclosed.push(paragraph);
    } else if (!current) {
      continue;
    } else if (tag.name === 'w:pstyle') {
      current.style ??= xmlAttribute(tag.attributes, 'w:val') ?? xmlAttribute(tag.attributes, 'val');
    } else if (tag.name === 'w:numpr') {
      current.numbered = true;
    } else if (removedDepth <= 0) {
      current.text +=
        tag.name === 'w:sym' ? symbolText(tag.attributes) : (CHARACTER_ELEMENTS[tag.name] ?? textAfter(xml, tag));
    }
  }
  return paragraphs.map((paragraph) => ({ ...paragraph, text: cleanText(paragraph.text) }));
}

const paragraphTexts = (xml: string) => wordParagraphs(xml).map(({ text }) => text);

/** The text of a whole header, footer, notes or comments part, a line for each paragraph. */
export function visibleWordText(xml: string): string {
  return cleanText(paragraphTexts(xml).join('\n'));
}

/** The cell texts of a table's rows. A nested table is part of its cell's text. */
export function wordTable(xml: string): string[][] {
  const cellText = (cell: string) => paragraphTexts(cell).filter(Boolean).join(' / ');
  return Array.from(elements(xml, 'w:tr'), (row) =>
    Array.from(elements(row.content, 'w:tc'), (cell) => cellText(cell.content)),
  ).filter((cells) => cells.length > 0);
}
