/**
 * A deep copy of plain data. Unlike `structuredClone` it shares the texts, which can't change, so its cost follows
 * the number of records and not the megabytes of a conversation.
 */
export function copyJson<T>(value: T): T {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(copyJson) as T;
  const copy = { ...value };
  for (const key in copy) {
    const member = copy[key];
    if (typeof member === 'object') copy[key] = copyJson(member);
  }
  return copy;
}
