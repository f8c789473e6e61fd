// Conversations are stored as JSON, but the Converse API takes raw bytes: a marker stands in their place.

import { isRecord, type JsonObject } from '../../../contracts/values.ts';

export function base64Marker(data: string): JsonObject {
  return { _veskEncoding: 'base64', data };
}

/** A copy of the value with bytes in place of every marker. */
export function decodeBase64Marker(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(decodeBase64Marker);
  if (!isRecord(value)) return value;
  if (value._veskEncoding === 'base64' && typeof value.data === 'string') return Buffer.from(value.data, 'base64');
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, decodeBase64Marker(member)]));
}
