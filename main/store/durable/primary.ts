import { readFile, stat } from 'node:fs/promises';
import { errorMessage } from '../../../contracts/errors.ts';

const MAX_FAILURE_TEXT_LENGTH = 1_000;

export type ShapePredicate<Shape> = (value: unknown) => value is Shape;

/** What the one writer of a document remembers from call to call. It starts as an empty object. */
export interface DurableMemory {
  /** The identity of the primary when it was last known to be sound. */
  soundIdentity?: string;
  leftoversRemoved?: boolean;
}

export function failureText(error: unknown): string {
  return errorMessage(error).slice(0, MAX_FAILURE_TEXT_LENGTH);
}

export async function readCandidate<Shape>(path: string, isSupported: ShapePredicate<Shape>): Promise<Shape> {
  const value: unknown = JSON.parse(await readFile(path, 'utf8'));
  if (!isSupported(value)) throw new Error('数据结构或版本不受支持。');
  return value;
}

/** Stays the same through a rename, and changes when anyone writes to the file or replaces it. */
export async function fileIdentity(path: string): Promise<string> {
  const { size, mtimeNs, ino } = await stat(path, { bigint: true });
  return `${size}:${mtimeNs}:${ino}`;
}
