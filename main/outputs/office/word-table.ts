import { AlignmentType, Paragraph, Table, TableCell, TableRow, TextRun, WidthType } from 'docx';
import { clamp } from '../../../contracts/values.ts';
import { splitTableRow } from '../../workspace/markdown-table.ts';
import { measureBy } from '../line-breaking.ts';

/** Word's own limit. */
const MAX_COLUMNS = 63;
/** The library builds some 7,000 cells a second, and one long row adds a cell to every other. */
const MAX_CELLS = 50_000;
const MEASURED_ROWS = 500;
/** In Latin letters, for the share that a column has of the text's width. */
const [MIN_COLUMN_WIDTH, MAX_COLUMN_WIDTH, CELL_PADDING] = [4, 40, 2];
const SINGLE_SPACING = { before: 30, after: 30, line: 240 };

const DIVIDER_CELL = /^:?-+:?$/;

const cellWidth = measureBy(2, 1);

/** A table's header, divider and rows, if one begins at `start`. */
export function tableLinesAt(lines: readonly string[], start: number): string[] {
  const [header = '', divider = ''] = lines.slice(start, start + 2);
  if (!header.includes('|') || !divider.includes('|')) return [];
  const marks = splitTableRow(divider);
  if (marks.length !== splitTableRow(header).length || !marks.every((mark) => DIVIDER_CELL.test(mark))) return [];
  let end = start + 2;
  while (lines[end]?.includes('|')) end += 1;
  return lines.slice(start, end);
}

function alignmentOf(divider = '') {
  if (!divider.endsWith(':')) return AlignmentType.LEFT;
  return divider.startsWith(':') ? AlignmentType.CENTER : AlignmentType.RIGHT;
}

function columnWidths(rows: string[][], columns: number[], textWidth: number): number[] {
  const measured = rows.slice(0, MEASURED_ROWS);
  const wanted = columns.map((column) => {
    const longest = Math.max(...measured.map((cells) => cellWidth(cells[column] ?? '')));
    return clamp(longest, MIN_COLUMN_WIDTH, MAX_COLUMN_WIDTH) + CELL_PADDING;
  });
  const total = wanted.reduce((sum, width) => sum + width, 0);
  return wanted.map((width) => Math.floor((width / total) * textWidth));
}

/** Nothing without lines, or for a table that Word can't hold. `textWidth` is in twentieths of a point. */
export function wordTable([header, divider, ...body]: string[], textWidth: number): Table | undefined {
  if (header === undefined) return undefined;
  const rows = [header, ...body].map((line) => splitTableRow(line).map((cell) => cell.replaceAll('\\|', '|')));
  const width = rows.reduce((widest, cells) => Math.max(widest, cells.length), 0);
  if (width > MAX_COLUMNS || width * rows.length > MAX_CELLS) return undefined;
  const columns = Array.from({ length: width }, (_, column) => column);
  const alignments = splitTableRow(divider ?? '').map(alignmentOf);
  const widths = columnWidths(rows, columns, textWidth);
  return new Table({
    width: { size: 100, type: WidthType.PERCENTAGE },
    columnWidths: widths,
    rows: rows.map((cells, index) => {
      const bold = index === 0;
      const cell = (column: number) => {
        const children = [new TextRun({ text: cells[column] ?? '', bold })];
        const paragraph = new Paragraph({ alignment: alignments[column], spacing: SINGLE_SPACING, children });
        return new TableCell({ width: { size: widths[column] ?? 0, type: WidthType.DXA }, children: [paragraph] });
      };
      return new TableRow({ tableHeader: bold, children: columns.map(cell) });
    }),
  });
}
