// The text that a reader of a Word document sees.

import { clamp } from '../../../contracts/values.ts';
import { cleanText } from './reading.ts';
import { RunText } from './run-text.ts';
import type { ListPlace } from './word-lists.ts';
import { symbolText } from './word-symbols.ts';
import { attributesOf, elements, firstElement, tags, textAfter, xmlAttribute } from './xml-scan.ts';

export interface WordParagraph {
  text: string;
  style?: string;
  /** Set for an item of a list. */
  list?: ListPlace;
}

const CHARACTER_ELEMENTS: Record<string, string> = {
  'w:tab': '\t',
  'w:br': '\n',
  'w:cr': '\n',
  'w:nobreakhyphen': '-',
};
/** Tracked deletions, and the place from which text was moved away. */
const REMOVED_CONTENT = ['w:del', 'w:movefrom'];
const SCANNED = [
  'w:p',
  'w:r',
  'w:t',
  'w:sym',
  'w:pstyle',
  'w:numpr',
  'w:numid',
  'w:ilvl',
  'w:vertalign',
  'w:rprchange',
  ...REMOVED_CONTENT,
  ...Object.keys(CHARACTER_ELEMENTS),
];
/** A wider cell can't come from Word. */
const MAX_SPANNED_COLUMNS = 63;

/** All paragraphs in the order in which they begin, so those of a text box follow the one that holds the box. */
export function wordParagraphs(xml: string): WordParagraph[] {
  const paragraphs: (Omit<WordParagraph, 'text'> & { runs: RunText })[] = [];
  const unclosed: typeof paragraphs = [];
  let removedDepth = 0;
  for (const tag of tags(xml, ...SCANNED)) {
    const current = unclosed.at(-1);
    if (REMOVED_CONTENT.includes(tag.name)) {
      removedDepth += { open: 1, close: -1, empty: 0 }[tag.kind];
    } else if (tag.kind === 'close') {
      if (tag.name === 'w:p') unclosed.pop();
    } else if (tag.name === 'w:p') {
      const paragraph = { runs: new RunText() };
      paragraphs.push(paragraph);
      if (tag.kind === 'open') unclosed.push(paragraph);
    } else if (!current) {
      continue;
    } else if (tag.name === 'w:pstyle') {
      current.style ??= xmlAttribute(tag.attributes, 'w:val') ?? xmlAttribute(tag.attributes, 'val');
    } else if (tag.name === 'w:numpr') {
      current.list ??= {};
    } else if (tag.name === 'w:numid' || tag.name === 'w:ilvl') {
      const property = tag.name === 'w:ilvl' ? 'level' : 'listId';
      if (current.list) current.list[property] ??= xmlAttribute(tag.attributes, 'w:val');
    } else if (tag.name === 'w:r') {
      current.runs.beginRun();
    } else if (tag.name === 'w:vertalign' || tag.name === 'w:rprchange') {
      current.runs.format(xmlAttribute(tag.attributes, 'w:val') === 'superscript');
    } else if (removedDepth <= 0) {
      current.runs.append(
        tag.name === 'w:sym' ? symbolText(tag.attributes) : (CHARACTER_ELEMENTS[tag.name] ?? textAfter(xml, tag)),
      );
    }
  }
  return paragraphs.map(({ runs, ...paragraph }) => ({ ...paragraph, text: cleanText(runs.text) }));
}

const paragraphTexts = (xml: string) => wordParagraphs(xml).map(({ text }) => text);

/** The text of a whole header, footer, notes or comments part, a line for each paragraph. */
export function visibleWordText(xml: string): string {
  return cleanText(paragraphTexts(xml).join('\n'));
}

/** The number that an element's own properties hold, which come before its content. */
function ownNumber(xml: string, properties: string, name: string, ...content: string[]): number {
  const first = firstElement(xml, properties, ...content);
  const [property = ''] = first?.name === properties ? attributesOf(first.content, name) : [];
  return clamp(Number(xmlAttribute(property, 'w:val')) || 0, 0, MAX_SPANNED_COLUMNS);
}

/** The texts of a table's rows, one for each column that a cell spans. A nested table is part of its cell's text. */
export function wordTable(xml: string): string[][] {
  const cellText = (cell: string) => paragraphTexts(cell).filter(Boolean).join(' / ');
  const emptyCells = (count: number) => Array<string>(Math.max(0, count)).fill('');
  return Array.from(elements(xml, 'w:tr'), (row) => {
    const cells = Array.from(elements(row.content, 'w:tc'), ({ content }) => [
      cellText(content),
      ...emptyCells(ownNumber(content, 'w:tcpr', 'w:gridSpan', 'w:p', 'w:tbl') - 1),
    ]);
    return cells.length > 0
      ? [...emptyCells(ownNumber(row.content, 'w:trpr', 'w:gridBefore', 'w:tc')), ...cells.flat()]
      : [];
  }).filter((cells) => cells.length > 0);
}
