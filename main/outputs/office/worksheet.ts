/*
 * Turns one sheet's rows into the worksheet XML of an .xlsx workbook. Column widths are measured
 * first, because the cell references, the row heights, the ranges and the page layout are all
 * derived from them. Rows then become cells with inline text, so no table of shared strings is
 * involved. Styles are positions in the workbook's list of cell formats, which must keep the same
 * order as the constants here.
 */
import { clamp } from '../../../contracts/values.ts';
import { isAbsent } from '../fields.ts';
import { measureBy, wrapText } from '../line-breaking.ts';
import { element, xml } from '../markup.ts';
import { requireLength } from './clean-text.ts';
import { SCHEMAS } from './office-package.ts';

export const SPREADSHEET_NS = `${SCHEMAS}/spreadsheetml/2006/main`;

export interface WorkbookSheet {
  name: string;
  /** The header, if there is one, comes first. */
  rows: unknown[][];
  hasHeader: boolean;
  /**
   * Has an effect only together with `hasHeader`.
   */
  freezeHeader: boolean;
}

/** The workbook's cell formats, by their place. */
const [TEXT_STYLE, HEADING_STYLE, NUMBER_STYLE, NUMBER_HEADING_STYLE] = [0, 1, 2, 3];
/**
 * In digits, like every width here.
 */
const [MIN_COLUMN_WIDTH, MAX_COLUMN_WIDTH, CELL_PADDING] = [10, 42, 2];
/** In digits. Excel draws the button over a heading, so headings, and the numbers below them, keep clear of it. */
const FILTER_BUTTON_WIDTH = 3;
/** How many digits an A4 page holds across when it stands, and how many still read well when shrunk onto a lying one. */
const [PORTRAIT_DIGITS, LEGIBLE_DIGITS] = [90, 250];
/**
 * Bounds the work on long sheets. Widths and heading styles are judged by these first rows, while
 * heights are worked out for each row.
 */
const MEASURED_ROWS = 500;
const [ROW_POINTS, HEADER_POINTS, LINE_POINTS] = [18, 24, 16];
// Excel's own limits: it offers to "repair" a file that passes them.
const MAX_ROW_POINTS = 409;
const MAX_CELL_CHARS = 32_767;

/** In digits, the unit of a column's width. */
const cellWidth = measureBy(2, 1);

/**
 * Counts without a zero digit, hence the `- 1`: 25 gives Z, 26 gives AA, 701 gives ZZ and 702
 * gives AAA.
 */
export function columnName(index: number): string {
  const letter = String.fromCharCode(65 + (index % 26));
  return index < 26 ? letter : columnName(Math.floor(index / 26) - 1) + letter;
}

/**
 * Objects and booleans become JSON. For booleans this text serves measuring alone, as `xlsxCell`
 * writes them as 0 or 1.
 */
function cellText(value: unknown): string {
  if (isAbsent(value)) return '';
  if (typeof value === 'string') return value;
  return typeof value === 'number' ? String(value) : JSON.stringify(value);
}

function xlsxCell(reference: string, value: unknown, style: number): string {
  const start = `<c r="${reference}" s="${style}"`;
  if (isAbsent(value)) return `${start}/>`;
  if (typeof value === 'boolean') return `${start} t="b"><v>${Number(value)}</v></c>`;
  // A number cell can't hold NaN or Infinity, so these are written as text.
  if (typeof value === 'number') {
    return Number.isFinite(value)
      ? `${start}><v>${value}</v></c>`
      : `${start} t="inlineStr"><is><t>${value}</t></is></c>`;
  }
  const text = requireLength(cellText(value), MAX_CELL_CHARS);
  return `${start} t="inlineStr"><is><t xml:space="preserve">${xml(text)}</t></is></c>`;
}

/**
 * A number of eight digits asks for 8 + 2 + 3 = 13, a text of the same width for 10.
 */
function paddingOf(value: unknown, isHeader: boolean): number {
  return CELL_PADDING + (isHeader || typeof value === 'number' ? FILTER_BUTTON_WIDTH : 0);
}

/**
 * Takes as many columns as the longest row has, so that each cell finds its name and width. A
 * sheet without rows still gets one column.
 */
function columnWidths({ rows, hasHeader }: WorkbookSheet): number[] {
  if (rows.length === 0) return [MAX_COLUMN_WIDTH];
  const length = rows.reduce((longest, row) => Math.max(longest, row.length), 1);
  const measured = rows.slice(0, MEASURED_ROWS);
  return Array.from({ length }, (_, column) => {
    const widths = measured.map((row, index) => {
      const value = row[column];
      return cellWidth(cellText(value)) + paddingOf(value, hasHeader && index === 0);
    });
    return clamp(Math.max(...widths), MIN_COLUMN_WIDTH, MAX_COLUMN_WIDTH);
  });
}

/** A heading stands over its numbers, even when a few notes like "未检出" are among them. */
function headingStyle({ rows }: WorkbookSheet, column: number): number {
  const values = rows
    .slice(1, MEASURED_ROWS)
    .map((row) => row[column])
    .filter((value) => !isAbsent(value));
  const numbers = values.filter((value) => typeof value === 'number');
  // Three numbers among five values make a majority, two among four don't. A column without values
  // keeps the plain heading.
  return numbers.length > values.length / 2 ? NUMBER_HEADING_STYLE : HEADING_STYLE;
}

function lineCount(value: unknown, columnWidth = MIN_COLUMN_WIDTH, isHeader = false): number {
  if (typeof value === 'number') return 1;
  const text = cellText(value);
  // The same padding as in `columnWidths`, so a measured text wraps only where its column was cut
  // to the maximum width or the text has line breaks.
  const room = columnWidth - paddingOf(value, isHeader);
  return cellWidth(text) <= room && !text.includes('\n') ? 1 : wrapText(text, room, cellWidth).length;
}

/** A row that wraps needs its height written down: LibreOffice would print it over the next. */
function rowHeight(row: unknown[], widths: number[], isHeader: boolean): string {
  const lines = row.reduce<number>(
    (most, value, column) => Math.max(most, lineCount(value, widths[column], isHeader)),
    1,
  );
  if (lines === 1 && !isHeader) return '';
  // A body row of three lines gets 18 + 2 × 16 = 50 points; one of 26 lines would need 418 and is
  // held at 409.
  const points = (isHeader ? HEADER_POINTS : ROW_POINTS) + (lines - 1) * LINE_POINTS;
  return ` ht="${Math.min(points, MAX_ROW_POINTS)}" customHeight="1"`;
}

export function workbookSheetXml(sheet: WorkbookSheet): string {
  const { rows, hasHeader, freezeHeader } = sheet;
  const widths = columnWidths(sheet);
  const names = widths.map((_, column) => columnName(column));
  const rowXml = (row: unknown[], index: number) => {
    const isHeader = hasHeader && index === 0;
    const styleOf = (value: unknown, column: number) => {
      if (isHeader) return headingStyle(sheet, column);
      return typeof value === 'number' ? NUMBER_STYLE : TEXT_STYLE;
    };
    const cells = row.map((value, column) => xlsxCell(`${names[column]}${index + 1}`, value, styleOf(value, column)));
    return `<row r="${index + 1}"${rowHeight(row, widths, isHeader)}>${cells.join('')}</row>`;
  };
  const pane = element('pane', { ySplit: 1, topLeftCell: 'A2', activePane: 'bottomLeft', state: 'frozen' });
  const columns = widths.map((width, index) =>
    element('col', { min: index + 1, max: index + 1, width, customWidth: 1 }),
  );
  // Five columns of 42 make 210 digits: landscape, shrunk to the page's width. Six make 252, which
  // stay at full size and run over several pages.
  const printedDigits = widths.reduce((sum, width) => sum + width, 0);
  const orientation = printedDigits > PORTRAIT_DIGITS ? 'landscape' : 'portrait';
  const fitsPage = printedDigits <= LEGIBLE_DIGITS;
  // The format prescribes the order of these elements, so a new one must go in at its proper
  // place. A `fitToHeight` of 0 leaves the number of pages open.
  return element(
    'worksheet',
    { xmlns: SPREADSHEET_NS },
    fitsPage ? element('sheetPr', {}, element('pageSetUpPr', { fitToPage: 1 })) : '',
    element('dimension', { ref: `A1:${names.at(-1)}${Math.max(1, rows.length)}` }),
    element('sheetViews', {}, element('sheetView', { workbookViewId: 0 }, freezeHeader && hasHeader ? pane : '')),
    element('sheetFormatPr', { defaultRowHeight: ROW_POINTS }),
    element('cols', {}, columns),
    element('sheetData', {}, rows.map(rowXml)),
    element('autoFilter', { ref: `A1:${names.at(-1)}1` }),
    element('pageMargins', { left: 0.7, right: 0.7, top: 0.75, bottom: 0.75, header: 0.3, footer: 0.3 }),
    element('pageSetup', { paperSize: 9, orientation, ...(fitsPage && { fitToWidth: 1, fitToHeight: 0 }) }),
  );
}
