/**
 * Turns rows of cells into a Markdown table whose first row is the header, cut at 500 rows and 30
 * columns.
 */
const MAX_TABLE_ROWS = 500;
const MAX_TABLE_COLUMNS = 30;

export function markdownTable(rows: string[][]): string {
  const widest = rows.reduce((most, cells) => Math.max(most, cells.length), 0);
  const columns = Array.from({ length: Math.min(MAX_TABLE_COLUMNS, widest) }, (_, index) => index);
  const line = (cell: (column: number) => string) => `| ${columns.map(cell).join(' | ')} |\n`;
  const [header, ...body] = rows.slice(0, MAX_TABLE_ROWS).map((cells) => line((column) => markdownCell(cells[column])));
  if (!header) return '';
  const notice = rows.length > MAX_TABLE_ROWS ? `[表格仅展示前 ${MAX_TABLE_ROWS} 行]\n` : '';
  return [header, line(() => '---'), ...body, notice].join('');
}

function markdownCell(text = ''): string {
  // A line break would end the table row, and a bare “|” would start a new cell.
  return text.replaceAll('|', '\\|').replace(/\n+/g, ' ').trim();
}
