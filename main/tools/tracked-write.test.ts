import { existsSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isNothingDone } from '../../contracts/errors.ts';
import { writeWorkspaceText } from '../workspace/workspace.ts';
import { toolWorkspace } from './testing.ts';
import { trackedWrite } from './tracked-write.ts';

test.each([
  ['fails', () => Promise.reject(new Error('磁盘已满')), /^磁盘已满$/],
  ['leaves out a declared file', () => Promise.resolve(), /^成果已回滚，因为无法建立安全恢复点：/],
])('a writer that %s is undone whole', async (_name, finish, message) => {
  const { root, services } = toolWorkspace({ 'a.txt': 'old' });
  const write = trackedWrite(['a.txt', 'b.txt', 'c.txt'], services, async () => {
    await writeWorkspaceText(root, 'a.txt', 'new');
    await writeWorkspaceText(root, 'b.txt', 'new');
    await finish();
  });
  await expect(write).rejects.toMatchObject({ message: expect.stringMatching(message), nothingDone: true });
  expect(readdirSync(root)).toEqual(['a.txt']);
  expect(readFileSync(join(root, 'a.txt'), 'utf8')).toBe('old');
});

test.each(['.git/config', './sub/.GIT/hooks/pre-commit', '.git'])('nothing is written to %s', async (path) => {
  const { root, services } = toolWorkspace({});
  const write = trackedWrite([path], services, () => writeWorkspaceText(root, path, 'x'));
  await expect(write).rejects.toMatchObject({ message: '不能通过文件工具修改 Git 内部目录。', nothingDone: true });
  expect(readdirSync(root)).toEqual([]);
});

test('nothing is written through a link into the Git folder', async () => {
  const { root, services } = toolWorkspace({ '.git/config': 'old' });
  symlinkSync(join(root, '.git'), join(root, 'notes'), 'junction');
  const write = trackedWrite(['notes/config'], services, () => writeWorkspaceText(root, 'notes/config', 'x'));
  await expect(write).rejects.toMatchObject({ message: '不能通过文件工具修改 Git 内部目录。', nothingDone: true });
  expect(readFileSync(join(root, '.git/config'), 'utf8')).toBe('old');
});

test('a failed rollback keeps the copies and claims nothing', async () => {
  const { root, services } = toolWorkspace({ 'a.txt': 'old' });
  let copies = '';
  const rollbackChangeSet: typeof services.rollbackChangeSet = async ({ directory }) => {
    copies = directory;
    throw new Error(`副本在 ${directory}`);
  };
  const error = await trackedWrite(['a.txt', 'b.txt'], { ...services, rollbackChangeSet }, () =>
    writeWorkspaceText(root, 'a.txt', 'new'),
  ).catch((failure: unknown) => failure);
  expect(existsSync(copies)).toBe(true);
  expect(String(error)).toContain(copies);
  expect(String(error)).not.toContain('已回滚');
  expect(isNothingDone(error)).toBe(false);
});

test('without change control a failed write stays ambiguous', async () => {
  const error = await trackedWrite(['a.txt'], {}, () => Promise.reject(new Error('x'))).catch(
    (failure: unknown) => failure,
  );
  expect(isNothingDone(error)).toBe(false);
});
