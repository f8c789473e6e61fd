// The difference between two revisions of a plain record, so that a long task needn't cross the bridge whole each time.

import { isRecord, type JsonObject } from './values.ts';

type ChangedMembers = [key: string, patch: JsonPatch][];

export type JsonPatch =
  /** Without `value`, the member goes. */
  | { value?: unknown }
  /** The changed members of a record, or of a list of the given length. */
  | { members: ChangedMembers; length?: number };

function compareMember(key: string | number, before: unknown, after: unknown, changed: ChangedMembers): void {
  const patch = diffJson(before, after);
  if (patch) changed.push([`${key}`, patch]);
}

/** Nothing when both are equal. Revisions that share their texts compare without reading them. */
export function diffJson(before: unknown, after: unknown): JsonPatch | undefined {
  if (before === after) return undefined;
  const members: ChangedMembers = [];
  if (Array.isArray(before) && Array.isArray(after)) {
    for (let index = 0; index < after.length; index++) compareMember(index, before[index], after[index], members);
    return members.length > 0 || before.length !== after.length ? { members, length: after.length } : undefined;
  }
  if (!isRecord(before) || !isRecord(after)) return { value: after };
  for (const key of Object.keys(after)) {
    compareMember(key, Object.hasOwn(before, key) ? before[key] : undefined, after[key], members);
  }
  for (const key of Object.keys(before)) {
    if (!Object.hasOwn(after, key)) compareMember(key, before[key], undefined, members);
  }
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
