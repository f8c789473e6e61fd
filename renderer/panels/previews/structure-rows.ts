/*
 * Turns a document's structure into labelled rows for display. structureRows walks the entries in
 * their own order, and describe words each value or returns undefined, which drops the row.
 */
import { asRecord, asText } from '../../../contracts/values.ts';
import { documentMetricLabels } from './file-tables.ts';

const UNLISTED_KEYS = new Set(['extractedRange', 'metadata', 'slideSize']);
const NAMED_ITEMS = 8;

export function metricLabel(key: string): string {
  return documentMetricLabels[key] ?? key;
}

function nameOf(item: unknown): string {
  const { name, title, label } = asRecord(item);
  // The item itself is tried first, so a plain string in a list serves as its own name.
  return [item, name, title, label].map(asText).find(Boolean) ?? '';
}

function describe(value: unknown): string | undefined {
  if (typeof value === 'boolean') return value ? '是' : '否';
  if (typeof value === 'string' || typeof value === 'number') return String(value);
  if (!Array.isArray(value)) return undefined;
  // Names come from the first 8 items, while the count covers all: 12 named sheets read as 12
  // followed by eight names.
  const names = value.slice(0, NAMED_ITEMS).map(nameOf).filter(Boolean);
  return names.length > 0 ? `${value.length} · ${names.join('、')}` : String(value.length);
}

export function structureRows(structure: object): { label: string; value: string }[] {
  return Object.entries(structure).flatMap(([key, member]) => {
    const value = UNLISTED_KEYS.has(key) ? undefined : describe(member);
    return value === undefined ? [] : [{ label: metricLabel(key), value }];
  });
}
