// Git knows nothing of an untracked file's content, so it is read from disk. A link is never followed.

import { createReadStream, type Stats } from 'node:fs';
import { lstat, readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitDiffResult } from '../../../contracts/git.ts';
import type { LineCounts } from '../git/listings.ts';

const MAX_UNTRACKED_DIFF_BYTES = 2_097_152;
const MAX_KNOWN_COUNTS = 10_000;
const LINE_FEED = 0x0a;
const BINARY: LineCounts = { binary: true };

type DiffText = Pick<GitDiffResult, 'diff' | 'truncated' | 'binary'>;

/**
 * A link counts as one added line, its target text, in keeping with the diff below. What is
 * neither link nor regular file counts as binary, without being opened.
 */
async function countLines(file: string, entry: Stats): Promise<LineCounts> {
  if (entry.isSymbolicLink()) return { additions: 1, deletions: 0 };
  if (!entry.isFile()) return BINARY;
  let additions = 0;
  const chunks: AsyncIterable<Buffer> = createReadStream(file);
  for await (const chunk of chunks) {
    // Leaving the loop early also closes the stream, so a big binary file is read only up to its
    // first zero byte.
    if (chunk.includes(0)) return BINARY;
    for (let at = chunk.indexOf(LINE_FEED); at >= 0; at = chunk.indexOf(LINE_FEED, at + 1)) additions++;
  }
  return { additions, deletions: 0 };
}

/** Counts a file once until it changes: after every staging, a table of gigabytes would otherwise be read in full. */
export class UntrackedLineCounter {
  private readonly counted = new Map<string, { size: number; mtimeMs: number; counts: LineCounts }>();

  /** An unreadable file counts as binary. */
  async count(root: string, path: string): Promise<LineCounts> {
    const file = join(root, path);
    try {
      const entry = await lstat(file);
      const { size, mtimeMs } = entry;
      const known = this.counted.get(file);
      if (known?.size === size && known.mtimeMs === mtimeMs) return known.counts;
      const counts = await countLines(file, entry);
      // The size and time were taken before the read. If the file changes meanwhile, the next call
      // sees other values and counts again.
      this.remember(file, { size, mtimeMs, counts });
      return counts;
    } catch {
      // The failure isn't remembered, so the next call tries the file anew.
      return BINARY;
    }
  }

  private remember(file: string, known: { size: number; mtimeMs: number; counts: LineCounts }): void {
    // A map keeps a key's old place when it is set again. Deleting first moves the file to the
    // end, so the first key is the one counted longest ago, and the 10,001st file pushes that one
    // out.
    this.counted.delete(file);
    this.counted.set(file, known);
    const [oldest] = this.counted.keys();
    if (oldest !== undefined && this.counted.size > MAX_KNOWN_COUNTS) this.counted.delete(oldest);
  }
}

function newFileDiff(path: string, mode: string, text: string): DiffText {
  const lines = text.split(/\r?\n/);
  const header = [`diff --git a/${path} b/${path}`, `new file mode ${mode}`, '--- /dev/null', `+++ b/${path}`];
  // For the text "a\nb" the hunk header is `@@ -0,0 +1,2 @@`, followed by `+a` and `+b`.
  const diff = [...header, `@@ -0,0 +1,${lines.length} @@`, `+${lines.join('\n+')}`].join('\n');
  return { diff, truncated: false, binary: false };
}

export async function untrackedDiff(root: string, path: string): Promise<DiffText> {
  const file = join(root, path);
  const entry = await lstat(file);
  if (entry.isSymbolicLink()) return newFileDiff(path, '120000', await readlink(file));
  // Checked before the read, so a file over the limit is never loaded into memory. The caller gets
  // a message in place of a diff.
  if (entry.size > MAX_UNTRACKED_DIFF_BYTES) {
    return { diff: '未跟踪文件超过 2 MB；请直接打开文件核查。', truncated: true, binary: true };
  }
  const bytes = await readFile(file);
  if (bytes.includes(0)) return { diff: 'Binary file (untracked)', truncated: false, binary: true };
  return newFileDiff(path, '100644', bytes.toString());
}
