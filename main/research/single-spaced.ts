import { asText } from '../../contracts/values.ts';

/** Trimmed, with single blanks. */
export function singleSpaced(value: unknown): string {
  return asText(value).replace(/\s+/g, ' ').trim();
}
