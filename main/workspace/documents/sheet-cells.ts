import { addCellText, CELL_TEXT_TAGS } from './cell-text.ts';
import { cleanText } from './reading.ts';
import { RunText } from './run-text.ts';
import { tags, textAfter, xmlAttribute } from './xml-scan.ts';

const MAX_SHEET_ROWS_IN_TEXT = 250;
const MAX_SHEET_COLUMNS_IN_TEXT = 60;
const LETTERS = 26;
const LETTER_A = 65;

export interface SheetCells {
  /** Every row with a non-empty cell, holding the texts of the columns that a preview can show, from A on. */
  rows: Map<number, string[]>;
  nonEmpty: number;
  formulas: number;
  maxRow: number;
  maxColumn: number;
  styleIndexes: Set<number>;
}

interface Cell {
  row: number;
  column: number;
  type: string;
  formula?: string;
  raw?: string;
  inlineText?: RunText;
}

/** A is 1, Z is 26, AA is 27; 0 for a reference without letters. */
function columnIndex(reference: string): number {
  let index = 0;
  for (const letter of /^[A-Z]*/.exec(reference.toUpperCase())?.[0] ?? '') {
    index = index * LETTERS + letter.charCodeAt(0) - LETTER_A + 1;
  }
  return index;
}

function columnName(index: number): string {
  if (index < 1) return '';
  return columnName(Math.floor((index - 1) / LETTERS)) + String.fromCharCode(LETTER_A + ((index - 1) % LETTERS));
}

export function parseSheetCells(xml: string, strings: string[]): SheetCells {
  const sheet: SheetCells = {
    rows: new Map(),
    nonEmpty: 0,
    formulas: 0,
    maxRow: 0,
    maxColumn: 0,
    styleIndexes: new Set(),
  };
  // References are optional: without one, a row or a cell follows the one before it.
  let previous = { row: 0, column: 0 };
  let cell: Cell | undefined;
  for (const tag of tags(xml, 'row', 'c', 'f', 'v', ...CELL_TEXT_TAGS)) {
    if (tag.kind === 'close') {
      if (tag.name !== 'c' || !cell) continue;
      storeCell(sheet, cell, strings);
      cell = undefined;
    } else if (tag.name === 'row') {
      previous = { row: Number(xmlAttribute(tag.attributes, 'r')) || previous.row + 1, column: 0 };
    } else if (tag.name === 'c') {
      const begun = beginCell(tag.attributes, previous);
      const style = Number(xmlAttribute(tag.attributes, 's'));
      if (Number.isInteger(style)) sheet.styleIndexes.add(style);
      previous = begun;
      cell = tag.kind === 'open' ? begun : undefined;
    } else if (cell) {
      if (tag.name === 'v') cell.raw ??= textAfter(xml, tag);
      else if (tag.name === 'f') cell.formula ||= textAfter(xml, tag);
      else addCellText((cell.inlineText ??= new RunText()), xml, tag);
    }
  }
  return sheet;
}

function beginCell(attributes: string, previous: Pick<Cell, 'row' | 'column'>): Cell {
  const reference = xmlAttribute(attributes, 'r') ?? '';
  return {
    row: Number(/(?<!\d)\d+$/.exec(reference)?.[0]) || previous.row || 1,
    column: columnIndex(reference) || previous.column + 1,
    type: xmlAttribute(attributes, 't') ?? 'n',
    formula: undefined,
    raw: undefined,
    inlineText: undefined,
  };
}

function cachedValue({ type, raw = '', inlineText }: Cell, strings: string[]): string {
  switch (type) {
    case 's':
      return raw && (strings[Number(raw)] ?? `[共享字符串 ${raw}]`);
    case 'inlineStr':
      return cleanText(inlineText?.text ?? '');
    case 'b':
      return raw === '1' ? 'TRUE' : 'FALSE';
    case 'e':
      return `[错误 ${raw}]`;
    case 'n':
      return shownNumber(raw);
    default:
      return raw;
  }
}

/** Files hold 8.3 as 8.3000000000000007; Excel calculates with 15 digits and shows no more. */
function shownNumber(raw: string): string {
  return /^-?\d*\.\d{14,}$/.test(raw) ? String(Number(Number(raw).toPrecision(15))) : raw;
}

function storeCell(sheet: SheetCells, cell: Cell, strings: string[]): void {
  const { row, column, formula } = cell;
  const value = cachedValue(cell, strings);
  if (!formula && !value) return;
  if (formula) sheet.formulas++;
  sheet.nonEmpty++;
  sheet.maxRow = Math.max(sheet.maxRow, row);
  sheet.maxColumn = Math.max(sheet.maxColumn, column);
  let texts = sheet.rows.get(row);
  if (!texts) sheet.rows.set(row, (texts = []));
  if (column > MAX_SHEET_COLUMNS_IN_TEXT) return;
  texts[column - 1] = formula ? `=${formula}${value && ` → ${value}`}` : value;
}

/** The first rows that hold anything, as tab-separated text in a code fence. */
export function sheetPreview({ rows, maxColumn }: SheetCells): string {
  const columns = Array.from({ length: Math.min(maxColumn, MAX_SHEET_COLUMNS_IN_TEXT) }, (_, index) => index);
  const line = (first: string | number, cell: (column: number) => string) =>
    `${first}\t${columns.map(cell).join('\t')}\n`;
  const shown = [...rows].sort(([a], [b]) => a - b).slice(0, MAX_SHEET_ROWS_IN_TEXT);
  const isCut = rows.size > MAX_SHEET_ROWS_IN_TEXT || maxColumn > MAX_SHEET_COLUMNS_IN_TEXT;
  return [
    '```tsv\n',
    line('行', (column) => columnName(column + 1)),
    ...shown.map(([row, texts]) => line(row, (column) => cleanText(texts[column] ?? '').replace(/\n+/g, ' '))),
    '```\n',
    isCut ? '[工作表文本预览上限：250 行 × 60 列；完整结构统计已保留]\n' : '',
  ].join('');
}
