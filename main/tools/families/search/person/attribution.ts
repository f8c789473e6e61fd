// A name alone proves nothing: thousands publish as "Wei Zhang". A record is the person's when a hint, a subject or a
// co-author of another of their records ties it to them.

import { authorKey, folded } from '../../../../research/research.ts';
import type { FormalRecordEntry } from '../record-entries.ts';
import { namesPerson, type Person, squeezed } from './person.ts';
import { CHINESE_SUBJECT, ENGLISH_SUBJECT } from './subject-words.ts';

const MAX_SINGLE_NAME_CHARS = 4;

/** A record that a search for the name has found. */
export interface Lead {
  record: FormalRecordEntry;
  /** The text of the page from which the record was read. */
  pageText?: string;
}

/** Romanised forms by Chinese name, the usual one first. */
export type Spellings = ReadonlyMap<string, string[]>;

function nameWords(name: string): string[] {
  return (
    folded(name)
      .replaceAll('-', '')
      .match(/\p{L}+/gu) ?? []
  );
}

function isPerson(author: string, person: Person, spellings: Spellings): boolean {
  const { name } = person;
  const words = nameWords(author);
  const isListOfNames = squeezed(author).length > MAX_SINGLE_NAME_CHARS;
  return (
    [name, ...(spellings.get(name) ?? [])].map(authorKey).includes(authorKey(author)) ||
    nameWords(name).every((word) => words.includes(word)) ||
    (spellings.has(name) && isListOfNames && namesPerson(author, person))
  );
}

/** The same for 李晓明, "Xiao-Ming Li" and "Li, Xiaoming". None for "X Li", who could be anyone. */
function coAuthorKey(name: string, spellings: Spellings): string | [] {
  const words = nameWords(spellings.get(name)?.[0] ?? name).filter((word) => word.length > 1);
  return words.length >= 2 ? words.sort().join(' ') : [];
}

function hasOwnTie({ record, pageText = '' }: Lead, { institutionHints, collaboratorHints }: Person): boolean {
  const { title, abstract = '', journal = '', authors, authorDetails = [], affiliations = [] } = record;
  const topic = [title, abstract, journal, pageText].join(' ');
  const institutions = [
    ...affiliations.map(({ name }) => name),
    ...authorDetails.flatMap((author) => author.affiliations),
  ];
  const text = folded(squeezed([topic, ...authors, ...institutions].join('|')));
  return (
    CHINESE_SUBJECT.test(topic) ||
    ENGLISH_SUBJECT.test(topic) ||
    [...institutionHints, ...collaboratorHints].some((hint) => text.includes(folded(squeezed(hint))))
  );
}

/** The records of `leads` that are the person's, in their order. `collaborators` are known to work with them. */
export function attributedRecords(
  leads: Lead[],
  person: Person,
  collaborators: string[],
  spellings: Spellings,
): FormalRecordEntry[] {
  const coAuthorsOf = (names: string[]) =>
    names.filter((name) => !isPerson(name, person, spellings)).flatMap((name) => coAuthorKey(name, spellings));
  const authored = leads.filter(({ record }) => record.authors.some((author) => isPerson(author, person, spellings)));
  const known = new Set(coAuthorsOf(collaborators));
  const unsettled = new Set(authored);
  const isTied = (lead: Lead) =>
    hasOwnTie(lead, person) || coAuthorsOf(lead.record.authors).some((key) => known.has(key));

  // Each record that counts brings co-authors who may tie further ones.
  for (let tied = authored.filter(isTied); tied.length; tied = [...unsettled].filter(isTied)) {
    for (const lead of tied) {
      unsettled.delete(lead);
      for (const key of coAuthorsOf(lead.record.authors)) known.add(key);
    }
  }
  return authored.filter((lead) => !unsettled.has(lead)).map(({ record }) => record);
}
