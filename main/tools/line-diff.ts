// A diff of two texts. Outputs reach 64 MB, so the texts are scanned, and only what lies between their common ends is
// split into lines, if it isn't too long.

import { lineEdits } from './line-edits.ts';

const MAX_DIFF_ROWS = 500;
const MAX_COMPARED_LINES = 20_000;
/** More changed lines stand in one block: who reviews them sees a new text. */
const MAX_EDITED_LINES = 200;
/** An SVG or a GeoJSON file is one line, which would otherwise go into the task whole. */
const MAX_ROW_CHARS = 2_000;
const COMPARED_BLOCK_CHARS = 16_384;

/** The `count` lines of `text` that begin at the offset `start`. */
export interface LineRun {
  text: string;
  start: number;
  count: number;
}

/** Both first lines count from 1. */
export interface ChangedLines {
  firstRemoved: number;
  firstAdded: number;
  removed: LineRun;
  added: LineRun;
}

const NO_LINES: LineRun = { text: '', start: 0, count: 0 };

/** The end of the text counts as one more line feed, here and in every offset below. */
function lineEnd(text: string, from: number): number {
  const at = text.indexOf('\n', from);
  return at === -1 ? text.length : at;
}

function linesBetween(text: string, start: number, end: number): LineRun {
  let count = 0;
  for (let at = start; at < end; at = lineEnd(text, at) + 1) count += 1;
  return { text, start, count };
}

/** The longest length up to `limit` that `isEqual(from, to)` confirms: whole blocks first, then ever smaller ones. */
function commonLength(limit: number, isEqual: (from: number, to: number) => boolean): number {
  let length = 0;
  for (let step = COMPARED_BLOCK_CHARS; step >= 1; step /= 2) {
    while (length + step <= limit && isEqual(length, length + step)) length += step;
  }
  return length;
}

function commonHeadLength(before: string, after: string): number {
  const limit = Math.min(before.length, after.length);
  const length = commonLength(limit, (from, to) => before.slice(from, to) === after.slice(from, to));
  const endsLine = (text: string) => text.length === length || text[length] === '\n';
  if (endsLine(before) && endsLine(after)) return length + 1;
  return length ? before.lastIndexOf('\n', length - 1) + 1 : 0;
}

function commonTailLength(before: string, after: string, headLength: number): number {
  const limit = Math.min(before.length, after.length) - headLength;
  if (limit < 0) return 0;
  const fromEnd = (text: string, from: number, to: number) => text.slice(text.length - to, text.length - from);
  const length = commonLength(limit, (from, to) => fromEnd(before, from, to) === fromEnd(after, from, to));
  const beginsLine = (text: string) => text.length === length || text[text.length - length - 1] === '\n';
  if (beginsLine(before) && beginsLine(after)) return length + 1;
  return before.length - lineEnd(before, before.length - length);
}

/** The places where the texts differ. An absent text has no lines. */
export function changedLines(before: string | undefined, after: string | undefined): ChangedLines[] {
  const whole = differingMiddle(before, after);
  const { removed, added, firstRemoved, firstAdded } = whole;
  if (Math.max(removed.count, added.count) > MAX_COMPARED_LINES) return [whole];
  const [oldLines, newLines] = [linesOf(removed), linesOf(added)];
  const edits = lineEdits(oldLines, newLines, MAX_EDITED_LINES);
  if (!edits?.length) return [whole];
  return edits.map((edit) => ({
    firstRemoved: firstRemoved + edit.oldFrom,
    firstAdded: firstAdded + edit.newFrom,
    removed: runOf(oldLines, edit.oldFrom, edit.removed),
    added: runOf(newLines, edit.newFrom, edit.added),
  }));
}

function linesOf({ text, start, count }: LineRun): string[] {
  return text.slice(start).split('\n', count);
}

function runOf(lines: string[], from: number, count: number): LineRun {
  return { text: lines.slice(from, from + count).join('\n'), start: 0, count };
}

/** What lies between the lines that both texts begin and end with. */
function differingMiddle(beforeText: string | undefined, afterText: string | undefined): ChangedLines {
  const [before, after] = [beforeText, afterText].map((text) => text?.replaceAll('\r\n', '\n'));
  const areComparable = before !== undefined && after !== undefined;
  const head = areComparable ? commonHeadLength(before, after) : 0;
  const tail = areComparable ? commonTailLength(before, after, head) : 0;
  const middle = (text?: string) => (text === undefined ? NO_LINES : linesBetween(text, head, text.length + 1 - tail));
  const firstLine = linesBetween(before ?? '', 0, head).count + 1;
  return {
    firstRemoved: firstLine,
    firstAdded: after === undefined ? 0 : firstLine,
    removed: middle(before),
    added: middle(after),
  };
}

function markedRows(mark: string, { text, start, count }: LineRun, maximum: number): string[] {
  const rows: string[] = [];
  for (let at = start; rows.length < Math.min(count, maximum); ) {
    const end = lineEnd(text, at);
    rows.push(mark + text.slice(at, Math.min(end, at + MAX_ROW_CHARS)));
    at = end + 1;
  }
  return rows;
}

function cutRow(row: string): string {
  return row.length > MAX_ROW_CHARS ? row.slice(0, MAX_ROW_CHARS).replace(/[\ud800-\udbff]$/, '') : row;
}

export function renderDiff(fileHeader: string[], changes: ChangedLines[]): string {
  const rows = [...fileHeader];
  let total = rows.length;
  for (const { firstRemoved, firstAdded, removed, added } of changes) {
    total += 1 + removed.count + added.count;
    if (rows.length >= MAX_DIFF_ROWS) continue;
    rows.push(`@@ -${firstRemoved},${removed.count} +${firstAdded},${added.count} @@`);
    rows.push(...markedRows('-', removed, MAX_DIFF_ROWS - rows.length));
    rows.push(...markedRows('+', added, MAX_DIFF_ROWS - rows.length));
  }
  const isCut = total > MAX_DIFF_ROWS || rows.some((row) => row.length > MAX_ROW_CHARS);
  return [...rows.map(cutRow), ...(isCut ? ['[diff 已截断]'] : [])].join('\n');
}
