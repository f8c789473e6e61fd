/*
 * Exercises tracked changes on real temporary folders, from capture through finalising to revert,
 * rollback and pruning. The helper `project` gives a workspace, a separate history folder and
 * functions that write files, run a whole begin-write-finalize round and read the disk back as a
 * plain object. Tests compare that object with an expected state, so a stray or lost file shows up
 * as well as wrong content.
 */
import * as fs from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { ChangeControl } from './change-control.ts';
import { restoreFiles } from './changes/restore.ts';

const MIB = 1024 * 1024;
/** A text is written, a number makes a file of that size, and null deletes. */
type Writes = Record<string, string | number | null>;

/**
 * History lives in a second temporary folder, so its files never appear in `disk`. `change` runs a
 * full transaction, while `write` alone plays an edit by the user that no transaction knows of.
 */
async function project(files: Record<string, string> = {}) {
  const root = temporaryFolder(files);
  const control = new ChangeControl(temporaryFolder());
  await control.initialize();
  const write = (writes: Writes) => {
    for (const [name, content] of Object.entries(writes)) {
      const path = join(root, name);
      fs.mkdirSync(dirname(path), { recursive: true });
      // A number or null first makes an empty file: truncation needs one to stretch to the size,
      // and `rmSync` without `force` throws when there is none.
      fs.writeFileSync(path, typeof content === 'string' ? content : '');
      if (typeof content === 'number') fs.truncateSync(path, content);
      if (content === null) fs.rmSync(path);
    }
  };
  const change = async (writes: Writes) => {
    const capture = await control.begin(root, Object.keys(writes));
    write(writes);
    return control.finalize(capture);
  };
  // Maps each regular file to its text, or to its size when it is above 1 MiB. A file of 65 MiB is
  // thus compared as the number 68157440 without being read.
  const disk = (): Writes => {
    const names = fs.readdirSync(root, { recursive: true, encoding: 'utf8' });
    return Object.fromEntries(
      names.flatMap((name) => {
        const status = fs.statSync(join(root, name));
        if (!status.isFile()) return [];
        return [[name, status.size > MIB ? status.size : fs.readFileSync(join(root, name), 'utf8')]];
      }),
    );
  };
  return { root, control, write, change, disk, history: () => fs.readdirSync(control.historyRoot) };
}

test('added, modified and deleted files are tracked and taken back', async () => {
  const before = { 'm.txt': 'old', 'sub/d.txt': 'gone', 'same.txt': 's' };
  const { root, control, change, disk, history } = await project(before);
  const changes = await change({ './a.txt': 'a', 'm.txt': 'newer', 'sub/d.txt': null, 'same.txt': 's' });
  expect(changes).toMatchObject([
    { path: 'a.txt', operation: 'added', beforeBytes: 0, afterBytes: 1, reviewStatus: 'pending' },
    { path: 'm.txt', operation: 'modified', beforeBytes: 3, afterBytes: 5 },
    { path: 'sub/d.txt', operation: 'deleted', afterBytes: 0 },
  ]);
  // A copy is numbered by its place in the capture. `a.txt` came first but did not exist, so 001
  // is missing, while the unchanged `same.txt` still has its copy as 004.
  expect(fs.readdirSync(join(control.historyRoot, ...history()))).toEqual([
    '002.before',
    '003.before',
    '004.before',
    'manifest.json',
  ]);
  // With the empty folder gone too, the revert has to create `sub` again before it can write
  // `d.txt`.
  fs.rmdirSync(join(root, 'sub'));

  const paths = ['a.txt', 'm.txt', 'sub/d.txt'];
  // Each change is given twice, the second time in capitals, and must count once: `paths` lists
  // three files, not six.
  const repeated = changes.map((reference) => ({ ...reference, path: reference.path.toUpperCase() }));
  expect(await control.revert(root, [...changes, ...repeated])).toEqual({ paths, alreadyReverted: [] });
  expect(disk()).toEqual(before);
  expect(await control.revert(root, changes)).toEqual({ paths: [], alreadyReverted: paths });
});

test('a transaction that changes nothing or cannot begin leaves no folder', async () => {
  const { root, control, write, change, history } = await project({ a: 'a' });
  // `huge` breaks the limit for a single file. `b` and `c` sit exactly on it, and together with
  // the one byte of `a` they pass the total of 128 MiB by one byte.
  write({ huge: 65 * MIB, b: 64 * MIB, c: 64 * MIB });
  expect(await change({ a: 'a' })).toEqual([]);
  const refusals: [string[], string][] = [
    [[], '至少需要一个文件路径'],
    [Array.from({ length: 33 }, (_, n) => `${n}`), '最多支持 32 个文件'],
    [['a', 'huge'], '不能超过 64 MB'],
    [['a', 'b', 'c'], '不能超过 128 MB'],
    [['a', '../x'], '路径超出'],
    [['.'], '目标不是普通文件'],
  ];
  for (const [paths, message] of refusals) await expect(control.begin(root, paths)).rejects.toThrow(message);
  // This also covers refusals that come late: for `a`, `b` and `c` the first two copies are
  // already written when `c` exceeds the total.
  expect(history()).toEqual([]);
});

test('a revert that fails a check writes nothing', async () => {
  const { root, control, write, change, disk, history } = await project({ a: '1', b: '1' });
  const changes = await change({ a: '2', b: '2' });
  const altered = (fields: object) =>
    control.revert(
      root,
      changes.map((reference) => ({ ...reference, ...fields })),
    );
  await expect(altered({ transactionId: '../../etc' })).rejects.toThrow('无效的变更事务标识。');
  // This has the form of an identifier but names no folder, so the refusal comes from reading the
  // manifest.
  await expect(altered({ transactionId: '0'.repeat(36) })).rejects.toThrow('恢复快照不存在');
  await expect(altered({ path: 'c' })).rejects.toThrow('找不到“c”的完整恢复记录。');
  await expect(altered({ operation: 'added' })).rejects.toThrow('哈希元数据');
  await expect(control.revert(temporaryFolder(), changes)).rejects.toThrow('属于其他项目空间');
  // Position 002 is the copy of `b`. The copy of `a` stays intact, yet the last check of the disk
  // shows that `a` was not restored on its own.
  fs.writeFileSync(join(control.historyRoot, ...history(), '002.before'), 'rotten');
  await expect(control.revert(root, changes)).rejects.toThrow('变更“b”的恢复快照校验失败。');
  // The copy of `b` is still spoilt, so the different message shows that the current content is
  // checked before the copy.
  write({ b: 'by hand' });
  await expect(control.revert(root, changes)).rejects.toThrow('未覆盖当前内容');
  expect(disk()).toEqual({ a: '2', b: 'by hand' });
});

test('changes of one file revert as a chain, in any order, but never across an edit of the user', async () => {
  const { root, control, write, change, disk } = await project();
  // Awaits in an array run from left to right, so each change starts where the one before ended:
  // nothing to 1, 1 to 2, 2 to 3.
  const [added, modified, last] = [await change({ a: '1' }), await change({ a: '2' }), await change({ a: '3' })];
  // Without the middle change the chain breaks, because the first ends at 1 and the last starts at
  // 2. The next pair does link up, but it ends at 2 while the disk holds 3.
  await expect(control.revert(root, [...added, ...last])).rejects.toThrow('未覆盖当前内容');
  await expect(control.revert(root, [...added, ...modified])).rejects.toThrow('未覆盖当前内容');
  expect(await control.revert(root, [...modified, ...last, ...added])).toEqual({ paths: ['a'], alreadyReverted: [] });
  expect(disk()).toEqual({});

  const first = await change({ b: '1' });
  write({ b: 'by hand' });
  // The first change ends at 1 and the second starts at the user's text, so undoing both would
  // lose that edit.
  await expect(control.revert(root, [...first, ...(await change({ b: '2' }))])).rejects.toThrow('未覆盖当前内容');
});

test.runIf(process.platform === 'linux')('A.txt and a.txt are two files', async () => {
  const { root, control, change, disk } = await project({ 'A.txt': 'A', 'a.txt': 'a' });
  const changes = await change({ 'A.txt': 'B', 'a.txt': 'b' });
  await control.revert(root, changes.slice(1));
  expect(disk()).toEqual({ 'A.txt': 'B', 'a.txt': 'a' });
  // A file that is already restored does not block the others in the same call.
  expect(await control.revert(root, changes)).toEqual({ paths: ['A.txt'], alreadyReverted: ['a.txt'] });
});

test('results above 64 MiB are kept, reverted and rolled back', async () => {
  const { root, control, write, change, disk, history } = await project({ old: 'small' });
  // The 64 MiB limit concerns the content before a change. `old` was small when captured and
  // `new.tif` did not exist, so both may grow beyond it.
  const large = { old: 65 * MIB, 'new.tif': 100 * MIB };
  await control.revert(root, await change(large));
  expect(disk()).toEqual({ old: 'small' });

  const capture = await control.begin(root, ['old', 'new.tif', 'never']);
  write(large);
  // `never` was announced but neither existed before nor was written. Finalising throws, and the
  // capture can still be rolled back.
  await expect(control.finalize(capture)).rejects.toThrow('变更事务没有生成目标文件：never');
  await control.rollback(capture);
  await control.abort(capture);
  // The folder that remains belongs to the first transaction; `abort` removed the second.
  expect([disk(), history().length]).toEqual([{ old: 'small' }, 1]);
});

test('a restoration that fails midway puts back what it displaced', async () => {
  const { root, write, disk } = await project({ small: 'now', copy: 'before' });
  write({ large: 65 * MIB });
  const state = disk();
  // These take the three ways of displacing a file: held in memory, moved aside because of its
  // size, and not there at all. The fourth path leaves the root and throws only after the three
  // are done, so each has to be put back.
  const restorations = ['small', 'large', 'missing'].map((path) => ({ path, backup: join(root, 'copy') }));
  await expect(restoreFiles(root, [...restorations, { path: '../out' }])).rejects.toThrow('路径超出');
  expect(disk()).toEqual(state);
});

test('a failed rollback says where the copies are', async () => {
  const { root, control } = await project({ a: 'precious' });
  const capture = await control.begin(root, ['a']);
  fs.rmSync(join(root, 'a'));
  // A folder now stands where the file was, so the rollback cannot restore it, and the copy has to
  // outlive the failure.
  fs.mkdirSync(join(root, 'a'));
  await expect(control.rollback(capture)).rejects.toThrow(capture.directory);
  expect(fs.readFileSync(join(capture.directory, '001.before'), 'utf8')).toBe('precious');
});

// Each row meets one limit only: 502 folders exceed the count of 500, and of six folders with 100
// MiB each only five fit into 512 MiB.
test.each([
  { count: 502, bytes: 1, kept: 500 },
  { count: 6, bytes: 100 * MIB, kept: 5 },
])('of $count transactions the newest $kept stay', async ({ count, bytes, kept }) => {
  const { control, history } = await project();
  for (let age = 0; age < count; age++) {
    const file = join(control.historyRoot, `${age}`, '001.before');
    fs.mkdirSync(dirname(file));
    fs.writeFileSync(file, '');
    fs.truncateSync(file, bytes);
    // The folder name is the age, with 0 as the newest. Explicit times keep the order independent
    // of how fast the loop runs.
    fs.utimesSync(file, 1000 - age, 1000 - age);
  }
  await control.prune();
  expect([history().length, Math.max(...history().map(Number))]).toEqual([kept, kept - 1]);
});
