// The addresses that a sentence of an answer cites: its own, its DOIs, and the entries of the reference list it names.

import { addressesInText } from '../../../contracts/addresses.ts';
import { doiLink } from '../../../contracts/research.ts';
import { distinct } from '../../../contracts/values.ts';
import { normalizeUrl } from './read-pages.ts';
import { identifierTokens } from './text-figures.ts';

/** By entry number: the entry's addresses. */
export type ReferenceList = Map<number, string[]>;

const BRACKETED_ENTRY = /^\s*(?:[-*]\s+)?(?:\*\*)?[[【［]\^?(\d+)[\]】］]/;
const NUMBERED_ENTRY = /^\s*(\d+)[.)、]/;
const ENTRY_NUMBERS = /[[【［]\^?(\d+(?:\s*[,，、–-]\s*\d+)*)[\]】］](?!\()/g;
const MAX_RANGE_LENGTH = 50;

export function claimUrls(sentence: string, references: ReferenceList): string[] {
  const named = [...sentence.matchAll(ENTRY_NUMBERS)].flatMap(([, numbers = '']) => entryNumbers(numbers));
  return distinct([...ownUrls(sentence), ...named.flatMap((number) => references.get(number) ?? [])]);
}

/**
 * "[3] …" is an entry wherever it stands; "3. …" only in an answer without such entries, and of several numbered lists
 * the last counts. An entry without an address has that of the record whose title it gives.
 */
export function referenceList(answer: string, urlsOfTitlesIn: (entry: string) => string[]): ReferenceList {
  const lines = answer.split('\n');
  const opening = lines.some((line) => BRACKETED_ENTRY.test(line)) ? BRACKETED_ENTRY : NUMBERED_ENTRY;
  const references: ReferenceList = new Map();
  for (const [position, line] of lines.entries()) {
    const number = opening.exec(line)?.[1];
    if (!number) continue;
    let end = position + 1;
    while (lines[end]?.trim() && !opening.test(lines[end] ?? '')) end++;
    const entry = lines.slice(position, end).join('\n');
    const own = ownUrls(entry);
    const urls = own.length > 0 ? own : urlsOfTitlesIn(entry);
    if (urls.length > 0) references.set(Number(number), urls);
  }
  return references;
}

function ownUrls(text: string): string[] {
  return [...addressesInText(text), ...identifierTokens(text).map(doiLink)].map(normalizeUrl).filter(Boolean);
}

function entryNumbers(written: string): number[] {
  return written.split(/[,，、]/).flatMap((part) => {
    const [first = 0, last = first] = part.split(/[–-]/).map(Number);
    return Array.from({ length: Math.min(last - first + 1, MAX_RANGE_LENGTH) }, (_, step) => first + step);
  });
}
