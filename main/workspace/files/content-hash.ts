import { createHash, subtle } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { MIB } from '../../base/file-status.ts';

/** Hashes in the thread pool, so that many megabytes don't hold the event loop. */
export async function sha256OfBytes(bytes: Uint8Array): Promise<string> {
  return Buffer.from(await subtle.digest('SHA-256', bytes)).toString('hex');
}

/** Hashes as a stream: a file of any size costs one chunk of memory. */
export async function sha256OfFile(path: string): Promise<{ sha256: string; bytes: number }> {
  const hash = createHash('sha256');
  const stream = createReadStream(path, { highWaterMark: MIB });
  for await (const chunk of stream) hash.update(chunk);
  return { sha256: hash.digest('hex'), bytes: stream.bytesRead };
}
