/*
 * Runs the attachment reader on real files in temporary folders and checks both the text that
 * reaches the prompt and the counts reported beside it. Most tests assert on the finished text,
 * notices included, so rewording a notice breaks them. The last one needs no files: it checks how
 * attachments from several messages merge into one inventory.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Document, Packer, Paragraph } from 'docx';
import { expect, test } from 'vitest';
import type { AttachmentRecord } from '../../../contracts/task.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { attachmentContext } from './attachment-context.ts';
import { taskAttachmentInventoryContext, taskAttachments } from './task-attachments.ts';

/**
 * The path doubles as id and name, and the size is invented; only the inventory test looks at it,
 * for its digit grouping.
 */
const attached = (...paths: string[]) =>
  paths.map((path): AttachmentRecord => ({ id: path, name: path, path, kind: 'data', size: 1_234_567, sizeLabel: '' }));

test("texts share the turn's budget of characters", async () => {
  // Of 160,000 characters, a.txt takes 59,999 and leaves 100,001. b.txt is held to the 60,000
  // allowed per file, which leaves 40,001 for c.txt. Nothing remains for d.txt and e.txt, so they
  // are the two in the notice.
  const files = {
    'a.txt': 'Ａ'.repeat(59_999),
    'b.txt': 'B'.repeat(300_000),
    'c.txt': 'C'.repeat(50_000),
    'd.txt': 'D',
    'e.txt': '',
  };
  const { text, readCount } = await attachmentContext(attached(...Object.keys(files)), temporaryFolder(files));
  expect([/Ａ/g, /B/g, /C/g, /D/g].map((letter) => text.match(letter)?.length)).toEqual([
    59_999,
    60_000,
    40_001,
    undefined,
  ]);
  // Only b.txt and c.txt are marked as cut; a.txt stays one character below the limit on purpose.
  expect(text.match(/附件内容已截断/g)).toHaveLength(2);
  expect(readCount).toBe(3);
  expect(text).toContain('另有 2 个附件未直接提取正文');
});

test('what cannot be read is named in the notice and fails nothing', async () => {
  const root = temporaryFolder({ 'zero.csv': 'a\0b', 'broken.pdf': 'x', 'a.png': 'x', 'empty.txt': '' });
  const result = await attachmentContext(attached('zero.csv', 'gone.txt', 'broken.pdf', 'a.png', 'empty.txt'), root);
  // The empty text file is the one that counts as read. The broken PDF counts as visual along with
  // the image, so the notice gives two unread files while listing three failures.
  expect(result).toMatchObject({ readCount: 1, visualCount: 2 });
  expect(result.text).toMatch(
    /另有 2 个附件.*直接提取失败：zero\.csv：附件包含二进制内容。；gone\.txt：文件“gone\.txt”不存在.*；broken\.pdf：/,
  );
});

test('a table saved by Excel is read in its own encoding, which is named', async () => {
  // Raw bytes, since a JavaScript string would be written as UTF-8. The second file begins with a
  // byte order mark, which must not show up in the extracted text.
  const root = temporaryFolder({
    'a.csv': Buffer.from('\xb2\xfa\xc1\xbf,1', 'latin1'),
    'b.txt': Buffer.from('\uFEFF产量,2', 'utf16le'),
  });
  const { text } = await attachmentContext(attached('a.csv', 'b.txt'), root);
  expect(text).toContain('<attachment name="a.csv" path="a.csv" encoding="gb18030">\n产量,1\n');
  expect(text).toContain('encoding="utf-16">\n产量,2\n');
});

test('a file is parsed once until it changes, and documents only when that is switched on', async () => {
  const paper = await Packer.toBuffer(new Document({ sections: [{ children: [new Paragraph('土壤')] }] }));
  const root = temporaryFolder({ 'paper.docx': paper, 'a.md': 'old' });
  const read = (parsing = true) => attachmentContext(attached('paper.docx', 'a.md'), root, parsing);
  expect((await read()).text).toMatch(
    /<attachment_document name="paper.docx" .* items="1 段落">\n结构：.*土壤.*读取边界：/s,
  );
  // The new text differs in length as well as content, so the cache key changes even if both
  // writes share a modification time. The one hit left is the document.
  writeFileSync(join(root, 'a.md'), 'newer');
  expect(await read()).toMatchObject({ readCount: 2, cacheHits: 1, text: expect.stringContaining('newer') });
  expect(await read(false)).toMatchObject({ readCount: 1 });
});

test('a file attached again keeps its place, and the inventory lists the last 80', () => {
  const many = attached(...Array.from({ length: 100 }, (_, index) => `${index}.csv`));
  // './0.csv' names the same file as '0.csv'. The later record wins but stays in first place, so
  // the count remains 100 and the last 80 begin at 20.csv.
  const messages = [many, attached('./0.csv')].map((attachments) => ({
    id: '',
    role: 'user' as const,
    content: '',
    createdAt: '',
    attachments,
  }));
  const authorized = taskAttachments({ messages }, '/project');
  expect(authorized[0]?.id).toBe('./0.csv');
  expect(taskAttachmentInventoryContext(authorized)).toMatch(
    /共有 100 个跨轮次有效附件；这里只展示最近 80 个。.*\n- attachmentId="20.csv"；name="20.csv"；kind=data；size=1,234,567 B\n/,
  );
});
