/*
 * Turns a fenced block of tab-separated text into a table in the syntax tree. sheetAsTable takes
 * the first line as the head and the others as the body, while row and element build the nodes; a
 * block of another kind comes back untouched.
 */
import type { Element, ElementContent, RootContent } from 'hast';
import { hasClass, isElement, textOf } from './syntax-tree.ts';

/**
 * Matches a whole cell such as -3, 5.2, 1e-5 or 12%, but not 1,234 or .5.
 */
const FIGURE = /^-?\d+(\.\d+)?(e[+-]?\d+)?%?$/i;

function element(tagName: string, children: ElementContent[], className?: string): Element {
  return { type: 'element', tagName, properties: className ? { className: [className] } : {}, children };
}

function row(line: string, cellTag: 'th' | 'td'): Element {
  // Column 0 stays unmarked even when it holds a figure, such as a row's number.
  const cell = (value: string, column: number) =>
    element(cellTag, value ? [{ type: 'text', value }] : [], column > 0 && FIGURE.test(value) ? 'number' : undefined);
  return element('tr', line.split('\t').map(cell));
}

/** A workbook's sheet arrives as a listing with tabs, where any long cell would push the next under the wrong column. */
export function sheetAsTable(block: RootContent): RootContent {
  const code = isElement(block, 'pre') ? block.children[0] : undefined;
  if (!isElement(code, 'code') || !hasClass(code, 'language-tsv')) return block;
  // One final line break is dropped first, since splitting would otherwise add a last row with a
  // single empty cell.
  const [head = '', ...lines] = textOf(code).replace(/\n$/, '').split('\n');
  const rows = lines.map((line) => row(line, 'td'));
  return element('table', [element('thead', [row(head, 'th')]), element('tbody', rows)], 'sheet-table');
}
