// Which numbers of an answer stand so close together that a reader sees what another one follows from.

import type { Sentence } from '../sentences.ts';
import { type DataTable, dataTables } from './data-tables.ts';
import { writtenNumbers } from './text-figures.ts';

/** As written. Two numbers of one group may explain a figure. */
export type NumberGroup = readonly string[];

/** In a longer table only the first rows, where the control stands, explain the others. */
const MAX_COMPARED_ROWS = 24;
const SUMS_UP = /共|[合总小]计|总|平均|全部|\b(?:total|sum|mean|average|overall|altogether)\b/i;
const EMPHASIS_OR_GROUPING = /\*\*|(?<=\d),(?=\d{3}(?!\d))/g;
const GLUED_UNIT = /(?<=\d)(?=[亩吨元公千毫厘平%％])/g;

/** Gives the groups beside a sentence: its paragraph with the ones before and after, and each column of a table. */
export function groupShownNumbers(sentences: readonly Sentence[]): (sentence: Sentence) => NumberGroup[] {
  const byParagraph = new Map<number, string[]>();
  const columns = new Map<string, string[][]>();
  for (const sentence of sentences) {
    const { text, paragraph, tableHead } = sentence;
    if (tableHead === undefined) {
      byParagraph.set(paragraph, [...(byParagraph.get(paragraph) ?? []), ...writtenNumbers(text)]);
      continue;
    }
    const tableColumns = columns.get(tableHead) ?? [];
    columns.set(tableHead, tableColumns);
    for (const [index, cell] of cellsOf(text).entries()) {
      const column = (tableColumns[index] ??= []);
      if (column.length < MAX_COMPARED_ROWS) column.push(...cell);
    }
  }
  const allColumns = [...columns.values()].flat();
  return ({ text, paragraph, tableHead }) => {
    if (tableHead === undefined)
      return [[-2, -1, 0, 1].flatMap((step) => byParagraph.get(paragraph + step) ?? []), ...allColumns];
    const row = cellsOf(text);
    // What a row says follows from its own numbers, or from one of them and another row's.
    const others = columns.get(tableHead) ?? [];
    return [
      row.flat(),
      ...row.flatMap((cell, index) => cell.flatMap((own) => (others[index] ?? []).map((other) => [own, other]))),
    ];
  };
}

/** Gives the tables, lists and enumerations of an answer to each sentence that says to sum something up. */
export function readShownData(sentences: readonly Sentence[]): (sentence: Sentence) => DataTable[] {
  let tables: DataTable[] | undefined;
  const read = () => dataTables(sentences.flatMap(itemsOf).join('\n'));
  return ({ text }) => (SUMS_UP.test(text) ? (tables ??= read()) : []);
}

function itemsOf({ text, tableHead }: Sentence): string[] {
  const plain = text.replace(EMPHASIS_OR_GROUPING, '').replace(GLUED_UNIT, ' ');
  return (tableHead ? [plain] : plain.split(/[，、；。]/)).filter((item) => !SUMS_UP.test(item));
}

function cellsOf(row: string): string[][] {
  return row.split('|').map(writtenNumbers);
}
