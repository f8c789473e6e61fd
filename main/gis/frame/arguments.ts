// An operation's arguments come straight from a model's tool call: these readers are their only checks.

import { asText, isFiniteNumber } from '../../../contracts/values.ts';

/** The text as it was written, which is how reports record it. */
export function nonBlankText(value: unknown, refusal: string): string {
  const text = asText(value);
  if (!text.trim()) throw new Error(refusal);
  return text;
}

export function optionalText(value: unknown): string | undefined {
  return asText(value) || undefined;
}

export function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

export function checkedNumber(value: unknown, refusal: string, isAllowed = (_value: number) => true): number {
  if (!isFiniteNumber(value) || !isAllowed(value)) throw new Error(refusal);
  return value;
}

export function integerWithin(value: unknown, minimum: number, maximum: number, refusal: string): number {
  return checkedNumber(value, refusal, (number) => Number.isInteger(number) && number >= minimum && number <= maximum);
}

export function listWithin(value: unknown, minimum: number, maximum: number, refusal: string): unknown[] {
  if (!Array.isArray(value) || value.length < minimum || value.length > maximum) throw new Error(refusal);
  return value;
}

export function finiteParameter(value: unknown, fallback: number | undefined, label: string): number {
  return checkedNumber(value ?? fallback, `${label} 必须是有限数值。`);
}

/** A number or numeric text as a number. Everything else is NaN, also what `Number` would take for 0. */
export function lenientNumber(value: unknown): number {
  if (typeof value === 'number') return value;
  return asText(value).trim() ? Number(value) : Number.NaN;
}
