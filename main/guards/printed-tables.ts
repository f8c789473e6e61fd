// R, statsmodels and the result files they save give p-values as a column of a table, far from the letter p.

const P_COLUMN_NAME = String.raw`pr?\(>[\w|]{1,8}\)|p>\|[tz]\||p[ ._-]?(?:adj|unc|val|value|值)`;
/** Captures the names of the columns to the right of it. */
const TABLE_HEAD = new RegExp(
  String.raw`(?:^|[\s,|"])(?:${P_COLUMN_NAME})([\s,|"][^\d=:<>。]*|\s+\[0\.025\s+0\.975\]\s*)?(?<!\.)$`,
  'i',
);
const FIGURE = /^[<+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;
const SIGNIFICANCE_STARS = /^(?:\*{1,3}|\.)$/;
const RULE = /^[\s|:=-]{3,}$/;
const MAX_HEAD_LENGTH = 300;

interface Table {
  columnsAfterP: number;
  /** Those of its first row. A row with fewer, like that of the residuals, has no p-value. */
  figuresPerRow?: number;
}

/** Each row of such a table gains its p-value in the usual spelling. */
export function withTablePValues(printed: string): string {
  const lines: string[] = [];
  let table: Table | undefined;
  for (const line of printed.split('\n')) {
    const head = line.length <= MAX_HEAD_LENGTH ? TABLE_HEAD.exec(line) : null;
    if (head) table = { columnsAfterP: cellsOf(head[1] ?? '').length };
    else if (!/\d/.test(line) && !RULE.test(line)) table = undefined;
    lines.push(table && !head ? withPValue(line, table) : line);
  }
  return lines.join('\n');
}

/** The column is counted from the right, since a row's name may hold blanks. */
function withPValue(row: string, table: Table): string {
  const cells = cellsOf(row);
  const figures = cells.filter((cell) => FIGURE.test(cell)).length;
  table.figuresPerRow ||= figures;
  const cell = cells.at(-1 - table.columnsAfterP) ?? '';
  if (figures < table.figuresPerRow || !FIGURE.test(cell)) return row;
  return `${row.trimEnd()} (p ${cell.startsWith('<') ? cell : `= ${cell}`})`;
}

function cellsOf(line: string): string[] {
  return line
    .replaceAll('< ', '<')
    .split(/[\s,|"]+/)
    .filter((cell) => cell && !SIGNIFICANCE_STARS.test(cell));
}
