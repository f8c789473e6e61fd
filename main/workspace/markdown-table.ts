// Writes Markdown tables, and reads their lines.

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
  return text.replaceAll('|', '\\|').replace(/\n+/g, ' ').trim();
}

/** The cells of a Markdown table's line, split at every bar that is neither escaped nor inside a code span. */
export function splitTableRow(line: string): string[] {
  const cells: string[] = [];
  let cell = '';
  let isInCode = false;
  const inner = line.trim().replace(/^\|/, '').replace(/\|$/, '');
  for (const [token] of inner.matchAll(/\\.?|[`|]|[^\\`|]+/gs)) {
    if (token === '`') isInCode = !isInCode;
    if (token === '|' && !isInCode) {
      cells.push(cell);
      cell = '';
    } else {
      cell += token;
    }
  }
  return [...cells, cell].map((text) => text.trim());
}
