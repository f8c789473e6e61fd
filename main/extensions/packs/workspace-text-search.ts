/*
 * Looks for a phrase, ignoring case, line by line in the text files below a folder. textFilesBelow
 * yields paths lazily, so searchText ends the walk by returning once a limit is reached. Files
 * skipped for their size or for lying outside the root don't use up the file limit.
 */
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { decodeText, isWithinRoot, toWorkspacePath } from '../../workspace/workspace.ts';
import { splitLines } from './pack-tool.ts';
import { isTextFile, MAX_TEXT_BYTES } from './workspace-access.ts';

const MAX_FILES = 1_000;
const MAX_MATCHES = 100;
const MAX_DEPTH = 5;
const MAX_PREVIEW_CHARS = 240;
const UNSEARCHED_FOLDERS = ['.git', 'node_modules', 'dist', 'dist-electron', '.build-temp', 'coverage'];

/** Breadth first, without following links. */
async function* textFilesBelow(start: string): AsyncGenerator<string> {
  const queue = [{ folder: start, depth: 0 }];
  // The loop also visits folders pushed while it runs, which makes the array a queue.
  for (const { folder, depth } of queue) {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      // A link is neither a file nor a directory to its Dirent, so both branches pass it over.
      if (entry.isFile() && isTextFile(path)) yield path;
      else if (entry.isDirectory() && depth < MAX_DEPTH && !UNSEARCHED_FOLDERS.includes(entry.name)) {
        queue.push({ folder: path, depth: depth + 1 });
      }
    }
  }
}

export async function searchText(root: string, start: string, query: string) {
  const needle = query.toLowerCase();
  const matches: { path: string; line: number; preview: string }[] = [];
  let filesScanned = 0;
  for await (const file of textFilesBelow(start)) {
    if (!isWithinRoot(root, await realpath(file)) || (await stat(file)).size > MAX_TEXT_BYTES) continue;
    filesScanned++;
    const { text } = decodeText(await readFile(file));
    // A file with a NUL has no lines to search but still counts as scanned.
    for (const [index, line] of (text.includes('\0') ? [] : splitLines(text)).entries()) {
      if (!line.toLowerCase().includes(needle)) continue;
      matches.push({
        path: toWorkspacePath(root, file),
        line: index + 1,
        preview: line.trim().slice(0, MAX_PREVIEW_CHARS),
      });
      if (matches.length === MAX_MATCHES) break;
    }
    // The break above leaves only the line loop, so the limit is tested again. truncated means
    // that a limit was reached, even if nothing more was left to find.
    if (matches.length === MAX_MATCHES || filesScanned === MAX_FILES) return { matches, filesScanned, truncated: true };
  }
  return { matches, filesScanned, truncated: false };
}
