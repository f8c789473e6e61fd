// Several sources read a query as an expression. Marks that a person only writes must not act there.

import { singleSpaced } from '../../single-spaced.ts';

/** Blanks in place of the quotes and brackets that have no partner. */
function withoutUnpairedMarks(query: string): string {
  const unpaired = new Set<number>();
  const openings: number[] = [];
  for (const { 0: mark, index } of query.matchAll(/"[^"]*"|["()]/g)) {
    if (mark === '(') openings.push(index);
    else if (mark === '"' || (mark === ')' && openings.pop() === undefined)) unpaired.add(index);
  }
  for (const index of openings) unpaired.add(index);
  return query.replace(/["()]/g, (mark, index: number) => (unpaired.has(index) ? ' ' : mark));
}

/** For sources with Lucene's syntax, in which "C:N ratio" seeks N in a field C. */
export function plainLuceneQuery(query: string, colon: string): string {
  const words = query.replace(/[\\^[\]{}!?]|(?<=^|\s)-+(?=\s|$)/g, ' ').replaceAll(':', colon);
  return singleSpaced(withoutUnpairedMarks(words));
}

/** A bracket or one word, also "Sentinel-2", "PM2.5" and "fertili*". */
const TOKEN = /[()]|(?:[\p{L}\p{M}\p{N}]|(?<=\p{L})-(?=\p{N})|(?<=\p{N})\.(?=\p{N})|(?<=\p{L}{3})\*)+/gu;
/** What Lucene doesn't index. Joined by AND, one of them empties the result. */
const UNINDEXED_WORD =
  /^(?:\p{L}|an|and|are|as|at|be|but|by|for|if|in|into|is|it|no|not|of|on|or|such|that|the|their|then|there|these|they|this|to|was|will|with)$/iu;
/** Without it the search is wider; taken for a word, it would be reversed. */
const EXCLUSION = /\b(?:AND)?NOT\s+(?:\([^()]*\)|"[^"]*"|\S+)/g;

function joined(parts: string[], operator: 'AND' | 'OR'): string {
  return parts.length > 1 ? `(${parts.join(` ${operator} `)})` : (parts[0] ?? '');
}

/** Reads up to the closing bracket. Neither operator binds closer in Lucene, so each group gets brackets of its own. */
function readGroup(tokens: Iterator<string>, field: string): string {
  const alternatives: string[][] = [[]];
  for (let next = tokens.next(); !next.done && next.value !== ')'; next = tokens.next()) {
    if (next.value === 'OR') alternatives.push([]);
    else if (next.value !== 'AND')
      alternatives.at(-1)?.push(next.value === '(' ? readGroup(tokens, field) : field + next.value);
  }
  const groups = alternatives.map((parts) => joined(parts.filter(Boolean), 'AND'));
  return joined(groups.filter(Boolean), 'OR');
}

/** Every word is sought in the field, and all must be found unless the query itself says OR. */
export function fieldQuery(query: string, field: string): string {
  const tokens = withoutUnpairedMarks(query.replace(EXCLUSION, ' ')).match(TOKEN) ?? [];
  const indexed = tokens.filter((token) => token === 'OR' || !UNINDEXED_WORD.test(token));
  return readGroup(indexed.values(), field) || readGroup(tokens.values(), field);
}
