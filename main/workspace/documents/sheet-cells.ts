/*
 * Reads the cells of one worksheet's XML and writes them as tab-separated text. parseSheetCells
 * goes through the tags once and gathers each cell between its opening and closing tag;
 * cachedValue then turns the stored value into text, and storeCell adds it to the rows and totals.
 * Nothing is calculated: a formula is shown with the result that the file holds. sheetText works
 * on the finished SheetCells, so another range of rows needs no new parsing.
 */
import type { ItemRange } from '../../../contracts/workspace.ts';
import { addCellText, CELL_TEXT_TAGS } from './cell-text.ts';
import type { ShowNumber } from './number-formats.ts';
import { cleanText } from './reading.ts';
import { RunText } from './run-text.ts';
import { tags, textAfter, xmlAttribute } from './xml-scan.ts';

const MAX_SHEET_COLUMNS_IN_TEXT = 60;
/** Unless the last row is named. */
const DEFAULT_ROWS = 250;
/** Kept free for what stands around the rows. */
const NOTICE_CHARS = 500;
const LETTERS = 26;
const LETTER_A = 65;

export interface SheetCells {
  /** Every row with a non-empty cell, holding the texts of the columns that a preview can show, from A on. */
  rows: Map<number, string[]>;
  /**
   * A cell counts when it has a formula or a value text, even beyond the columns kept in rows.
   */
  nonEmpty: number;
  formulas: number;
  maxRow: number;
  maxColumn: number;
  styleIndexes: Set<number>;
}

/** Of the sheet's own row numbers. */
type RowRange = Partial<ItemRange>;

interface Cell {
  row: number;
  column: number;
  type: string;
  style: number;
  formula?: string;
  raw?: string;
  inlineText?: RunText;
}

/** A is 1, Z is 26, AA is 27; 0 for a reference without letters. */
function columnIndex(reference: string): number {
  let index = 0;
  for (const letter of /^[A-Z]*/.exec(reference.toUpperCase())?.[0] ?? '') {
    // AB gives 1 × 26 + 2 = 28.
    index = index * LETTERS + letter.charCodeAt(0) - LETTER_A + 1;
  }
  return index;
}

function columnName(index: number): string {
  if (index < 1) return '';
  // For 28, 27 / 26 rounds down to 1, which is A, and the remainder 1 is B.
  return columnName(Math.floor((index - 1) / LETTERS)) + String.fromCharCode(LETTER_A + ((index - 1) % LETTERS));
}

export function parseSheetCells(xml: string, strings: string[], showNumber: ShowNumber): SheetCells {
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
      storeCell(sheet, cell, cachedValue(cell, strings, showNumber));
      cell = undefined;
    } else if (tag.name === 'row') {
      previous = { row: Number(xmlAttribute(tag.attributes, 'r')) || previous.row + 1, column: 0 };
    } else if (tag.name === 'c') {
      const begun = beginCell(tag.attributes, previous);
      if (Number.isInteger(begun.style)) sheet.styleIndexes.add(begun.style);
      previous = begun;
      // A self-closing cell has no closing tag to store it, but it still moves the position on for
      // cells without a reference.
      cell = tag.kind === 'open' ? begun : undefined;
    } else if (cell) {
      // The first v wins, even an empty one, while an empty f leaves room for a later one.
      if (tag.name === 'v') cell.raw ??= textAfter(xml, tag);
      else if (tag.name === 'f') cell.formula ||= textAfter(xml, tag);
      else addCellText((cell.inlineText ??= new RunText()), xml, tag);
    }
  }
  return sheet;
}

function beginCell(attributes: string, previous: Pick<Cell, 'row' | 'column'>): Cell {
  // C7 gives row 7 and column 3. Without a reference, the row is the one that the last row tag or
  // cell set.
  const reference = xmlAttribute(attributes, 'r') ?? '';
  return {
    row: Number(/(?<!\d)\d+$/.exec(reference)?.[0]) || previous.row || 1,
    column: columnIndex(reference) || previous.column + 1,
    type: xmlAttribute(attributes, 't') ?? 'n',
    style: Number(xmlAttribute(attributes, 's')),
    formula: undefined,
    raw: undefined,
    inlineText: undefined,
  };
}

function cachedValue({ type, style, raw = '', inlineText }: Cell, strings: string[], showNumber: ShowNumber): string {
  switch (type) {
    case 's':
      // An empty string in the table stays empty; only an index outside the table shows the
      // placeholder.
      return raw && (strings[Number(raw)] ?? `[共享字符串 ${raw}]`);
    case 'inlineStr':
      return cleanText(inlineText?.text ?? '');
    case 'b':
      return raw === '1' ? 'TRUE' : 'FALSE';
    case 'e':
      return `[错误 ${raw}]`;
    case 'n':
      return showNumber(raw, style);
    default:
      return raw;
  }
}

function storeCell(sheet: SheetCells, { row, column, formula }: Cell, value: string): void {
  if (!formula && !value) return;
  if (formula) sheet.formulas++;
  sheet.nonEmpty++;
  sheet.maxRow = Math.max(sheet.maxRow, row);
  // The extent grows before the column limit returns, because sheetText compares maxColumn with
  // that limit to say that columns are left out.
  sheet.maxColumn = Math.max(sheet.maxColumn, column);
  let texts = sheet.rows.get(row);
  if (!texts) sheet.rows.set(row, (texts = []));
  if (column > MAX_SHEET_COLUMNS_IN_TEXT) return;
  // A formula with a result reads “=A1+B1 → 3”, one without just “=A1+B1”. Skipped columns stay
  // holes in the array, which sheetText shows as empty text.
  texts[column - 1] = formula ? `=${formula}${value && ` → ${value}`}` : value;
}

interface SheetText {
  text: string;
  /** Something of what was asked for is missing. */
  isCut: boolean;
}

/** The rows that hold anything as tab-separated text in a code fence, as far as `room` characters go. */
export function sheetText({ rows, maxRow, maxColumn }: SheetCells, asked: RowRange, room: number): SheetText {
  const { start = 1, end = maxRow } = asked;
  const columns = Array.from({ length: Math.min(maxColumn, MAX_SHEET_COLUMNS_IN_TEXT) }, (_, index) => index);
  const line = (first: string | number, cell: (column: number) => string) =>
    `${first}\t${columns.map(cell).join('\t')}\n`;

  // The map keeps the order in which the file gave the rows, so they are sorted by number here.
  const wanted = [...rows].filter(([row]) => start <= row && row <= end).sort(([a], [b]) => a - b);
  const lines: string[] = [];
  let free = room - NOTICE_CHARS;
  for (const [row, texts] of asked.end ? wanted : wanted.slice(0, DEFAULT_ROWS)) {
    const text = line(row, (column) => cleanText(texts[column] ?? '').replace(/\n+/g, ' '));
    free -= text.length;
    // The first row is kept even when it is longer than the room, so a range that has content
    // gives at least one row.
    if (free < 0 && lines.length > 0) break;
    lines.push(text);
  }

  const extent = lines.length ? `以上为第 ${wanted[0]?.[0]}–${wanted[lines.length - 1]?.[0]} 行` : '所选的行没有内容';
  const lacksColumns = maxColumn > MAX_SHEET_COLUMNS_IN_TEXT;
  const text = [
    '```tsv\n',
    line('行', (column) => columnName(column + 1)),
    ...lines,
    '```\n',
    lines.length < rows.size ? `[此表到第 ${maxRow} 行，${extent}；其余行可指定行号（start、end）读取]\n` : '',
    lacksColumns ? `[此表到 ${columnName(maxColumn)} 列，只列出前 ${MAX_SHEET_COLUMNS_IN_TEXT} 列]\n` : '',
  ].join('');
  // Of 300 rows with content and no named end, at most 250 are written, so the text counts as cut.
  return { text, isCut: lines.length < wanted.length || lacksColumns };
}
