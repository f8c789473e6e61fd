/*
 * Tells the model which files the user attached to the task and whether each can still be opened
 * now. The tool turns each stored record into a status entry that joins the stored facts with a
 * fresh lstat of the path. A failed lookup becomes part of its entry and doesn't fail the call. No
 * file content is read.
 */
import { lstat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import { errorMessage } from '../../../../contracts/errors.ts';
import type { AttachmentRecord } from '../../../../contracts/task.ts';
import { demandExisting, withForwardSlashes } from '../../../workspace/workspace.ts';
import { defineTool } from '../../define-tool.ts';
import { objectSchema } from '../../schema.ts';

interface Accessibility {
  exists: boolean;
  readable: boolean;
  actualSize?: number;
  modifiedAt?: string;
  issue?: string;
}

async function accessibility(name: string, target: string): Promise<Accessibility> {
  try {
    // lstat doesn't follow links, so a symbolic link, like a folder, gives exists: true but
    // readable: false together with the issue text.
    const status = await demandExisting(name, lstat(target));
    return {
      exists: true,
      readable: status.isFile(),
      actualSize: status.size,
      modifiedAt: status.mtime.toISOString(),
      issue: status.isFile() ? undefined : '附件当前不是可安全读取的普通文件。',
    };
  } catch (error) {
    // Whatever the lookup throws ends up here as the entry's issue, so one missing file can't
    // reject the Promise.all in run.
    return { exists: false, readable: false, issue: errorMessage(error) };
  }
}

/**
 * declaredSize comes from the record and actualSize from the disk, so the two differ if the file
 * has changed since it was registered.
 */
async function attachmentStatus(root: string, { id, name, kind, path, size, sizeLabel }: AttachmentRecord) {
  return {
    attachmentId: id,
    name,
    kind,
    path: withForwardSlashes(path),
    location: isAbsolute(path) ? 'external' : 'workspace',
    declaredSize: size,
    sizeLabel,
    // The user chose this file, so it may lie outside the workspace.
    ...(await accessibility(name, resolve(root, path))),
  };
}

export const listTaskAttachments = defineTool({
  name: 'list_task_attachments',
  description:
    '列出用户在当前任务任一轮次中明确提供且仍获授权的附件，返回稳定的 attachmentId、添加时的名称、类型、位置和当前可访问状态。需要再次读取历史附件时，先调用本工具，再把 attachmentId 传给 read_professional_document；不要猜测工作区路径，也不要让用户重新上传或重命名文件。',
  parameters: objectSchema({}),
  card: () => ({ label: '清点任务历史附件', kind: 'read', detail: '正在核对本任务全部已授权附件及其当前可访问状态。' }),
  // Without the service the list is empty and the tool reports a count of 0 instead of failing.
  async run(_args, { root, services: { authorizedAttachments = [] } }) {
    const attachments = await Promise.all(authorizedAttachments.map((record) => attachmentStatus(root, record)));
    const readableCount = attachments.filter(({ readable }) => readable).length;
    return {
      output: JSON.stringify({ count: attachments.length, readableCount, attachments }),
      label: '完成任务附件清点',
      detail: `本任务登记 ${attachments.length} 个历史附件，其中 ${readableCount} 个当前可直接读取。`,
      kind: 'read',
    };
  },
});
