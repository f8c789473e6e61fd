// R, statsmodels and the result files they save give p-values as a column of a table, far from the letter p.

import { ASSUMPTION_TEST } from './relation-profile.ts';
import { pValueConstraints } from './text-figures.ts';

const P_COLUMN_NAME = String.raw`pr?\(>[\w|]{1,8}\)|p>\|[tz]\||p[ ._-]?(?:adj|unc|val|value|值)`;
/** Captures the names of the columns to the right of it. */
const TABLE_HEAD = new RegExp(
  String.raw`(?:^|[\s,|"])(?:${P_COLUMN_NAME})([\s,|"][^\d=:<>。]*|\s+\[0\.025\s+0\.975\]\s*)?(?<!\.)$`,
  'i',
);
const FIGURE = /^[<+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;
const SIGNIFICANCE_STARS = /^(?:\*{1,3}|\.)$/;
const RULE = /^[\s|:=-]{3,}$/;
/** Explains the stars that R puts beside p-values; none of its numbers is a result. */
const LEGEND = /^Signif\. codes:/;
const MAX_HEAD_LENGTH = 300;
/** R prints the comparison of all pairs as a matrix of nothing but p-values, between these two lines. */
const MATRIX_START = /^\s*Pairwise comparisons using/i;
const MATRIX_END = /^\s*P value adjustment/i;

const ASSUMPTION_HEAD = new RegExp(`^(?=[^.。=<>]{0,80}$).*(?:${ASSUMPTION_TEST.source})`, 'i');
const MAX_LINES_TO_P_VALUE = 5;

interface Table {
  columnsAfterP: number;
  /** Those of its first row. A row with fewer, like that of the residuals, has no p-value. */
  figuresPerRow?: number;
}

/** Each row of such a table gains its p-value in the usual spelling. */
export function withTablePValues(printed: string): string {
  const lines: string[] = [];
  let table: Table | undefined;
  let isMatrix = false;
  for (const line of printed.split('\n')) {
    if (LEGEND.test(line)) continue;
    isMatrix = MATRIX_START.test(line) || (isMatrix && !MATRIX_END.test(line));
    if (isMatrix) {
      lines.push(withMatrixPValues(line));
      continue;
    }
    const head = line.length <= MAX_HEAD_LENGTH ? TABLE_HEAD.exec(line) : null;
    if (head) table = { columnsAfterP: cellsOf(head[1] ?? '').length };
    else if (!/\d/.test(line) && !RULE.test(line)) table = undefined;
    lines.push(table && !head ? withPValue(line, table) : line);
  }
  return withNamedAssumptions(lines).join('\n');
}

/** R names a test in one line and gives its p-value some lines below: there it could be taken for an effect's. */
function withNamedAssumptions(lines: string[]): string[] {
  let test = '';
  let linesLeft = 0;
  return lines.map((line) => {
    if (ASSUMPTION_HEAD.test(line)) {
      test = line.trim();
      linesLeft = MAX_LINES_TO_P_VALUE;
    } else if (linesLeft-- > 0 && pValueConstraints(line).length > 0) {
      linesLeft = 0;
      return `${line} (${test})`;
    }
    return line;
  });
}

/** The column is counted from the right, since a row's name may hold blanks. */
function withPValue(row: string, table: Table): string {
  const cells = cellsOf(row);
  const figures = cells.filter((cell) => FIGURE.test(cell)).length;
  table.figuresPerRow ||= figures;
  const cell = cells.at(-1 - table.columnsAfterP) ?? '';
  if (figures < table.figuresPerRow || !FIGURE.test(cell)) return row;
  return `${row.trimEnd()} ${asPValue(cell)}`;
}

function withMatrixPValues(row: string): string {
  const pValues = cellsOf(row)
    .slice(1)
    .filter((cell) => FIGURE.test(cell));
  return [row, ...pValues.map(asPValue)].join(' ');
}

function asPValue(cell: string): string {
  return `(p ${cell.startsWith('<') ? cell : `= ${cell}`})`;
}

function cellsOf(line: string): string[] {
  return line
    .replaceAll('< ', '<')
    .split(/[\s,|"]+/)
    .filter((cell) => cell && !SIGNIFICANCE_STARS.test(cell));
}
