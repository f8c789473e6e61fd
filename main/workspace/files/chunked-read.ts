/*
 * Reads one byte range of a workspace text file and returns it decoded, with the offset for the
 * next call. A caller starts at 0 and passes `nextOffset` back until `eof` is true. Progress is
 * counted in decoded bytes, not in bytes read.
 */
import { stat } from 'node:fs/promises';
import { textExtensions } from '../../../contracts/file-types.ts';
import type { WorkspaceChunk } from '../../../contracts/workspace.ts';
import { hasChanged, MIB } from '../../base/file-status.ts';
import { sha256OfBytes } from './content-hash.ts';
import { isProbablyText, locateRegularFile, readByteRange } from './regular-file.ts';
import { decodePart } from './text-part.ts';

const MIN_CHUNK_BYTES = 4 * 1024;
const DEFAULT_CHUNK_BYTES = 64 * 1024;
const MAX_CHUNK_BYTES = 2 * MIB;
/** Enough of a file's beginning to tell its encoding. */
const BEGINNING_BYTES = 64 * 1024;

export async function readWorkspaceFileChunk(
  root: string,
  candidate: string,
  offset = 0,
  maximumBytes = DEFAULT_CHUNK_BYTES,
): Promise<WorkspaceChunk> {
  if (!Number.isSafeInteger(offset) || offset < 0) throw new Error('offset 必须是非负安全整数。');
  if (!Number.isInteger(maximumBytes) || maximumBytes < MIN_CHUNK_BYTES || maximumBytes > MAX_CHUNK_BYTES) {
    throw new Error('单次分块读取应为 4 KB–2 MB。');
  }
  const file = await locateRegularFile(root, candidate);
  const { extension, size } = file.facts;
  if (extension && !textExtensions.has(extension)) {
    throw new Error('该格式需要对应的专业数据工具分块读取，不能按 UTF-8 文本解释。');
  }
  // An offset equal to the size passes this check; only one beyond it is refused.
  if (offset > size) throw new Error('offset 超出文件末尾。');

  const range = await readByteRange(file, offset, maximumBytes);
  // The encoding is judged by the start of the file, so a later chunk needs this second read.
  const beginning = offset === 0 ? range : await readByteRange(file, 0, BEGINNING_BYTES);
  if (!isProbablyText(range, extension)) throw new Error('所选区段不是可安全解释的 UTF-8 文本。');
  // Compared after both reads, so that a change during either of them is noticed.
  if (hasChanged(file.status, await stat(file.target))) throw new Error('读取期间文件已被修改；本次分块读取已终止。');

  // With a size of 100000 and an offset of 65536, a range of 34464 bytes ends the file.
  const endsFile = offset + range.length >= size;
  const { text, encoding, length } = decodePart({ beginning, offset, bytes: range, endsFile });
  // If 65534 of 65536 bytes are decoded from offset 0, the next chunk begins at 65534 and reads
  // the last two again.
  const nextOffset = offset + length;
  const eof = nextOffset >= size;
  return {
    ...file.facts,
    offset,
    bytesRead: length,
    ...(!eof && { nextOffset }),
    eof,
    encoding,
    content: text,
    sha256: await sha256OfBytes(range.subarray(0, length)),
  };
}
