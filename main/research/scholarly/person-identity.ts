// Whether a record may be the work of a person with a Chinese name.

import type { ResearchRecord } from '../../../contracts/research.ts';
import { workerCaller } from '../../base/worker-call.ts';
import { isChineseName } from '../romanized-names.ts';
import { authorKey, titleKey } from '../text-keys.ts';
import type { NameFunctions } from './romanized-names.worker.ts';
import namesWorker from './romanized-names.worker.ts?entry';

const MIN_PARTIAL_KEY_CHARS = 6;
const MAX_TITLE_ALIAS_CHARS = 5;

const callWorker = workerCaller<NameFunctions>(namesWorker);

/** The romanised forms of those names that are Chinese. In a worker: loading the dictionary would hold the event loop. */
export async function romanizeNames(names: string[]): Promise<Map<string, string[]>> {
  const chineseNames = names.filter(isChineseName);
  return chineseNames.length ? callWorker('romanize', chineseNames) : new Map();
}

/** None for a query that is no Chinese name. */
export async function identityAliases(query: string): Promise<string[]> {
  const forms = (await romanizeNames([query])).get(query);
  return forms ? [query, ...forms] : [];
}

export function recordMatchesIdentity(record: ResearchRecord, aliases: string[]): boolean {
  if (!aliases.length) return true;
  const aliasKeys = aliases.map(authorKey).filter(Boolean);
  const isAlias = (author: string) =>
    aliasKeys.some(
      (key) =>
        key === author || (key.length >= MIN_PARTIAL_KEY_CHARS && (key.includes(author) || author.includes(key))),
    );
  if (record.authors.map(authorKey).filter(Boolean).some(isAlias)) return true;
  const title = titleKey(record.title);
  return aliases.some((alias) => alias.length <= MAX_TITLE_ALIAS_CHARS && title.includes(titleKey(alias)));
}
