/*
 * Runs the tools by name in temporary workspaces and checks the JSON for the model as well as the
 * detail line. The drawing test goes on to patch the file it has read, because the update depends
 * on the hash from that read. The attachment test adds a folder outside the workspace and passes
 * the authorised lists with each call as services.
 */
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { Document, Packer, Paragraph } from 'docx';
import { expect, test } from 'vitest';
import type { AttachmentRecord } from '../../../../contracts/task.ts';
import { temporaryFolder } from '../../../testing/temporary-folder.ts';
import { toolWorkspace } from '../../testing.ts';

const attachment = (id: string, path: string): AttachmentRecord => ({
  id,
  name: id,
  path,
  kind: 'document',
  sizeLabel: '1 KB',
});
/**
 * Two paragraphs, so that reading from the second on can be told from reading everything: '土壤'
 * stands only in the first.
 */
const wordFile = () =>
  Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph('土壤'), new Paragraph('作物')] }] }));

test('listing and searching are capped', async () => {
  // 310 files with the same word exceed both limits at once, 300 for listing and 80 for searching.
  const { run } = toolWorkspace(
    Object.fromEntries(Array.from({ length: 310 }, (_, index) => [`${index}.txt`, '土壤'])),
  );
  expect(JSON.parse((await run('list_workspace_files', { path: ' ' })).output)).toMatchObject({
    path: '.',
    count: 300,
  });
  expect((await run('search_workspace', { query: '土壤' })).detail).toBe('关键词“土壤”匹配 80 项。');
  await expect(run('search_workspace', { query: 'x'.repeat(201) })).rejects.toThrow('不能超过 200 个字符');
});

test('a long text is cut and can be read on in chunks; an image gives no data', async () => {
  const { run } = toolWorkspace({ 'a.log': 'x'.repeat(130_000), 'a.png': new Uint8Array([137, 80]) });
  const text = await run('read_workspace_file', { path: 'a.log' });
  expect(JSON.parse(text.output)).toMatchObject({ content: 'x'.repeat(120_000), truncated: true });
  expect(text.detail).toBe('已读取 a.log（130000 B），返回内容已截断。');
  // The size is passed as a string to show that numeric text is accepted. The file is one line
  // without a break, so the chunk ends at the byte limit: 120,000 + 8,192 = 128,192, short of the
  // 130,000 at which the file ends.
  const chunk = await run('read_workspace_file_chunk', { path: 'a.log', offset: 120_000, maximumBytes: '8192' });
  expect(JSON.parse(chunk.output)).toMatchObject({ bytesRead: 8_192, nextOffset: 128_192, eof: false });
  const image = JSON.parse((await run('read_workspace_file', { path: 'a.png' })).output);
  // Comparing the full list of keys makes the test fail if any further field, such as the image
  // data, reaches the output.
  expect(Object.keys(image).join()).toBe('name,path,kind,size,modifiedAt,extension,sha256,message');
});

test('a drawn figure is read as text, so that its title can be changed', async () => {
  const svg = '<svg xmlns="http://www.w3.org/2000/svg"><title>旱年</title></svg>';
  const { run } = toolWorkspace({ '图.svg': svg });
  // The hash must be that of the file on disk and not of the text shown, or the update below would
  // be refused.
  const { content, sha256 } = JSON.parse((await run('read_workspace_file', { path: '图.svg' })).output);
  expect(content).toBe(svg);
  const update = {
    type: 'update',
    path: '图.svg',
    expectedSha256: sha256,
    edits: [{ oldText: '旱年', newText: '1989 年' }],
  };
  await run('apply_workspace_patch', { operations: [update] });
  expect(JSON.parse((await run('read_workspace_file', { path: '图.svg' })).output).content).toContain('1989 年');
});

test('attachments are read by id or authorised path, and nothing else outside the workspace is', async () => {
  const outside = temporaryFolder({ 'paper.docx': await wordFile(), 'private.docx': await wordFile() });
  const paper = join(outside, 'paper.docx');
  // The link leads to the authorised paper, so its refusal further down can only come from its
  // being a link.
  symlinkSync(paper, join(outside, 'link.docx'));
  const { root, run } = toolWorkspace({ 'own.docx': await wordFile() });
  // One attachment for each outcome: a readable file, a missing one whose relative path counts as
  // being in the workspace, and a link that exists but isn't readable.
  const authorizedAttachments = [
    attachment('paper', paper),
    attachment('gone', 'gone.docx'),
    attachment('link', join(outside, 'link.docx')),
  ];
  // Just the paper is authorised by path, which leaves private.docx in the same folder out of
  // reach.
  const services = { authorizedAttachments, authorizedAttachmentPaths: [paper] };
  const read = (args: object) => run('read_professional_document', args, services);

  expect(JSON.parse((await run('list_task_attachments', {}, services)).output)).toMatchObject({
    count: 3,
    readableCount: 1,
    attachments: [
      { attachmentId: 'paper', location: 'external', readable: true },
      { location: 'workspace', exists: false, issue: '文件“gone”不存在，可能已被移动或删除。' },
      { exists: true, readable: false, issue: '附件当前不是可安全读取的普通文件。' },
    ],
  });
  // The path is given as well to prove that the id takes precedence. Starting at paragraph 2
  // leaves out the first, which is why the result is reported as cut.
  const byId = await read({ attachmentId: 'paper', path: 'own.docx', start: 2 });
  expect(byId.detail).toBe('已读取 paper：DOCX，共 2 段落；本轮内容已按上限截断。');
  expect(JSON.parse(byId.output)).toMatchObject({
    source: { attachmentId: 'paper' },
    content: expect.not.stringContaining('土壤'),
  });
  expect((await read({ path: paper })).output).toContain('土壤');
  // The temporary root must not show up in the output for a file named by relative path.
  expect((await read({ path: 'own.docx' })).output).not.toContain(root);

  // The last two absolute paths fail for the same reason, though one lies outside the workspace
  // and the other inside: neither is on the authorised list.
  for (const [args, message] of [
    [{}, '必须提供 attachmentId 或 path'],
    [{ attachmentId: 'other' }, '不存在或未获授权'],
    [{ attachmentId: 'gone' }, '任务附件仍在登记中，但原始位置当前不可访问：文件“gone”不存在'],
    [{ path: 'gone.docx' }, '文件“gone.docx”不存在，可能已被移动或删除。'],
    [{ attachmentId: 'link' }, '不是可读取的普通文件'],
    [{ path: join(outside, 'private.docx') }, '不在当前任务已授权附件清单中'],
    [{ path: join(root, 'own.docx') }, '不在当前任务已授权附件清单中'],
    [{ path: 'own.docx', sheetNames: [' '] }, 'sheetNames 必须是'],
  ] as const) {
    await expect(read(args)).rejects.toThrow(message);
  }
});
