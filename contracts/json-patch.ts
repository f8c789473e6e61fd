// The difference between two revisions of a plain record, so that a long task needn't cross the bridge whole each time.

import { isRecord, type JsonObject } from './values.ts';

export type JsonPatch =
  /** Without `value`, the member goes. */
  | { value?: unknown }
  /** The changed members of a record, or of a list of the given length. */
  | { members: [key: string, patch: JsonPatch][]; length?: number };

const member = (holder: object, key: string): unknown =>
  Object.hasOwn(holder, key) ? Reflect.get(holder, key) : undefined;

function changedMembers(before: object, after: object, keys: Iterable<string>): [string, JsonPatch][] {
  const members: [string, JsonPatch][] = [];
  for (const key of keys) {
    const patch = diffJson(member(before, key), member(after, key));
    if (patch) members.push([key, patch]);
  }
  return members;
}

/** Nothing when both are equal. Revisions that share their texts compare without reading them. */
export function diffJson(before: unknown, after: unknown): JsonPatch | undefined {
  if (before === after) return undefined;
  if (Array.isArray(before) && Array.isArray(after)) {
    const members = changedMembers(before, after, Object.keys(after));
    return members.length > 0 || before.length !== after.length ? { members, length: after.length } : undefined;
  }
  if (!isRecord(before) || !isRecord(after)) return { value: after };
  const members = changedMembers(before, after, new Set([...Object.keys(after), ...Object.keys(before)]));
  return members.length > 0 ? { members } : undefined;
}

/** Leaves `before` as it is; what didn't change keeps its identity. */
export function applyJsonPatch(before: unknown, patch: JsonPatch | undefined): unknown {
  if (!patch) return before;
  if (!('members' in patch)) return patch.value;
  const members = new Map(Object.entries(before as JsonObject));
  for (const [key, change] of patch.members) members.set(key, applyJsonPatch(members.get(key), change));
  if (patch.length !== undefined) return Array.from({ length: patch.length }, (_, index) => members.get(`${index}`));
  return Object.fromEntries([...members].filter(([, value]) => value !== undefined));
}
