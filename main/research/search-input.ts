import { asText, clamp, isFiniteNumber } from '../../contracts/values.ts';

/** Trimmed, with single blanks. */
export function singleSpaced(value: unknown): string {
  return asText(value).replace(/\s+/g, ' ').trim();
}

/** A caller's count, or else the default, as a whole number within its bounds. */
export function boundedCount(value: unknown, fallback: number, minimum: number, maximum: number): number {
  return clamp(Math.round(isFiniteNumber(value) ? value : fallback), minimum, maximum);
}
