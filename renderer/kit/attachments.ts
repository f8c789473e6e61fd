import type { AttachmentRecord } from '../../contracts/task.ts';

type AttachedFile = Pick<AttachmentRecord, 'path'>;

const MAX_ATTACHMENTS = 8;
export const attachmentLimitNotice = `单轮最多添加 ${MAX_ATTACHMENTS} 个附件，请分批处理`;

export function hasSamePath(list: readonly AttachedFile[], { path }: AttachedFile): boolean {
  return list.some((known) => known.path.toLowerCase() === path.toLowerCase());
}

/** A file that is in the list already is skipped: a turn that names one twice is refused. */
export function mergeAttachments(list: readonly AttachmentRecord[], incoming: readonly AttachmentRecord[]) {
  const merged = [...list];
  for (const record of incoming) {
    if (hasSamePath(merged, record)) continue;
    if (merged.length >= MAX_ATTACHMENTS) return { merged, isOverLimit: true };
    merged.push(record);
  }
  return { merged, isOverLimit: false };
}
