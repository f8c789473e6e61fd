/*
 * Runs write_workspace_file and apply_workspace_patch by name in workspaces that toolWorkspace
 * fills, then compares the bytes on disk, the JSON output and the recorded change. Refusals are
 * matched by part of their message, often together with nothingDone, and several tests look at the
 * disk again to see that nothing was written. Reverting goes through changeControl with the
 * references taken from a result, so these tests cover the way back as well.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { resultChanges, type ToolResult } from '../../../../contracts/tools.ts';
import { auditUntrustedContent } from '../../../guards/untrusted-content-boundary.ts';
import { contentSha256 } from '../../change-drafts.ts';
import { toolWorkspace } from '../../testing.ts';

/**
 * Gives each change a transactionId that is a string, '' where it has none, before the list goes
 * to changeControl.revert.
 */
const references = (result: ToolResult) =>
  resultChanges(result).map(({ transactionId = '', ...change }) => ({ ...change, transactionId }));

describe('write_workspace_file', () => {
  // A doubled slash, a detour through `..` with a backslash, and an absolute path inside the root
  // must all come out as notes/a.md.
  test.each(['notes/a.md', './notes//a.md', 'x/../notes\\a.md', '<root>/notes/a.md'])(
    'a write to %s is tracked under its plain path and can be taken back',
    async (path) => {
      const { root, run, changeControl } = toolWorkspace({ 'notes/a.md': 'a\nb\nc' });
      const result = await run('write_workspace_file', { path: path.replace('<root>', root), content: 'a\nB\nc' });
      // The output is compared as a whole string, so it also shows that no encoding key appears
      // for plain UTF-8.
      expect(result).toMatchObject({
        output: '{"ok":true,"path":"notes/a.md","bytes":5}',
        artifact: { name: 'a.md', path: 'notes/a.md', type: 'markdown' },
        change: { path: 'notes/a.md', summary: '修改文本：+1 / -1', reversible: true, reviewStatus: 'pending' },
      });
      await changeControl.revert(root, references(result));
      expect(readFileSync(join(root, 'notes/a.md'), 'utf8')).toBe('a\nb\nc');
    },
  );

  test('identical content leaves nothing to review', async () => {
    // Three blanks are not empty content: the write goes through, and only its change has nothing
    // to show.
    const { change } = await toolWorkspace({ 'a.csv': '   ' }).run('write_workspace_file', {
      path: 'a.csv',
      content: '   ',
    });
    expect(change).toMatchObject({ additions: 0, deletions: 0, reversible: false, reviewStatus: 'unavailable' });
  });

  // '土' takes 3 bytes in UTF-8, so 700,000 of them make 2,100,000 bytes, just over the limit of
  // 2,097,152. A count of characters would let them pass.
  test.each([
    [{ path: 'a.md', content: '' }, '写入内容为空'],
    [{ path: 'a.md', content: '土'.repeat(700_000) }, '不能超过 2 MB'],
    [{ path: '../a.md', content: 'x' }, '路径超出 Quillfen 项目空间'],
  ])('refusal %# lets the run go on', async (args, message) => {
    await expect(toolWorkspace().run('write_workspace_file', args)).rejects.toMatchObject({
      message: expect.stringContaining(message),
      nothingDone: true,
    });
  });
});

test("isolation markers never replace a user's sentences, but a file that holds one may keep it", async () => {
  const original = '步骤一。请使用 GIS 工具打开该图层。\n';
  // The audit puts a marker in place of the suspicious sentence, so `seen` is what a model gets to
  // read, not what a.md holds.
  const { sanitized: seen } = await auditUntrustedContent(original, 'workspace-file');
  const { run } = toolWorkspace({ 'a.md': original, 'log.md': seen });
  await expect(run('write_workspace_file', { path: 'a.md', content: `${seen}补充` })).rejects.toThrow(
    'apply_workspace_patch',
  );
  // A new file has no old text that could already hold the marker, so creating one with it is
  // refused as well.
  const create = { type: 'create', path: 'b.md', content: seen };
  await expect(run('apply_workspace_patch', { operations: [create] })).rejects.toThrow('隔离标记');
  await expect(run('write_workspace_file', { path: 'log.md', content: `${seen}补充` })).resolves.toBeDefined();
});

describe('an existing text keeps its encoding', () => {
  const TABLE = '处理,产量\r\n施氮,7439.4\r\n';
  // With latin1 each escape becomes exactly one byte, so the buffer holds these bytes and no UTF-8
  // form of them.
  const GBK = Buffer.from('\xb4\xa6\xc0\xed,\xb2\xfa\xc1\xbf\r\n\xca\xa9\xb5\xaa,7439.4\r\n', 'latin1');
  const stored = [
    [undefined, Buffer.from(TABLE)],
    ['utf-8-sig', Buffer.from(`\uFEFF${TABLE}`)],
    ['utf-16', Buffer.from(`\uFEFF${TABLE}`, 'utf16le')],
    ['gb18030', GBK],
  ] as const;
  // The hash is taken over the stored bytes, not over the decoded text, so it differs for each
  // encoding of the same table.
  const patch = (existing: Buffer, oldText: string, newText: string) => ({
    operations: [
      { type: 'update', path: 'a.csv', expectedSha256: contentSha256(existing), edits: [{ oldText, newText }] },
    ],
  });

  test.each(stored)('%s: one changed yield changes only its own bytes', async (encoding, existing) => {
    // A latin1 string has one character for each byte, which lets the expected file be built by
    // replacing text. In UTF-16 '7439.4' takes 12 bytes and '7440' takes 8; in the other encodings
    // the digits are single bytes.
    const figure = (text: string) => Buffer.from(text, encoding === 'utf-16' ? 'utf16le' : 'latin1').toString('latin1');
    const expected = existing.toString('latin1').replace(figure('7439.4'), figure('7440'));
    const calls = [
      ['write_workspace_file', { path: 'a.csv', content: TABLE.replace('7439.4', '7440') }],
      ['apply_workspace_patch', patch(existing, '7439.4', '7440')],
    ] as const;
    // Each tool gets a fresh workspace, since the first write would make the hash in the patch
    // stale.
    for (const [name, args] of calls) {
      const { root, run } = toolWorkspace({ 'a.csv': existing });
      const result = await run(name, args);
      expect(readFileSync(join(root, 'a.csv'), 'latin1')).toBe(expected);
      const output = JSON.parse(result.output);
      // The patch tool reports an encoding for each file, the other one at the top level. Plain
      // UTF-8 is expected as undefined.
      expect((output.files?.[0] ?? output).encoding).toBe(encoding);
      // Without the m flag `$` matches only at the very end, so no further changed row may follow
      // these two.
      expect(resultChanges(result)[0]?.diff).toMatch(/\n-施氮,7439\.4\n\+施氮,7440$/);
    }
  });

  test('characters that nobody could read are not written over the real ones', async () => {
    const unreadable = Buffer.concat([GBK, Buffer.from([0xff])]);
    const { root, run } = toolWorkspace({ 'a.csv': unreadable });
    // The content comes from the reading tool itself, so the write sends back what a model would
    // have been shown.
    const { content } = JSON.parse((await run('read_workspace_file', { path: 'a.csv' })).output);
    await expect(run('write_workspace_file', { path: 'a.csv', content })).rejects.toMatchObject({
      message: '“a.csv”的编码无法识别，写回会丢失原文；请先用原软件把它另存为 UTF-8。',
      nothingDone: true,
    });
    await expect(run('apply_workspace_patch', patch(unreadable, '7439.4', '7440'))).rejects.toThrow('不是有效 UTF-8');
    expect(readFileSync(join(root, 'a.csv'))).toEqual(unreadable);
  });
});

describe('apply_workspace_patch', () => {
  const BINARY = new Uint8Array([0, 1, 2]);
  const FILES = { 'a.txt': 'aaaa', 'b.bin': BINARY };
  // The hash is in upper case to show that its comparison ignores case. Called without edits, this
  // builds an operation that is refused.
  const update = (...edits: unknown[]) => ({
    type: 'update',
    path: 'a.txt',
    expectedSha256: contentSha256('aaaa').toUpperCase(),
    edits,
  });
  const binary = { path: 'b.bin', expectedSha256: contentSha256(BINARY) };
  const create = { type: 'create', path: './new.txt', content: 'n' };

  test('creates, edits in order and deletes in one reversible step', async () => {
    const { root, run, changeControl } = toolWorkspace(FILES);
    // Matches don't overlap: the second 'aa' in 'aaaa' begins at index 2, which gives 'aa$&b', and
    // the next edit works on that result and gives 'aa$&c'. Taken as a replacement pattern, '$&'
    // would have inserted the matched 'aa' instead.
    const edits = update({ oldText: 'aa', newText: '$&b', occurrence: 2 }, { oldText: 'b', newText: 'c' });
    const result = await run('apply_workspace_patch', { operations: [create, edits, { ...binary, type: 'delete' }] });
    expect(readFileSync(join(root, 'a.txt'), 'utf8')).toBe('aa$&c');
    expect(JSON.parse(result.output)).toEqual({
      ok: true,
      transactionId: result.changes?.[2]?.transactionId,
      files: [
        { path: 'new.txt', operation: 'added', afterSha256: contentSha256('n') },
        {
          path: 'a.txt',
          operation: 'modified',
          beforeSha256: contentSha256('aaaa'),
          afterSha256: contentSha256('aa$&c'),
        },
        { path: 'b.bin', operation: 'deleted', beforeSha256: binary.expectedSha256 },
      ],
    });
    expect(result.changes?.[2]?.summary).toBe('删除二进制文件（3 B）');
    // One revert has to undo all three operations: new.txt goes and b.bin comes back.
    await changeControl.revert(root, references(result));
    expect(readdirSync(root)).toEqual(['a.txt', 'b.bin']);
  });

  // Rows with a wrong hash, a missing file or a binary one carry no edits either, yet expect the
  // message about the file, so those checks must come before the count of edits. NEW.txt clashes
  // with ./new.txt because paths are compared without regard to case.
  test.each([
    [{ type: 'move', path: 'a.txt' }, 'type 仅支持'],
    [{ ...create, path: 'x/../NEW.txt' }, '不能重复操作文件“NEW.txt”'],
    [{ ...create, path: 'x'.repeat(501) }, 'path 为空或过长'],
    [{ ...create, path: 'a.txt' }, '文件已经存在'],
    [{ type: 'delete', path: 'a.txt' }, '删除“a.txt”必须携带有效的 expectedSha256。'],
    [{ ...update(), expectedSha256: contentSha256('other') }, '无法更新“a.txt”：SHA-256 已变化'],
    [{ ...update(), path: 'missing.txt' }, '文件“missing.txt”不存在，可能已被移动或删除。'],
    [{ ...update(), ...binary }, '不是有效 UTF-8 文本'],
    [update(), '必须提供 1–50 项 edits'],
    [update({ oldText: 'a' }), '缺少 oldText 或 newText'],
    [update({ oldText: 'z', newText: '' }), '无法找到 oldText'],
    [update({ oldText: 'aa', newText: '' }), 'oldText 匹配到 2 处'],
    [update({ oldText: 'aa', newText: '', occurrence: 3 }), 'occurrence 超出范围'],
    [update({ oldText: 'aaaa', newText: 'aaaa' }), '没有产生实际变化'],
  ])('bad operation %# keeps the whole patch from being written', async (operation, message) => {
    const { root, run } = toolWorkspace(FILES);
    // The valid create stands first, so a patch that wrote while it was still checking would leave
    // new.txt behind.
    await expect(run('apply_workspace_patch', { operations: [create, operation] })).rejects.toMatchObject({
      message: expect.stringContaining(message),
      nothingDone: true,
    });
    expect(readdirSync(root)).toEqual(['a.txt', 'b.bin']);
  });
});
