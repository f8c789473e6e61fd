import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { MIB } from '../../base/file-status.ts';
import { contentHit } from './search-match.ts';
import { decodeText, isStoredAsUtf8 } from './text-encoding.ts';

const MAX_SEARCH_FILE_BYTES = MIB;
/** Most files end within their first read, and are never asked for their size. */
const FIRST_READ_BYTES = 64 * 1024;
/** The engine refuses a very long pattern. */
const MAX_PATTERN_CHARS = 1_000;

export interface Place {
  name: string;
  path: string;
  absolute: string;
}

/** The file's bytes, within `buffer`; nothing for a file that is too large. */
function readInto(buffer: Buffer, path: string): Buffer | undefined {
  const file = openSync(path, 'r');
  try {
    let filled = 0;
    let count = readSync(file, buffer, 0, FIRST_READ_BYTES, null);
    if (count === FIRST_READ_BYTES && fstatSync(file).size > MAX_SEARCH_FILE_BYTES) return undefined;
    while (count > 0) {
      filled += count;
      count = readSync(file, buffer, filled, buffer.length - filled, null);
    }
    return buffer.subarray(0, filled);
  } finally {
    closeSync(file);
  }
}

/** Decoding would be most of a search's cost. Where only ASCII letters of the query have a case, bytes can tell a miss. */
function bytePattern(query: string): RegExp | undefined {
  const beyondAscii = query.replace(/\p{ASCII}/gu, '');
  if (beyondAscii !== beyondAscii.toUpperCase() || query.includes('\ufffd')) return undefined;
  if (query.length > MAX_PATTERN_CHARS) return undefined;
  return new RegExp(Buffer.from(query).toString('hex').replace(/../g, '\\x$&'), 'i');
}

/** Searches one file after another for `query`, which is already in lower case. */
export function textFileSearch(query: string): (place: Place) => WorkspaceSearchHit | undefined {
  const buffer = Buffer.allocUnsafe(MAX_SEARCH_FILE_BYTES);
  const pattern = bytePattern(query);
  return (place) => {
    const bytes = readInto(buffer, place.absolute);
    if (!bytes || (isStoredAsUtf8(bytes) && pattern?.test(bytes.toString('latin1')) === false)) return undefined;
    return contentHit(place, decodeText(bytes).text, query);
  };
}
