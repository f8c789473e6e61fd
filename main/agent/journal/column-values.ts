// Every write holds the event loop until it is on disk, so what is written is bounded.

import { errorMessage } from '../../../contracts/errors.ts';

const MAX_TEXT_LENGTH = 8_000;

export function boundedText(value: unknown, maximum = MAX_TEXT_LENGTH): string | undefined {
  return typeof value === 'string' && value ? value.slice(0, maximum) : undefined;
}

export function errorColumn(error: unknown): string | null {
  return boundedText(errorMessage(error ?? '')) ?? null;
}

export function jsonColumn(value: unknown): string {
  return JSON.stringify(value ?? null);
}
