import { readFile, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorCode } from '../../contracts/errors.ts';
import { createFolder, flushFolder, writeSynced } from './synced-write.ts';

/**
 * Replaces a JSON file in one rename, with the new text on the device first. Only its owner can read it unless `mode`
 * says otherwise. Callers write one file one at a time.
 */
export async function writeStateFile(path: string, value: unknown, mode?: number): Promise<void> {
  await createFolder(dirname(path));
  const temporary = `${path}.${process.pid}.tmp`;
  try {
    await writeSynced(temporary, JSON.stringify(value, null, 2), mode);
    await rename(temporary, path);
  } catch (error) {
    // Half a file would keep a full disk full. The first failure is the one to report.
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
  await flushFolder(dirname(path));
}

/** Moves an unusable state file out of the way under a dated name, so that the next write destroys nothing. */
export async function setStateFileAside(path: string, now = new Date()): Promise<string> {
  const aside = `${path}.unreadable-${now.toISOString().replaceAll(/[:.]/g, '-')}`;
  await rename(path, aside);
  return aside;
}

/** Nothing for a missing file. One that can't be read, or that `read` rejects, is set aside. */
export async function loadStateFile<State>(
  path: string,
  read: (content: unknown) => State | undefined,
): Promise<State | undefined> {
  try {
    const state = read(JSON.parse(await readFile(path, 'utf8')));
    if (state !== undefined) return state;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
  }
  console.error('Set an unusable state file aside as', await setStateFileAside(path));
  return undefined;
}
