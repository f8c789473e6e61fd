// Rows of data, in the evidence or in the answer itself: lines of a table, or records with the same members. An answer
// may sum up a whole column of them, or the rows that it names.

import { distinct } from '../../../contracts/values.ts';

export interface DataTable {
  /** Cell by cell. The members of a record alternate with their values. */
  rows: readonly Row[];
  /** The positions at which numbers stand. */
  numeric: readonly number[];
  /** What the rows are called, at each position where they differ. */
  names: readonly { at: number; texts: readonly string[] }[];
}

type Row = readonly string[];

export interface ColumnSums {
  /** The totals and means of all rows, and of those that a text names. */
  totals: number[];
  /** What part of a column's total the named rows have. */
  shares: number[];
}

const RECORD_MEMBER = /"[^"\n]+"\s*:/;
const CELL_BREAK = /[\s|,:：=;"'[\]]+/;
const EMPTY_CELL = /(?<=,)(?=,|$)/g;
const NUMBER = /^[+-]?\d+(?:\.\d+)?(?:e[+-]?\d+)?$/i;
const MISSING = /^(?:NA|NaN|null|None|-)$/;
const ROW_NUMBER = /^\d{1,6}$/;
/** Rows are numbered in one of their first cells. */
const MAX_ROW_NUMBER_POSITION = 1;
const MAX_ROW_LENGTH = 600;
/** Among the means of more groups, some two give any result. */
const MAX_GROUPS = 12;
/** A row that sums up the others is none of them. */
const SUMMARY = /^(?:[合总小共]计|总和|全部|平均|均值|total|sum|mean|average|all)$/i;
const NAME_PARTS = /[a-z][\w-]*|\d+|\p{Script=Han}+/giu;

export function dataTables(text: string): DataTable[] {
  const tables: Row[][] = [];
  const records = new Map<string, Row[]>();
  let lastShape = '';
  for (const part of text.split(/[{}]/)) {
    if (RECORD_MEMBER.test(part)) {
      const record = cellsOf(part);
      const shape = `${record[0]} ${shapeOf(record)}`;
      const alike = records.get(shape) ?? [];
      alike.push(record);
      records.set(shape, alike);
      continue;
    }
    for (const row of part.split('\n').map(cellsOf)) {
      const shape = shapeOf(row);
      if (shape === lastShape) tables.at(-1)?.push(row);
      else tables.push([row]);
      lastShape = shape;
    }
  }
  return [...tables, ...records.values()].map(readTable).filter(isData);
}

export function columnSums({ rows, numeric, names }: DataTable, text: string): ColumnSums {
  const named = names
    .map(({ at, texts }) => ({ at, texts: texts.filter((name) => isNamed(name, text)) }))
    .filter(({ texts }) => texts.length > 0);
  const isMeant = (row: Row, except?: number) =>
    named.every(({ at, texts }) => at === except || texts.includes(row[at] ?? ''));
  // "潮土 905 亩，褐土 440 亩" names two groups, and "06 和 07 号地的潮土" the rows that both names fit.
  const groups = named.flatMap(({ at, texts }) =>
    texts.flatMap((name) => {
      const own = rows.filter((row) => row[at] === name);
      return [own, own.filter((row) => isMeant(row, at))];
    }),
  );
  groups.push(rows.filter((row) => isMeant(row)));

  const sums: ColumnSums = { totals: [], shares: [] };
  for (const at of numeric) {
    const whole = numbersAt(at, rows);
    const total = totalOf(whole);
    sums.totals.push(total, total / whole.length);
    for (const part of groups.map((group) => numbersAt(at, group))) {
      if (part.length === 0 || part.length === whole.length) continue;
      if (part.length > 1) sums.totals.push(totalOf(part), totalOf(part) / part.length);
      sums.shares.push(totalOf(part) / total);
    }
  }
  return sums;
}

/** The means of the groups that each name column makes, for every measured column. */
export function groupMeans({ rows, numeric, names }: DataTable): number[][] {
  const groupings = names.filter(
    ({ texts }) => texts.length <= MAX_GROUPS && texts.length < rows.length && !texts.some((text) => NUMBER.test(text)),
  );
  return groupings.flatMap(({ at, texts }) =>
    numeric.map((column) =>
      texts
        .map((name) =>
          numbersAt(
            column,
            rows.filter((row) => row[at] === name),
          ),
        )
        .filter(({ length }) => length > 0)
        .map((group) => totalOf(group) / group.length)
        .sort((a, b) => a - b),
    ),
  );
}

function cellsOf(line: string): Row {
  return line.length > MAX_ROW_LENGTH ? [] : line.replace(EMPTY_CELL, 'NA').split(CELL_BREAK).filter(Boolean);
}

/** Where numbers stand, or are missing. */
function shapeOf(row: Row): string {
  return row.map((cell) => (NUMBER.test(cell) || MISSING.test(cell) ? '1' : 'a')).join('');
}

function readTable(lines: Row[]): DataTable {
  // A member may be called "mean" in every record.
  const isSummary = (row: Row) =>
    row.some((cell, at) => SUMMARY.test(cell) && [lines[0], lines.at(-1)].some((other) => other?.[at] !== cell));
  const rows = lines.filter((row) => !isSummary(row));
  const columns = [...(rows[0] ?? []).keys()].map((at) => ({ at, texts: distinct(rows.map((row) => row[at] ?? '')) }));
  return {
    rows,
    numeric: columns.map(({ at }) => at).filter((at) => numbersAt(at, rows).length > 1),
    names: columns
      .map(({ at, texts }) => ({ at, texts: texts.filter((cell) => mayName(cell, at)) }))
      .filter(({ texts }) => texts.length > 1),
  };
}

/** Two lines of nothing but numbers are the levels of a factor with their means. */
function isData({ rows, numeric }: DataTable): boolean {
  return numeric.length > 0 && (rows.length > 2 || numeric.length < (rows[0]?.length ?? 0));
}

function mayName(cell: string, at: number): boolean {
  return !NUMBER.test(cell) || (at <= MAX_ROW_NUMBER_POSITION && ROW_NUMBER.test(cell));
}

/** "06、07 和 11 号地" names the row "06号地". */
function isNamed(name: string, text: string): boolean {
  const parts = name.match(NAME_PARTS) ?? [];
  const isFound = (part: string) =>
    /^\w/.test(part) ? new RegExp(`(?<![\\w.])${part}(?![\\w.])`, 'i').test(text) : text.includes(part);
  return parts.length > 0 && parts.every(isFound);
}

function numbersAt(at: number, rows: readonly Row[]): number[] {
  return rows.flatMap((row) => (NUMBER.test(row[at] ?? '') ? Number(row[at]) : []));
}

function totalOf(numbers: readonly number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0);
}
