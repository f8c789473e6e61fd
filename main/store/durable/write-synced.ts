import { type FileHandle, open } from 'node:fs/promises';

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
