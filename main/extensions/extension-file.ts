import { constants, open } from 'node:fs/promises';

const MAX_FILE_BYTES = 1024 * 1024;

/** Reads a file that describes a skill or a plugin. In a cloned project it may be huge, or a link to a device. */
export async function readExtensionFile(path: string): Promise<string> {
  // Opening a pipe would otherwise wait for its writer.
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    const entry = await file.stat();
    if (!entry.isFile() || entry.size > MAX_FILE_BYTES) throw new Error(`不是 1 MB 以内的普通文件：${path}`);
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(entry.size));
    return buffer.toString('utf8', 0, bytesRead);
  } finally {
    await file.close();
  }
}
