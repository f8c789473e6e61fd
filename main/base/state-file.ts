import { mkdir, open, readFile, rename } from 'node:fs/promises';
import { dirname } from 'node:path';
import { errorCode } from '../../contracts/errors.ts';

/** Replaces a state file in one rename, with the new text on disk first. Callers write one file one at a time. */
export async function writeStateFile(path: string, value: unknown): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  const temporary = `${path}.tmp`;
  const file = await open(temporary, 'w', 0o600);
  try {
    await file.writeFile(JSON.stringify(value, null, 2));
    await file.sync();
  } finally {
    await file.close();
  }
  await rename(temporary, path);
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
