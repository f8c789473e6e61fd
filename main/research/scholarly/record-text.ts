// The text rules by which records are cleaned and identified.

import { DOI_RESOLVER_PREFIX, type ResearchRecord } from '../../../contracts/research.ts';
import { asText, trimmedText } from '../../../contracts/values.ts';
import { singleSpaced } from '../single-spaced.ts';
import { authorKey, folded, titleKey } from '../text-keys.ts';
import { withoutTags } from '../web/markup-text.ts';

const MAX_ID_TITLE_CHARS = 160;

export function compactText(value: unknown): string | undefined {
  return singleSpaced(withoutTags(asText(value))) || undefined;
}

/** The compacted texts of a list, without those that are empty. */
export function compactTexts(values: unknown[]): string[] {
  return values.flatMap((value) => compactText(value) ?? []);
}

export function normalizeDoi(value: unknown): string | undefined {
  const doi = trimmedText(value)
    .replace(DOI_RESOLVER_PREFIX, '')
    .replace(/^doi:\s*/i, '')
    .toLowerCase();
  return doi.startsWith('10.') && doi.includes('/') ? doi : undefined;
}

export function normalizedPersonName(value: unknown): string {
  return folded(asText(value)).replace(/[\s·・.\-_]/g, '');
}

export function stableId({ doi, title, authors, year }: Pick<ResearchRecord, 'doi' | 'title' | 'authors' | 'year'>) {
  if (doi) return `doi:${doi}`;
  return `meta:${titleKey(title).slice(0, MAX_ID_TITLE_CHARS)}:${authorKey(authors[0])}:${year ?? ''}`;
}

export function parseYear(value: unknown): number | undefined {
  const year = typeof value === 'number' ? value : Number(asText(value));
  return Number.isInteger(year) && year >= 1000 && year <= 3000 ? year : undefined;
}

export function yearOfDate(date: string | undefined): number | undefined {
  return parseYear(date?.slice(0, 4));
}

/** Records leave out what they have no value for. Takes an object that was just built, and gives a copy. */
export function withoutAbsent<Fields extends object>(fields: Fields): Fields {
  const present: Partial<Fields> = {};
  for (const name in fields) if (fields[name] !== undefined) present[name] = fields[name];
  return present as Fields;
}
