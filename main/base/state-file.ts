import { mkdir, open, rename } from 'node:fs/promises';
import { dirname } from 'node:path';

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
