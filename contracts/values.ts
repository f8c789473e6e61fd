// Readers that turn a value from outside (a page, a model, a file, a server) into a typed one.

export type JsonObject = Record<string, unknown>;

export function isRecord(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function asRecord(value: unknown): JsonObject {
  return isRecord(value) ? value : {};
}

export function asList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function asText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** The trimmed text, cut to `maxLength`; empty for anything that is no text. */
export function trimmedText(value: unknown, maxLength = Number.POSITIVE_INFINITY): string {
  return asText(value).trim().slice(0, maxLength);
}

export function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

export function isOneOf<const T>(values: readonly T[], value: unknown): value is T {
  return (values as readonly unknown[]).includes(value);
}

export function oneOf<const T, const Fallback = T>(values: readonly T[], value: unknown, fallback: Fallback) {
  return isOneOf(values, value) ? value : fallback;
}

export function clamp(value: number, minimum: number, maximum: number): number {
  return Math.min(maximum, Math.max(minimum, value));
}

export function distinct<T>(values: Iterable<T>): T[] {
  return [...new Set(values)];
}

/** The value of a JSON text, or nothing when it is none. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
