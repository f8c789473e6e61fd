// The text of a Word, PDF, PowerPoint or Excel file, as the readers give it: headings, tables and sheets are theirs, and
// all else is shown as it stands in the file.

import type { Element, ElementContent, RootContent } from 'hast';
import type { DocumentFormat } from '../../../../contracts/workspace.ts';

/**
 * The first group holds the marks, whose number becomes the heading level, and the second the
 * title. Only the listed forms count: in a PDF, "## 第 3 页" is a heading, while "## Summary" stays
 * ordinary text.
 */
const HEADINGS: Record<DocumentFormat, RegExp> = {
  pdf: /^(##) (第 \d+ 页(?:（.*）)?)$/,
  docx: /^(#{1,6}) (.+)$/,
  xlsx: /^(##) (工作表：.*)$/,
  pptx: /^(###?) (幻灯片 \d+：.*|演讲者备注)$/,
};
const TABLE_DIVIDER = /^\|(?: --- \|)+$/;
const SHEET_START = '```tsv';
const SHEET_END = '```';

function element(tagName: string, children: ElementContent[], className?: string): Element {
  return { type: 'element', tagName, properties: className ? { className: [className] } : {}, children };
}

/**
 * An empty value gives an element without children, so an empty cell still holds its column.
 */
const textElement = (tagName: string, value: string, className?: string) =>
  element(tagName, value ? [{ type: 'text', value }] : [], className);

/** Bars within a cell are escaped. */
function tableRow(line: string, cellTag: 'th' | 'td'): Element {
  // "| a | b\|c |" loses its outer bars, splits into "a" and "b\|c", and the second cell ends as
  // "b|c". Escapes are undone after the split, or a bar within a cell would start a new one.
  const cells = line.slice('| '.length, -' |'.length).split(' | ');
  return element(
    'tr',
    cells.map((cell) => textElement(cellTag, cell.replaceAll('\\|', '|'))),
  );
}

function table([header = '', _divider, ...rows]: string[]): Element {
  const body = rows.map((row) => tableRow(row, 'td'));
  return element('table', [element('thead', [tableRow(header, 'th')]), element('tbody', body)]);
}

/**
 * Walks the lines with one cursor, `next`, and adds a block for each heading, sheet, table or
 * paragraph. Each branch has to move the cursor forward, or the loop would not end.
 */
export function documentBlocks(text: string, format: DocumentFormat): RootContent[] {
  const lines = text.split('\n');
  const blocks: RootContent[] = [];
  let next = 0;
  // Leaves the cursor on the first line that does not belong, for the next branch to judge.
  const takeWhile = (belongs: (line: string, index: number) => boolean) => {
    const start = next;
    while (next < lines.length && belongs(lines[next] ?? '', next)) next += 1;
    return lines.slice(start, next);
  };
  // A line with bars needs a divider such as "| --- | --- |" below it; otherwise it stays part of
  // a paragraph.
  const startsTable = (index: number) =>
    format === 'docx' && `${lines[index]}`.startsWith('| ') && TABLE_DIVIDER.test(lines[index + 1] ?? '');

  while (next < lines.length) {
    const line = lines[next] ?? '';
    const [, marks, title] = HEADINGS[format].exec(line) ?? [];
    if (!line) {
      next += 1;
    } else if (marks && title) {
      next += 1;
      blocks.push(textElement(`h${marks.length}`, title));
    } else if (format === 'xlsx' && line === SHEET_START) {
      next += 1;
      const listing = takeWhile((row) => row !== SHEET_END).join('\n');
      // Steps over the closing fence. If the text ends without one, the cursor merely passes the
      // end.
      next += 1;
      blocks.push(element('pre', [textElement('code', listing, 'language-tsv')]));
    } else if (startsTable(next)) {
      blocks.push(table(takeWhile((row) => row.startsWith('| '))));
    } else {
      // The first line belongs for certain, since the branches above have ruled out an empty line,
      // a heading and a table. That is what keeps the loop moving.
      const paragraph = takeWhile((row, index) => row !== '' && !HEADINGS[format].test(row) && !startsTable(index));
      blocks.push(textElement('p', paragraph.join('\n'), 'as-written'));
    }
  }
  return blocks;
}
