// The text of a tool's JSON output, as evidence is read from it: without escapes, one statement a line.

import { isRecord } from '../../../contracts/values.ts';

const MAX_DEPTH = 8;
const MAX_LIST_ITEMS = 2_000;
/** Their digits describe a file or a process, and would vouch for any figure that happens to be equal. */
const BOOKKEEPING_MEMBER =
  /^(?:bytes|bytesRead|size|offset|nextOffset|durationMs|pid|attachmentId|cwd)$|sha256$|path$|edAt$/i;
const TEXT_MEMBER = /^(?:stdout|stderr|output|content|text)$/;

/** The plain members of one record share a line, so that `p_value` stays beside `significant`. */
export function outputText(value: unknown, depth = 0): string {
  if (depth > MAX_DEPTH) return '';
  if (Array.isArray(value)) {
    const items: unknown[] = value.slice(0, MAX_LIST_ITEMS);
    return items.map((item) => outputText(item, depth + 1)).join(items.every(isPlain) ? ', ' : '\n');
  }
  if (!isRecord(value)) return typeof value === 'string' ? value : (JSON.stringify(value) ?? '');

  const plain: string[] = [];
  const nested: string[] = [];
  for (const [name, member] of Object.entries(value)) {
    if (BOOKKEEPING_MEMBER.test(name)) continue;
    if (isPlain(member) && !TEXT_MEMBER.test(name)) plain.push(`${name}: ${JSON.stringify(member)}`);
    else nested.push(outputText(member, depth + 1));
  }
  return [plain.join(', '), ...nested].filter(Boolean).join('\n');
}

/** Every text in a JSON value, whatever its member is called. */
export function textsIn(value: unknown, depth = 0): string[] {
  if (depth > MAX_DEPTH) return [];
  if (typeof value === 'string') return [value];
  if (Array.isArray(value)) return value.slice(0, MAX_LIST_ITEMS).flatMap((item) => textsIn(item, depth + 1));
  return isRecord(value) ? Object.values(value).flatMap((member) => textsIn(member, depth + 1)) : [];
}

function isPlain(value: unknown): boolean {
  return typeof value === 'string' ? !/\s/.test(value) : typeof value !== 'object' || value === null;
}
