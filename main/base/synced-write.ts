// Writes that survive a disk pulled out right afterwards.

import { type FileHandle, mkdir, open } from 'node:fs/promises';
import { dirname } from 'node:path';

const OWNER_ONLY = 0o600;

/** Creates or replaces the file, by default readable by its owner alone, and forces it to the device. */
export async function writeSynced(path: string, content: string | readonly Buffer[], mode = OWNER_ONLY): Promise<void> {
  const file = await open(path, 'w', mode);
  try {
    await (typeof content === 'string' ? file.writeFile(content) : writeAll(file, content));
    await file.sync();
  } finally {
    await file.close();
  }
}

/** A disk that fills up midway reports a short count, not an error: only writing the rest brings the error out. */
async function writeAll(file: FileHandle, chunks: readonly Buffer[]): Promise<void> {
  let { bytesWritten } = await file.writev(chunks);
  for (const chunk of chunks) {
    if (bytesWritten < chunk.length) await file.writeFile(chunk.subarray(bytesWritten));
    bytesWritten = Math.max(0, bytesWritten - chunk.length);
  }
}

/** What a rename has changed is on the device only then. */
export async function flushFolder(path: string): Promise<void> {
  // Windows and some network file systems can't open or flush a folder.
  const folder = await open(path, 'r').catch(() => undefined);
  await folder?.sync().catch(() => undefined);
  await folder?.close();
}

export async function createFolder(path: string): Promise<void> {
  const firstCreated = await mkdir(path, { recursive: true });
  if (!firstCreated) return;
  for (let folder = path; folder.length >= firstCreated.length; folder = dirname(folder)) {
    await flushFolder(dirname(folder));
  }
}
