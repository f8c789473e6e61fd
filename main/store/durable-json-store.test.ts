/*
 * Runs the durable JSON store on real files in temporary folders and judges it by the status it
 * returns and by what the folder holds afterwards. Damaged primaries are crossed with sets of side
 * files, and each pair is loaded once with quarantine possible and once with it blocked. The write
 * tests pass one memory object through successive calls, so later writes rely on what earlier ones
 * remembered.
 */
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { isRecord } from '../../contracts/values.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { type DurableMemory, durableJsonSidecars, loadDurableJson, persistDurableJson } from './durable-json-store.ts';

const isDocument = (value: unknown): value is { n: number } => isRecord(value) && typeof value.n === 'number';
/**
 * Indented like the store's own output, so that whole files can be compared as text.
 */
const text = (n: number) => JSON.stringify({ n }, null, 2);
const primaryIn = (files: Record<string, string>) => join(temporaryFolder(files), 'doc.json');
/**
 * The name a quarantined `doc.json` gets at the time set in `blockQuarantine`, with the colons and
 * the dot of the ISO time turned into hyphens.
 */
const QUARANTINED = 'doc.corrupt-2026-12-21T19-16-34-123Z.json';

function contents(primary: string): Record<string, string> {
  const folder = dirname(primary);
  return Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'utf8')]));
}

/** Takes the quarantine's name with a folder, onto which no file can be renamed. */
function blockQuarantine(primary: string): void {
  // The quarantine's name contains the current time, so the clock must stand still for the name to
  // be known beforehand.
  vi.setSystemTime('2026-12-21T19:16:34.123Z');
  onTestFinished(() => void vi.useRealTimers());
  // The inner folder keeps the target from being empty: POSIX lets a folder replace an empty
  // folder, and in the unreadable case `doc.json` is itself a folder.
  mkdirSync(join(dirname(primary), QUARANTINED, 'taken'), { recursive: true });
}

describe.each<[string, Record<string, string>]>([
  ['truncated', { 'doc.json': '{"n": 1' }],
  ['empty', { 'doc.json': '' }],
  ['wrong-shape', { 'doc.json': '{"m": 1}' }],
  ['unreadable', { 'doc.json/inside': '' }],
])('a %s primary', (_, damaged) => {
  test.each<[string, Record<string, string>, string | undefined]>([
    ['the last-good copy', { 'doc.last-good.json': text(7), 'doc.backup-1.json': text(6) }, 'doc.last-good.json'],
    [
      'the newest whole backup',
      { 'doc.last-good.json': '{', 'doc.backup-2.json': text(7), 'doc.backup-3.json': text(5) },
      'doc.backup-2.json',
    ],
    ['nothing when the side files are damaged too', { 'doc.last-good.json': '', 'doc.backup-1.json': '[]' }, undefined],
    ['nothing when it is alone', {}, undefined],
  ])('gives way to %s', async (_, sideFiles, source) => {
    for (const isMovable of [true, false]) {
      const primary = primaryIn({ ...damaged, ...sideFiles });
      if (!isMovable) blockQuarantine(primary);
      const { value, status } = await loadDurableJson(primary, isDocument);

      // A copy that is found while the primary can't be moved still gives its value, but the load
      // stays read-only.
      const isRecovered = isMovable && source !== undefined;
      expect(value).toEqual(source && { n: 7 });
      expect(status).toMatchObject({ mode: isRecovered ? 'recovered' : 'read-only', readOnly: !isRecovered });
      expect(status.recoveredFrom && basename(status.recoveredFrom)).toBe(source);
      expect(Boolean(status.quarantinedPath)).toBe(isMovable);
      expect(status.error?.includes('；隔离失败：')).toBe(!isMovable);
      // Loading never puts a new primary in place, so after a successful quarantine the name is
      // vacant even when a value was recovered.
      expect(readdirSync(dirname(primary)).includes('doc.json')).toBe(!isMovable);
      const [withCopy, withoutCopy] = isMovable ? ['有效备份恢复', '没有可用备份'] : ['只读载入', '无法隔离或恢复'];
      expect(status.message).toContain(source ? withCopy : withoutCopy);
    }
  });
});

// Only the quarantined file tells the first two cases apart. In the third, a recovery was begun
// but has no whole copy left to take, which counts as a fresh start.
test.each<[Record<string, string>, string]>([
  [{ 'doc.last-good.json': text(1) }, 'fresh'],
  [{ 'doc.last-good.json': text(1), [QUARANTINED]: '{' }, 'recovered'],
  [{ 'doc.last-good.json': '{', [QUARANTINED]: '{' }, 'fresh'],
])('a missing primary beside %j is %s', async (files, mode) => {
  const { value, status } = await loadDurableJson(primaryIn(files), isDocument);
  expect([status.mode, value]).toEqual([mode, mode === 'fresh' ? undefined : { n: 1 }]);
});

test('writes rotate three backups and clear away what killed writes left', async () => {
  const primary = primaryIn({ 'doc.json.1-2.tmp': '', 'doc.last-good.json.1-2.tmp': '', 'other.json.1-2.tmp': '' });
  const memory: DurableMemory = {};
  // The first write finds no primary to back up. The other four each push one down, giving 4, 3, 2
  // and 1, and the 1 falls off the end of three places.
  for (let n = 1; n <= 5; n++) await persistDurableJson(primary, { n }, isDocument, { memory });

  expect(contents(primary)).toEqual({
    'doc.json': text(5),
    'doc.last-good.json': text(5),
    'doc.backup-1.json': text(4),
    'doc.backup-2.json': text(3),
    'doc.backup-3.json': text(2),
    'other.json.1-2.tmp': '',
  });
  // Rotation links the old primary to the first backup, but the rename then puts a new file at the
  // primary's path, so nothing shares its data.
  expect(statSync(primary).nlink).toBe(1);
  if (process.platform !== 'win32') expect(statSync(primary).mode & 0o777).toBe(0o600);
});

test('a bad value, and a primary that was damaged since the last write, are refused untouched', async () => {
  const primary = primaryIn({});
  const memory: DurableMemory = {};
  await persistDurableJson(primary, { n: 1 }, isDocument, { memory });
  // NaN passes `isDocument` as a number but becomes null in JSON, so this refusal shows that the
  // text to be stored is what gets checked.
  await expect(persistDurableJson(primary, { n: NaN }, isDocument, { memory })).rejects.toThrow('未通过结构校验');
  // The new size no longer fits the remembered identity, which makes the next write read the
  // primary again instead of skipping the check.
  writeFileSync(primary, '{}');
  await expect(persistDurableJson(primary, { n: 2 }, isDocument, { memory })).rejects.toThrow(
    '拒绝覆盖无法验证的主数据文件：数据结构或版本不受支持。',
  );
  expect(contents(primary)).toEqual({ 'doc.json': '{}', 'doc.last-good.json': text(1) });
});

test('side files of a path without extension end in .json', () => {
  expect(durableJsonSidecars('doc').lastKnownGood).toBe('doc.last-good.json');
});
