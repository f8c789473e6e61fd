// Reads an attachment's beginning. An unchanged file is not read and parsed again for a retry or a later turn.

import type { Stats } from 'node:fs';
import { open, stat } from 'node:fs/promises';
import type { DocumentReadResult, TextEncoding } from '../../../contracts/workspace.ts';
import { readProfessionalDocument } from '../../workspace/document-reader.ts';
import { decodeText, pathKey } from '../../workspace/workspace.ts';

export const MAX_ATTACHMENT_CHARS = 60_000;
/**
 * Applies to each cache separately, so up to 24 documents and 24 texts are kept.
 */
const MAX_ATTACHMENT_CONTEXT_CACHE_ENTRIES = 24;
/**
 * 240,001 bytes: four for each of 60,000 characters, the most UTF-8 needs, and one more. However
 * large the file is, no more than this is read into memory.
 */
const MAX_TEXT_BYTES = 4 * MAX_ATTACHMENT_CHARS + 1;
const PROBED_CHARS = 4_096;

interface TextRead {
  content: string;
  encoding?: TextEncoding;
  /** The file goes on beyond the bytes that were read. */
  truncated: boolean;
}

/** Both hold their least recently used entry first. */
const professionalAttachmentCache = new Map<string, DocumentReadResult>();
const textAttachmentCache = new Map<string, TextRead>();

/**
 * A change of size or modification time gives a new key, so an edited file is read afresh. The
 * entry under the old key is not removed at once; it ages out.
 */
function cacheKey(target: string, { size, mtimeMs }: Stats): string {
  return [pathKey(target), size, mtimeMs].join('\0');
}

/**
 * Deleting and setting again moves an entry to the end of the map, which keeps insertion order.
 * With 25 entries the slice yields the first one, the least recently used; up to 24 it yields
 * none. A read that throws is not cached, so the next call tries again.
 */
async function throughCache<Value>(cache: Map<string, Value>, key: string, read: () => Promise<Value>) {
  const cached = cache.get(key);
  const value = cached ?? (await read());
  cache.delete(key);
  cache.set(key, value);
  for (const stale of [...cache.keys()].slice(0, -MAX_ATTACHMENT_CONTEXT_CACHE_ENTRIES)) cache.delete(stale);
  return { value, hit: cached !== undefined };
}

export async function cachedProfessionalAttachment(
  target: string,
): Promise<{ result: DocumentReadResult; hit: boolean }> {
  const { value, hit } = await throughCache(professionalAttachmentCache, cacheKey(target, await stat(target)), () =>
    readProfessionalDocument(target, { maxChars: MAX_ATTACHMENT_CHARS, includeNotes: true }),
  );
  return { result: value, hit };
}

/**
 * Reads from the start of the file, at most MAX_TEXT_BYTES, and closes the handle even when
 * decoding or the binary check throws.
 */
async function readText(target: string, size: number): Promise<TextRead> {
  const file = await open(target);
  try {
    const { buffer, bytesRead } = await file.read({
      buffer: Buffer.alloc(Math.min(size, MAX_TEXT_BYTES)),
      position: 0,
    });
    // A read may deliver fewer bytes than asked for; without this cut the buffer's zero filling
    // would look like binary content.
    const bytes = buffer.subarray(0, bytesRead);
    const { text, encoding } = decodeText(bytes, size > MAX_TEXT_BYTES);
    // Checked after decoding, because the raw bytes of UTF-16 text normally contain zeros. Only
    // the first 4,096 characters are examined.
    if (text.slice(0, PROBED_CHARS).includes('\0')) throw new Error('附件包含二进制内容。');
    return { content: text.slice(0, MAX_ATTACHMENT_CHARS), encoding, truncated: size > MAX_TEXT_BYTES };
  } finally {
    await file.close();
  }
}

export async function cachedTextAttachment(target: string): Promise<TextRead & { hit: boolean }> {
  const status = await stat(target);
  // Turns away folders and devices before anything is opened.
  if (!status.isFile()) throw new Error('附件不是普通文件。');
  const { value, hit } = await throughCache(textAttachmentCache, cacheKey(target, status), () =>
    readText(target, status.size),
  );
  // Spreads the cached value into a new object, so hit describes this call only and never enters
  // the cache.
  return { ...value, hit };
}
