/*
 * Lets a model and somebody else write to the same file, and checks when the model's write is
 * refused. Knowledge comes from reads, from the model's own writes or from hashes of an earlier
 * turn. A refusal must leave the file as it is, and reading the file from its start lifts it.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { contentSha256 } from './change-drafts.ts';
import { KnownVersions } from './known-versions.ts';
import { toolWorkspace } from './testing.ts';

const text = (content: string) => ({ content });
const report = (content: string) => ({ title: '报告', sections: [{ content }] });
const workbook = (name: string) => ({ sheets: [{ name, rows: [['东一', 6200]] }] });

const refusalOf = (path: string) => ({
  message: `无法更新“${path}”：SHA-256 已变化，请重新读取文件，Quillfen 未覆盖当前内容。`,
  nothingDone: true,
});

test.each([
  ['a.csv', 'read_workspace_file', 'write_workspace_file', text],
  ['a.csv', 'read_workspace_file_chunk', 'write_workspace_file', text],
  ['a.docx', 'read_professional_document', 'create_professional_document', report],
  ['a.xlsx', 'read_workspace_file', 'create_data_workbook', workbook],
])('an edit of %s after %s is not written over until it has been read too', async (path, reader, writer, argsOf) => {
  const { root, run } = toolWorkspace();
  // Without knownVersions this write leaves no trace in what the model knows, so it counts as
  // somebody else's edit, in a valid .docx or .xlsx too.
  const writeOutside = (words: string) => run(writer, { path, ...argsOf(words) }, { knownVersions: undefined });
  const write = () => run(writer, { path, ...argsOf('模型的版本') });
  await writeOutside('原来');
  await run(reader, { path });

  // The second round shows that a lifted refusal comes back with the next outside edit.
  for (const words of ['用户改过', '用户又改过']) {
    await writeOutside(words);
    const edited = readFileSync(join(root, path));
    await expect(write()).rejects.toMatchObject(refusalOf(path));
    expect(readFileSync(join(root, path))).toEqual(edited);
    await run(reader, { path });
    // The model's own version is nobody else's edit.
    for (const _ of [1, 2]) await expect(write()).resolves.toBeDefined();
  }
});

test('a later part of a file says nothing about an edit before it', async () => {
  const { root, run } = toolWorkspace({ 'a.csv': '地块\n东一\n' });
  const read = (offset: number) => run('read_workspace_file_chunk', { path: 'a.csv', offset });
  const write = () => run('write_workspace_file', { path: 'a.csv', content: '地块' });
  await read(0);
  writeFileSync(join(root, 'a.csv'), '样地\n东一\n');
  // The edited line takes 3 + 3 + 1 = 7 bytes in UTF-8, so a part from offset 7 doesn't show it,
  // and the older hash stays in place.
  await read(7);
  await expect(write()).rejects.toMatchObject(refusalOf('a.csv'));
  await read(0);
  await expect(write()).resolves.toBeDefined();
});

test('what an earlier turn wrote is known, and whoever names the present hash has seen the present file', async () => {
  const { root, run } = toolWorkspace({ 'a.csv': '用户改过' });
  // The earlier turn left '原来' but the disk holds '用户改过', so the hashes differ without any read in
  // this turn.
  const knownVersions = new KnownVersions([{ path: 'a.csv', afterSha256: contentSha256('原来') }]);
  await expect(
    run('write_workspace_file', { path: 'a.csv', content: '地块' }, { knownVersions }),
  ).rejects.toMatchObject(refusalOf('a.csv'));
  const edits = [{ oldText: '用户', newText: '他' }];
  // The same outdated knownVersions doesn't stop this patch, because its expectedSha256 is that of
  // the present file.
  const update = { type: 'update', path: 'a.csv', expectedSha256: contentSha256('用户改过'), edits };
  await run('apply_workspace_patch', { operations: [update] }, { knownVersions });
  expect(readFileSync(join(root, 'a.csv'), 'utf8')).toBe('他改过');
});
