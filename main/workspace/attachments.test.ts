/*
 * Checks how attachments are labelled and which selections one turn accepts or refuses. The
 * selection test builds a project folder with files beside it, then expects one list to come back
 * as the same array and a table of lists to be refused, each with its own message. A shared helper
 * fixes the approved and persisted paths, so the cases differ only in their attachments.
 */
import { statSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import {
  attachmentKind,
  attachmentSizeLabel,
  normalizedAttachmentKey,
  validateAttachmentSelection,
} from './attachments.ts';

test('kinds and size labels', () => {
  expect(['a.PDF', 'b/c.tiff', 'd.geojson', '.csv'].map(attachmentKind)).toEqual([
    'document',
    'raster',
    'vector',
    'other',
  ]);
  // The values sit around the limits of each unit. 1025 bytes give 2 KB, so kilobytes round up,
  // and one byte below 10 MB still shows a decimal that 10 MB itself drops.
  const sizes = [1023, 1025, 2 ** 20 - 1, 1.25 * 2 ** 20, 10 * 2 ** 20 - 1, 10 * 2 ** 20, 2 ** 30];
  expect(sizes.map(attachmentSizeLabel)).toEqual(['1023 B', '2 KB', '1024 KB', '1.3 MB', '10.0 MB', '10 MB', '1.0 GB']);
});

test('a turn takes only authorised, present and unchanged files', async () => {
  const home = temporaryFolder({
    'project/a.csv': '12',
    'project/x.gdb/f': '',
    'picked.csv': '',
    'kept.csv': '',
    other: '',
  });
  const workspaceRoot = join(home, 'project');
  // The link lies inside the project while its target lies outside, so a check of the path alone
  // would let it pass.
  symlinkSync(join(home, 'other'), join(workspaceRoot, 'link.csv'));
  const { mtime, mtimeMs } = statSync(join(workspaceRoot, 'a.csv'));
  const check = (attachments: { path: string; size?: number; modifiedAt?: string }[]) =>
    validateAttachmentSelection({
      workspaceRoot,
      attachments,
      approvedPathKeys: [normalizedAttachmentKey(join(home, 'picked.csv'))],
      persistedPaths: [join(home, 'kept.csv')],
    });

  const accepted = [
    { path: 'a.csv', size: 2, modifiedAt: mtime.toISOString() },
    { path: join(home, 'picked.csv') },
    { path: '../kept.csv' },
  ];
  expect(await check(accepted)).toBe(accepted);
  // The 21 entries repeat one missing path, so the first message shows that the count is checked
  // before duplicates and existence.
  const refusals: [Parameters<typeof check>[0], string][] = [
    [Array.from({ length: 21 }, () => ({ path: 'gone' })), '单轮最多添加 20 个附件'],
    [[{ path: 'a.csv' }, { path: join(workspaceRoot, 'a.csv') }], '同一轮不能重复添加附件：a.csv'],
    [[{ path: '../other' }], '附件未经过文件选择授权：other'],
    [[{ path: 'link.csv' }], '附件未经过文件选择授权：link.csv'],
    [[{ path: 'gone.csv' }], '附件不存在或已被移动：gone.csv'],
    [[{ path: 'x.gdb' }], '附件不是普通文件'],
    [[{ path: 'a.csv', size: 3 }], '大小发生变化'],
    [[{ path: 'a.csv', modifiedAt: '昨天' }], '修改时间记录无效'],
    [[{ path: 'a.csv', modifiedAt: new Date(mtimeMs - 2).toISOString() }], '已被修改'],
  ];
  for (const [attachments, message] of refusals) await expect(check(attachments)).rejects.toThrow(message);
});
