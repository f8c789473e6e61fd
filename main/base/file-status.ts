import type { Stats } from 'node:fs';
import { errorCode } from '../../contracts/errors.ts';

export const MIB = 1024 * 1024;

/** The result of a file operation, or nothing when its file does not exist. Other failures pass on. */
export async function unlessMissing<T>(operation: Promise<T>): Promise<T | undefined> {
  try {
    return await operation;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

/** Whether another program wrote or replaced a file between two looks. Some file systems report no inode. */
export function hasChanged(before: Stats, after: Stats): boolean {
  const isReplaced = before.ino !== 0 && after.ino !== 0 && before.ino !== after.ino;
  return before.size !== after.size || before.mtimeMs !== after.mtimeMs || isReplaced;
}
