// Readers for the plain values of a stored document, which may be old or edited by hand.

import { randomUUID } from 'node:crypto';
import {
  asList,
  clamp,
  distinct,
  isFiniteNumber,
  isRecord,
  type JsonObject,
  trimmedText,
} from '../../contracts/values.ts';

export const MAX_COUNT = 1_000_000;
export const DAY_MS = 86_400_000;

export function now(): string {
  return new Date().toISOString();
}

export function isTime(value: unknown): value is string {
  return typeof value === 'string' && Number.isFinite(Date.parse(value));
}

export function timeOr<Fallback>(value: unknown, fallback: Fallback): string | Fallback {
  return isTime(value) ? value : fallback;
}

/** Orders stored times, which sort as texts, earliest first. */
export function compareTimes(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}

export function isInteger(value: unknown): value is number {
  return isFiniteNumber(value) && Number.isInteger(value);
}

export function boundedInteger(value: unknown, fallback = 0, maximum = MAX_COUNT): number {
  return isInteger(value) ? clamp(value, 0, maximum) : fallback;
}

export function distinctBoundedStrings(value: unknown, maximum: number, itemLimit = 160): string[] {
  const texts = asList(value).map((item) => trimmedText(item, itemLimit));
  return distinct(texts.filter(Boolean)).slice(0, maximum);
}

/** The value as it stands when it is a text that is not blank. */
export function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined;
}

export function idOrNew(value: unknown): string {
  return filledText(value) ?? randomUUID();
}

export function collapseSpace(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}

export function storedRecords(value: unknown): JsonObject[] {
  return asList(value).filter(isRecord);
}

/** Reads every record of a stored list, leaving out those that `read` rejects. */
export function readRecords<T>(value: unknown, read: (stored: JsonObject) => T | undefined): T[] {
  return storedRecords(value)
    .map((stored) => read(stored))
    .filter((record) => record !== undefined);
}

export function unlessEmpty<T>(list: T[]): T[] | undefined {
  return list.length > 0 ? list : undefined;
}

/** Leaves out the members that are undefined, so that a record in memory equals its stored form. */
export function withoutAbsent<T extends object>(record: T): T {
  for (const key in record) if (record[key] === undefined) delete record[key];
  return record;
}
