// What git lists under `-z`: fields that each end with a zero byte.

import type { GitFileStatus, GitReviewFile } from '../../../contracts/git.ts';

const SUBMODULE_MODE = '160000';

const STATUS_OF_LETTER: Record<string, GitFileStatus> = {
  A: 'added',
  D: 'deleted',
  R: 'renamed',
  C: 'copied',
  T: 'type-changed',
  '?': 'untracked',
};

export type LineCounts = Pick<GitReviewFile, 'additions' | 'deletions' | 'binary'>;

/** As bytes: a name need not be text. */
export function* listedNames(listing: Buffer): Generator<Buffer> {
  // The subarrays share memory with the listing. Bytes after the last zero byte are not yielded,
  // and an empty listing yields nothing.
  for (let start = 0, end = listing.indexOf(0); end >= 0; start = end + 1, end = listing.indexOf(0, start)) {
    yield listing.subarray(start, end);
  }
}

function fieldsOf(output: string) {
  // An iterator, not an array: a parser's loop and its own `next()` calls draw from one sequence,
  // so a record can span several fields. The filter drops the empty string after the last zero
  // byte.
  return output.split('\0').filter(Boolean).values();
}

function statusFromCode(code: string): GitFileStatus {
  // Conflicts go first, or "AA" would read as added and "DD" as deleted. Otherwise the first
  // letter decides: "R100" gives renamed, while " M" has no entry and gives modified.
  if (code.includes('U') || code === 'AA' || code === 'DD') return 'conflicted';
  return STATUS_OF_LETTER[code.replace(/[ .]/g, '').charAt(0)] ?? 'modified';
}

export function parsePorcelain(output: string): GitReviewFile[] {
  const fields = fieldsOf(output);
  const files: GitReviewFile[] = [];
  for (const field of fields) {
    const code = field.slice(0, 2);
    const untracked = code === '??';
    // The new name comes first here: "R  b" followed by "a" gives path "b" and oldPath "a".
    files.push({
      path: field.slice(3),
      oldPath: /[RC]/.test(code) ? fields.next().value : undefined,
      status: statusFromCode(code),
      staged: !untracked && code[0] !== ' ',
      unstaged: code[1] !== ' ',
      untracked,
    });
  }
  return files;
}

export function parseNameStatus(output: string): GitReviewFile[] {
  const fields = fieldsOf(output);
  const files: GitReviewFile[] = [];
  for (const code of fields) {
    // The other way round than in the porcelain listing: "R100", "a", "b" means that "a" became
    // "b".
    const oldPath = /^[RC]/.test(code) ? fields.next().value : undefined;
    const path = fields.next().value;
    if (!path) continue;
    files.push({ path, oldPath, status: statusFromCode(code), staged: false, unstaged: false, untracked: false });
  }
  return files;
}

export function parseNumstat(output: string): Map<string, LineCounts> {
  const fields = fieldsOf(output);
  const counts = new Map<string, LineCounts>();
  for (const header of fields) {
    const [added, deleted, ...name] = header.split('\t');
    // Without quoting, a name may hold tabs itself, so the rest is joined again. A rename's
    // header, "3\t1\t", leaves this empty.
    let path = name.join('\t');
    if (!path) {
      // A rename: the old path follows, and then the new one.
      fields.next();
      path = fields.next().value ?? '';
    }
    const isBinary = added === '-' || deleted === '-';
    counts.set(path, isBinary ? { binary: true } : { additions: Number(added) || 0, deletions: Number(deleted) || 0 });
  }
  return counts;
}

/** The changed submodules in a raw listing without renames. */
export function parseSubmodules(output: string): string[] {
  const fields = fieldsOf(output);
  const paths: string[] = [];
  for (const header of fields) {
    const path = fields.next().value;
    // The second word is the mode after the change, so a submodule that was removed, with 000000
    // there, is not listed.
    if (path && header.split(' ')[1] === SUBMODULE_MODE) paths.push(path);
  }
  return paths;
}
