// Means that a run or a file gives one below the other. What an answer says of their differences follows from them.

import type { Claim } from './claims.ts';
import type { EvidenceSegment } from './evidence-anchors.ts';
import { decimalsOf } from './text-figures.ts';

interface PrintedRow {
  /** In lower case. Empty for a row of numbers only. */
  name: string;
  concepts: string[];
  isChinese: boolean;
  /** Those behind the name. */
  numbers: string[];
}

/** Neighbouring rows with as many numbers each. */
export type PrintedTable = PrintedRow[];

const NUMBER = /(?<![\w.])\d+(?:\.\d+)?(?![\w.]*\w)/g;
/** Some tables number their rows, or give the year in the first row of a group. */
const ROW_NAME = /^[\s|"]*(?:\d+[\s|",]+)?(\p{L}[^\s:：,|"]*)/u;
const MAX_ROW_LENGTH = 200;
/** A longer table holds the data themselves, some two of which give any result. */
const MAX_ROWS = 12;
/** What a sentence compares with may have another name in the table. */
const UNNAMED_ROW = /对照|不施|不加|未施|空白|其余|其[他它]|另|最[低差少]|\b(?:control|others?|rest|lowest)\b/;

export function printedTables(segments: readonly EvidenceSegment[]): PrintedTable[] {
  const tables: PrintedTable[] = [];
  for (const segment of segments) {
    const row = readRow(segment);
    const table = tables.at(-1);
    if (row && table?.[0] && isAlike(row, table[0])) table.push(row);
    else tables.push(row ? [row] : []);
  }
  return tables.map(withMeansInRows).filter(({ length }) => length > 0 && length <= MAX_ROWS);
}

/** The values that a sentence may compare, in ascending order: each column of a table, and all rows that it names. */
export function comparedValues({ prose, terms, isChinese }: Claim, tables: readonly PrintedTable[]): number[][] {
  const text = prose.toLowerCase();
  const words = new Set(text.match(/[a-z][a-z\d_.-]*/g));
  const isNamed = ({ name, concepts, ...row }: PrintedRow) =>
    name !== '' &&
    ((/^[a-z]/.test(name) ? words.has(name) : text.includes(name)) ||
      (row.isChinese !== isChinese && concepts.some((concept) => terms.has(concept))));
  const columns = tables.flatMap((table) => {
    const named = table.filter(isNamed);
    const rest = named.reduce((left, { name }) => left.replaceAll(name, ' '), text);
    return named.length > 1 && !UNNAMED_ROW.test(rest) ? columnsOf(named) : columnsOf(table).filter(measuresSomething);
  });
  const namedAnywhere = tables.flat().filter(isNamed);
  columns.push(namedAnywhere.flatMap(({ numbers }) => numbers[0] ?? []));
  return columns.filter(({ length }) => length > 1).map((column) => column.map(Number).sort((a, b) => a - b));
}

function columnsOf(rows: PrintedRow[]): string[][] {
  return rows[0]?.numbers.map((_, column) => rows.map(({ numbers }) => numbers[column] ?? '')) ?? [];
}

/** Whole numbers count or label the rows as often. */
function measuresSomething(column: string[]): boolean {
  return column.some((number) => decimalsOf(number) > 0);
}

/** The rows of a test are no means. */
function readRow({ text, terms, isChinese, origin, pConstraints }: EvidenceSegment): PrintedRow | undefined {
  if (origin !== 'evidence' || pConstraints.length > 0 || text.length > MAX_ROW_LENGTH) return undefined;
  const [start = '', name = ''] = ROW_NAME.exec(text) ?? [];
  const numbers = text.slice(start.length).match(NUMBER);
  if (!numbers) return undefined;
  const concepts = [...terms].filter((term) => term.startsWith('concept:'));
  return { name: name.toLowerCase(), concepts, isChinese, numbers: [...numbers] };
}

function isAlike(one: PrintedRow, other: PrintedRow): boolean {
  return one.numbers.length === other.numbers.length && (one.name === '') === (other.name === '');
}

/** R prints the means of groups in one line, below the names or the levels of the groups. */
function withMeansInRows(table: PrintedTable): PrintedTable {
  const last = table.at(-1);
  if (!last || last.name || table.length > 2) return table;
  return last.numbers.map((number) => ({ ...last, numbers: [number] }));
}
