import { isRecord } from '../../../contracts/values.ts';

/** A copy in which the members of every object are ordered by name, so that equal values give equal JSON texts. */
export function stableValue(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(stableValue);
  if (!isRecord(value)) return value;
  const members = Object.entries(value).sort(([a], [b]) => a.localeCompare(b));
  return Object.fromEntries(members.map(([name, member]) => [name, stableValue(member)]));
}
