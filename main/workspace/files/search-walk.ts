// The walk of a search. It runs in a worker, where blocking reads are several times faster than thousands of
// round trips through the thread pool.

import { type Dirent, readdirSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { documentExtensions, fileExtension, textExtensions } from '../../../contracts/file-types.ts';
import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { toWorkspacePath } from './containment.ts';
import { MIB } from './file-status.ts';
import { contentHit, MAX_SEARCH_RESULTS } from './search-match.ts';

const MAX_SEARCH_FILES = 5_000;
const MAX_SEARCH_FILE_BYTES = MIB;
const MAX_SEARCH_DOCUMENT_BYTES = 48 * MIB;
const MAX_SEARCH_DOCUMENTS = 24;

const searchIgnoredDirectories = new Set([
  '.git',
  '.svn',
  '.hg',
  'node_modules',
  'dist',
  'dist-electron',
  'release',
  'installer',
  'win-unpacked',
  'win-unpacked.tmp',
  '.next',
  '.nuxt',
  '.cache',
  '__pycache__',
]);

interface Place {
  name: string;
  path: string;
  absolute: string;
}

/** An office or PDF file whose text the caller still has to search. */
export interface DocumentToSearch extends Place {
  size: number;
  modifiedMs: number;
}

export type Finding = WorkspaceSearchHit | DocumentToSearch;

function unlessUnreadable<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    // One unreadable file or folder never fails a search.
    return undefined;
  }
}

/** Breadth first, each folder by name. Links are never followed. */
function* workspaceEntries(realRoot: string): Generator<Place & { entry: Dirent }> {
  const { compare } = new Intl.Collator('zh-CN', { numeric: true });
  const folders = [realRoot];
  for (const folder of folders) {
    const entries = unlessUnreadable(() => readdirSync(folder, { withFileTypes: true })) ?? [];
    const prefix = folder === realRoot ? '' : `${toWorkspacePath(realRoot, folder)}/`;
    for (const entry of entries.sort((a, b) => compare(a.name, b.name))) {
      const absolute = join(folder, entry.name);
      if (entry.isDirectory() && !searchIgnoredDirectories.has(entry.name)) folders.push(absolute);
      yield { name: entry.name, path: prefix + entry.name, absolute, entry };
    }
  }
}

function documentToSearch(place: Place): DocumentToSearch | undefined {
  const { size, mtimeMs } = statSync(place.absolute);
  return size > MAX_SEARCH_DOCUMENT_BYTES ? undefined : { ...place, size, modifiedMs: mtimeMs };
}

/** Decoding is most of a search's cost. A query that has no case (Chinese) or is ASCII can miss without it. */
function mayHold(bytes: Buffer, query: string): boolean {
  if (query === query.toUpperCase() && !query.includes('\ufffd')) return bytes.includes(query);
  return /^\p{ASCII}+$/u.test(query) ? bytes.toString('latin1').toLowerCase().includes(query) : true;
}

function textFileHit(place: Place, query: string): WorkspaceSearchHit | undefined {
  if (statSync(place.absolute).size > MAX_SEARCH_FILE_BYTES) return undefined;
  const bytes = readFileSync(place.absolute);
  return mayHold(bytes, query) ? contentHit(place, bytes.toString('utf8'), query) : undefined;
}

/** Hits and documents in the order in which they were met. */
export function walkWorkspace({ realRoot, query }: { realRoot: string; query: string }): Finding[] {
  const findings: Finding[] = [];
  let files = 0;
  let documents = 0;
  for (const { entry, ...place } of workspaceEntries(realRoot)) {
    if (findings.length - documents >= MAX_SEARCH_RESULTS || files >= MAX_SEARCH_FILES) break;
    const { name, path } = place;
    if (name.toLowerCase().includes(query)) {
      findings.push({ name, path, type: entry.isDirectory() ? 'directory' : 'file', matchKind: 'name' });
    }
    if (!entry.isFile()) continue;
    files++;
    const extension = fileExtension(name);
    if (!extension || textExtensions.has(extension)) {
      const hit = unlessUnreadable(() => textFileHit(place, query));
      if (hit) findings.push(hit);
    } else if (documentExtensions.has(extension) && documents < MAX_SEARCH_DOCUMENTS) {
      const document = unlessUnreadable(() => documentToSearch(place));
      if (!document) continue;
      findings.push(document);
      documents++;
    }
  }
  return findings;
}
