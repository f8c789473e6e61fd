// The attachments that the user gave in any turn. Later turns see only their inventory and read them with tools.

import { resolve } from 'node:path';
import type { AttachmentRecord, Task } from '../../../contracts/task.ts';
import { pathKey } from '../../workspace/workspace.ts';
import { groupedDigits } from './context-metrics.ts';

const MAX_LISTED_ATTACHMENTS = 80;

/** A file attached twice counts once: with its latest record, at its first position. */
export function taskAttachments(task: Pick<Task, 'messages'>, workspaceRoot: string): AttachmentRecord[] {
  const attached = task.messages.flatMap(({ role, attachments = [] }) => (role === 'user' ? attachments : []));
  return [...new Map(attached.map((record) => [pathKey(resolve(workspaceRoot, record.path)), record])).values()];
}

function inventoryLine({ id, name, kind, size, sizeLabel }: AttachmentRecord): string {
  const shownSize = sizeLabel || (size === undefined ? '大小未记录' : `${groupedDigits(size)} B`);
  return `- attachmentId=${JSON.stringify(id)}；name=${JSON.stringify(name)}；kind=${kind}；size=${shownSize}`;
}

export function taskAttachmentInventoryContext(attachments: AttachmentRecord[]): string {
  if (!attachments.length) return '';
  const lines = attachments.slice(-MAX_LISTED_ATTACHMENTS).map(inventoryLine);
  const extent = attachments.length > lines.length ? `；这里只展示最近 ${lines.length} 个` : '';
  return [
    '\n\n<task-attachment-inventory>',
    `本任务共有 ${attachments.length} 个跨轮次有效附件${extent}。这些附件没有自动复制到项目空间。需要读取时先调用 list_task_attachments 核对可访问状态，再使用 attachmentId；不得按文件名猜测工作区路径。只有 run_statistical_analysis 的 inputPaths 可以直接填写附件名。`,
    ...lines,
    '</task-attachment-inventory>',
  ].join('\n');
}
