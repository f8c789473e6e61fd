// What the run's model wrote itself. Reading it back from a file, or printing it, makes no evidence of it.

import type { SlicedWork } from '../sliced-work.ts';
import { comparablePath } from '../tool-records.ts';
import { P_VALUE } from './text-figures.ts';

export interface AuthoredText {
  /** Every line of its files and commands, compacted. */
  lines: Set<string>;
  /** The newest of those lines as one text, in which what a script prints can be found. */
  recent: string;
  /** Documents made of its words, whose text reads back in another form. */
  documents: Set<string>;
}

const MAX_RECENT_LENGTH = 100_000;
const MAX_SEARCHED_LINES = 500;
/** In a longer line, which is data, single p-values are not looked up. */
const MAX_SEARCHED_LENGTH = 2_000;

export function createAuthoredText(): AuthoredText {
  return { lines: new Set(), recent: '', documents: new Set() };
}

export function recordAuthoredText(authored: AuthoredText, text: string): void {
  const lines = text.split('\n').map(compact);
  for (const line of lines) authored.lines.add(line);
  authored.recent = `${authored.recent}\n${lines.join('\n')}`.slice(-MAX_RECENT_LENGTH);
}

export function recordAuthoredDocument(authored: AuthoredText, path: string): void {
  authored.documents.add(comparablePath(path));
}

/** `path` may be absolute. */
export function isAuthoredDocument(authored: AuthoredText, path: string): boolean {
  const read = `/${comparablePath(path)}`;
  return [...authored.documents].some((document) => read.endsWith(`/${document}`));
}

export function* withoutAuthoredText(authored: AuthoredText, text: string): SlicedWork<string> {
  if (authored.lines.size === 0) return text;
  const unlessLiteral = (piece: string) => (holdsLiteral(authored.recent, compact(piece)) ? '' : piece);
  const kept: string[] = [];
  for (const line of text.split('\n')) {
    yield;
    if (authored.lines.has(compact(line))) continue;
    const isSearched = kept.length < MAX_SEARCHED_LINES;
    const rest = isSearched ? unlessLiteral(line) : line;
    kept.push(isSearched && rest.length <= MAX_SEARCHED_LENGTH ? rest.replace(P_VALUE, unlessLiteral) : rest);
  }
  return kept.join('\n');
}

/** `print("p =", 0.03)` and what it prints are alike in this form. */
function compact(text: string): string {
  return text.replace(/[\s"',\\]+/g, '');
}

/** Not as a part of a longer number. */
function holdsLiteral(code: string, literal: string): boolean {
  for (let at = code.indexOf(literal); literal && at >= 0; at = code.indexOf(literal, at + 1)) {
    const end = at + literal.length;
    if (!/[\d.]/.test(code.charAt(at - 1)) && !/^\.?\d/.test(code.slice(end, end + 2))) return true;
  }
  return false;
}
