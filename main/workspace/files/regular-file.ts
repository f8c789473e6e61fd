/*
 * Locates a file in the workspace and reads bytes from it. `locateRegularFile` comes first: it
 * yields the `RegularFile` whose path and recorded size `readByteRange` relies on.
 * `isProbablyText` then judges bytes already read, without touching the disk.
 */
import type { Stats } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { fileExtension, textExtensions } from '../../../contracts/file-types.ts';
import type { WorkspaceFileFacts } from '../../../contracts/workspace.ts';
import { locateWithinRoot, toWorkspacePath } from './containment.ts';

const TEXT_SAMPLE_BYTES = 4_096;
const MAX_CONTROL_BYTE_SHARE = 0.02;

export interface RegularFile {
  /** The real path. */
  target: string;
  /**
   * Taken once, when the file is located, and not refreshed by later reads.
   */
  status: Stats;
  facts: WorkspaceFileFacts;
}

export async function locateRegularFile(root: string, candidate: string): Promise<RegularFile> {
  const { realRoot, target } = await locateWithinRoot(root, candidate);
  const status = await stat(target);
  if (!status.isFile()) throw new Error('目标不是文件。');
  const facts = {
    name: basename(target),
    path: toWorkspacePath(realRoot, target),
    size: status.size,
    modifiedAt: status.mtime.toISOString(),
    extension: fileExtension(target),
  };
  return { target, status, facts };
}

/** Up to `maximumBytes` from `offset` on, within the size that the file had when it was located. */
export async function readByteRange(file: RegularFile, offset: number, maximumBytes: number): Promise<Buffer> {
  // `offset` must not exceed the recorded size, since `Buffer.alloc` throws on a negative length.
  // With 10 bytes, offset 8 and a maximum of 4, the buffer holds 2.
  const bytes = Buffer.alloc(Math.min(maximumBytes, file.status.size - offset));
  const handle = await open(file.target);
  try {
    let filled = 0;
    // A single read may return fewer bytes than asked for, so reading goes on until the buffer is
    // full.
    while (filled < bytes.length) {
      const { bytesRead } = await handle.read(bytes, filled, bytes.length - filled, offset + filled);
      // The file has become shorter since it was located; the result then holds just what was
      // read.
      if (bytesRead === 0) break;
      filled += bytesRead;
    }
    return bytes.subarray(0, filled);
  } finally {
    await handle.close();
  }
}

export function isProbablyText(bytes: Uint8Array, extension: string): boolean {
  if (textExtensions.has(extension)) return true;
  const sample = bytes.subarray(0, TEXT_SAMPLE_BYTES);
  if (sample.includes(0)) return false;
  // Tab, line feed and carriage return lie within 9 to 13 and don't count. In a full sample of
  // 4096 bytes, 81 control bytes still pass (1.98 %) and 82 do not.
  const controlBytes = sample.filter((byte) => byte < 9 || (byte > 13 && byte < 32)).length;
  return sample.length === 0 || controlBytes / sample.length < MAX_CONTROL_BYTE_SHARE;
}
