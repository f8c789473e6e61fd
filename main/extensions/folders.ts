import type { Dirent } from 'node:fs';
import { mkdir, readdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorCode } from '../../contracts/errors.ts';

/** A folder that is missing or unreadable holds nothing. */
export function entriesOf(folder: string): Promise<Dirent[]> {
  return readdir(folder, { withFileTypes: true }).catch(() => []);
}

/** Creates a folder and fills it. Half a copy would count as installed, so a failure takes the folder away again. */
export async function fillNewFolder<T>(folder: string, refusalIfTaken: string, fill: () => Promise<T>): Promise<T> {
  await mkdir(dirname(folder), { recursive: true });
  try {
    await mkdir(folder);
  } catch (error) {
    throw errorCode(error) === 'EEXIST' ? new Error(refusalIfTaken) : error;
  }
  try {
    return await fill();
  } catch (error) {
    // The user needs to hear why the installation failed, not why the tidying did.
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
    throw error;
  }
}
