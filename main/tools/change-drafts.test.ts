/*
 * Tests the change drafts by their exact diffs and by applying them. `changeOf` builds a draft
 * from two texts, and `patched` replays its diff on the old text, which must give the new one.
 * Further tests cover the size limits of a diff and, in a temporary folder, what existingFile
 * reports or refuses.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { deletedChange, existingFile, textChange } from './change-drafts.ts';

const changeOf = (content: string | undefined, after: string) =>
  textChange('a.txt', { exists: content !== undefined, content }, after);

/** What the diff makes of the old text; nothing if it takes out a line that isn't there. */
function patched(before: string, diff: string): string | undefined {
  const rest = before.split('\n');
  const lines: string[] = [];
  // Counts the old lines already copied or removed; `rest` itself is never shortened.
  let passed = 0;
  for (const row of diff.split('\n').slice(2)) {
    // NaN for a row that isn't a hunk header, and so falsy. Hunk lines count from 1, so the old
    // lines before `firstLine - 1` are unchanged and copied over.
    const firstLine = Number(/^@@ -(\d+)/.exec(row)?.[1]);
    if (firstLine) lines.push(...rest.slice(passed, firstLine - 1));
    if (firstLine) passed = firstLine - 1;
    else if (row.startsWith('+')) lines.push(row.slice(1));
    else if (rest[passed++] !== row.slice(1)) return undefined;
  }
  return [...lines, ...rest.slice(passed)].join('\n');
}

test('the diff leads from the old to the new text, for every pair of short texts', () => {
  const textsUpTo = (length: number): string[] =>
    length ? ['', ...textsUpTo(length - 1).flatMap((text) => [`${text}a`, `${text}b`, `${text}\n`])] : [''];
  // Three possible characters and up to four places make 1 + 3 + 9 + 27 + 81 = 121 texts, and so
  // 14,641 pairs.
  const texts = textsUpTo(4);
  const wrong = texts.flatMap((before) =>
    texts.filter((after) => patched(before, changeOf(before, after).diff ?? '') !== after),
  );
  expect(wrong).toEqual([]);
});

test('two changed cells are two lines each, not all that lie between them', () => {
  const table = Array.from({ length: 40 }, (_, index) => `${index},${index * 2}`);
  const { summary, diff } = changeOf(table.join('\n'), table.with(30, '30,6').with(39, '39,7').join('\n'));
  expect(summary).toBe('修改文本：+2 / -2');
  expect(diff).toBe('--- a/a.txt\n+++ b/a.txt\n@@ -31,1 +31,1 @@\n-30,60\n+30,6\n@@ -40,1 +40,1 @@\n-39,78\n+39,7');
});

test('a change deep inside a long text is one row, whatever its line ends', () => {
  const lines = Array.from({ length: 50_000 }, (_, index) => `row ${index}`);
  // The old text ends its lines with CRLF and the new one with LF; if that counted as a change,
  // all the rows would differ.
  const { diff } = changeOf(lines.join('\r\n'), lines.with(30_000, 'row 3').join('\n'));
  expect(diff).toBe('--- a/a.txt\n+++ b/a.txt\n@@ -30001,1 +30001,1 @@\n-row 30000\n+row 3');
});

test('a new and a deleted file count their empty last line', () => {
  // Splitting `a\nb\n` at the line ends gives `a`, `b` and an empty text, hence three added rows.
  expect(changeOf(undefined, 'a\nb\n')).toMatchObject({
    operation: 'added',
    summary: '新增文本：3 行',
    diff: '--- a/a.txt\n+++ b/a.txt\n@@ -1,0 +1,3 @@\n+a\n+b\n+',
  });
  expect(deletedChange('a.txt', { exists: true, content: 'a\n' })).toMatchObject({
    summary: '删除文本：-2',
    diff: '--- a/a.txt\n+++ /dev/null\n@@ -1,2 +0,0 @@\n-a\n-',
  });
});

// Two file rows and one hunk row come on top: 497 + 3 = 500 still fits, while 600 lines give 500
// rows and the cut mark. The long row has 1,999 characters because its `+` counts towards the
// 2,000.
test.each([
  ['497 lines', 'x\n'.repeat(496), 500, false],
  ['600 lines', 'x\n'.repeat(599), 501, true],
  ['a row of 2,000 characters', 'x'.repeat(1_999), 4, false],
  ['a 2 MB line', 'x'.repeat(2_000_000), 5, true],
])('a diff of %s stays bounded', (_name, after, rowCount, isCut) => {
  const rows = changeOf(undefined, after).diff?.split('\n') ?? [];
  expect(rows).toHaveLength(rowCount);
  expect(rows.at(-1) === '[diff 已截断]').toBe(isCut);
  expect(rows.every((row) => row.length <= 2_000)).toBe(true);
});

test('the prior state has content only for a whole text, and links are refused', async () => {
  const root = temporaryFolder({ 'small.txt': 'old', 'large.txt': 'x'.repeat(3_000_000), 'folder/a': '' });
  symlinkSync(join(root, 'small.txt'), join(root, 'link.txt'));
  expect(await existingFile(root, 'small.txt')).toEqual({ exists: true, content: 'old' });
  expect(await existingFile(root, 'small.txt', 'binary')).toEqual({ exists: true });
  expect(await existingFile(root, 'large.txt')).toEqual({ exists: true });
  expect(await existingFile(root, 'new/none.txt')).toEqual({ exists: false });
  // With `binary` the content would not be read, yet the link is still refused, as the check on
  // the file comes first.
  await expect(existingFile(root, 'link.txt', 'binary')).rejects.toThrow('目标文件是符号链接');
  await expect(existingFile(root, 'folder')).rejects.toThrow('目标不是普通文件。');
});
