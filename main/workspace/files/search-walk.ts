// The walk of a search. It runs in a worker, where blocking reads are several times faster than thousands of
// round trips through the thread pool.

import { type Dirent, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { documentExtensions, fileExtension, textExtensions } from '../../../contracts/file-types.ts';
import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { MIB } from '../../base/file-status.ts';
import { toWorkspacePath } from './containment.ts';
import { MAX_SEARCH_RESULTS } from './search-match.ts';
import { type Place, textFileSearch } from './search-text-file.ts';

const MAX_SEARCH_FILES = 5_000;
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
function* workspaceEntries(realRoot: string): Generator<[Dirent, Place]> {
  const { compare } = new Intl.Collator('zh-CN', { numeric: true });
  const folders = [realRoot];
  for (const folder of folders) {
    const entries = unlessUnreadable(() => readdirSync(folder, { withFileTypes: true })) ?? [];
    const prefix = folder === realRoot ? '' : `${toWorkspacePath(realRoot, folder)}/`;
    for (const entry of entries.sort((a, b) => compare(a.name, b.name))) {
      const absolute = join(folder, entry.name);
      if (entry.isDirectory() && !searchIgnoredDirectories.has(entry.name)) folders.push(absolute);
      yield [entry, { name: entry.name, path: prefix + entry.name, absolute }];
    }
  }
}

function documentToSearch(place: Place): DocumentToSearch | undefined {
  const { size, mtimeMs } = statSync(place.absolute);
  return size > MAX_SEARCH_DOCUMENT_BYTES ? undefined : { ...place, size, modifiedMs: mtimeMs };
}

/** Hits and documents in the order in which they were met. */
export function walkWorkspace({ realRoot, query }: { realRoot: string; query: string }): Finding[] {
  const findings: Finding[] = [];
  const textFileHit = textFileSearch(query);
  let files = 0;
  let documents = 0;
  for (const [entry, place] of workspaceEntries(realRoot)) {
    if (findings.length - documents >= MAX_SEARCH_RESULTS || files >= MAX_SEARCH_FILES) break;
    const { name, path } = place;
    if (name.toLowerCase().includes(query)) {
      findings.push({ name, path, type: entry.isDirectory() ? 'directory' : 'file', matchKind: 'name' });
    }
    if (!entry.isFile()) continue;
    files++;
    const extension = fileExtension(name);
    if (!extension || textExtensions.has(extension)) {
      const hit = unlessUnreadable(() => textFileHit(place));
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
