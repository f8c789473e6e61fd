import { distinct } from '../../../../contracts/values.ts';
import { compact, decodeEntities } from '../markup-text.ts';

const MAX_VALUE_CHARS = 2_000;

/** The bare DOI in lower case, without the entities and the punctuation that pages put around it. */
export function readPageDoi(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const doi = decodeEntities(value.slice(0, MAX_VALUE_CHARS))
    .trim()
    .replace(/^https?:\/\/(dx\.)?doi\.org\//i, '')
    .replace(/^doi:\s*/i, '')
    .replace(/[\s\].,;]+$/, '')
    .toLowerCase();
  return /^10\.\d{4,9}\/./.test(doi) ? doi : undefined;
}

export function uniqueStrings(values: unknown[]): string[] {
  return distinct(values.map((value) => compact(value, MAX_VALUE_CHARS)).filter(Boolean));
}

export function identifierLabel(value: string): string {
  return value
    .normalize('NFKC')
    .replace(/[^\w-]/g, '')
    .toLowerCase();
}
