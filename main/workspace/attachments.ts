// The rules for files that the user attaches to a turn.

import { realpath, stat } from 'node:fs/promises';
import { basename, isAbsolute, resolve } from 'node:path';
import type { AttachmentRecord } from '../../contracts/task.ts';
import { unlessMissing } from '../base/file-status.ts';
import { isWithinRoot, pathKey, resolveExistingWithinRoot } from './files/containment.ts';

export { attachmentKind, attachmentSizeLabel } from '../../contracts/file-types.ts';
export { pathKey as normalizedAttachmentKey } from './files/containment.ts';

export const MAX_ATTACHMENT_FILE_BYTES = 10 * 1024 ** 3;
const DEFAULT_MAX_ATTACHMENTS = 20;
/** A recorded time has whole milliseconds, the file system's has fractions. */
const MODIFIED_TOLERANCE_MS = 1;

type AttachedFile = Pick<AttachmentRecord, 'path' | 'size' | 'modifiedAt'>;

export interface AttachmentSelection<Attachment extends AttachedFile> {
  workspaceRoot: string;
  attachments: Attachment[];
  maximumAttachments?: number;
  /** The keys of the files that the user picked, dropped or pasted. */
  approvedPathKeys?: Iterable<string>;
  /** The paths of the attachments that the task already holds. */
  persistedPaths?: Iterable<string>;
}

export function resolvedAttachmentPath(workspaceRoot: string, candidate: string): string {
  return resolve(workspaceRoot, candidate);
}

/**
 * The file to read for a stored attachment. An absolute path was the user's choice; a project file is judged anew each
 * time, because a link may have taken its place.
 */
export async function locateAttachment(workspaceRoot: string, path: string): Promise<string> {
  if (!isAbsolute(path)) await resolveExistingWithinRoot(workspaceRoot, path);
  return resolvedAttachmentPath(workspaceRoot, path);
}

export function validateAttachmentFileSize(bytes: number, name = '附件'): void {
  if (!Number.isSafeInteger(bytes) || bytes < 0) throw new Error(`附件大小记录无效：${name}`);
  if (bytes > MAX_ATTACHMENT_FILE_BYTES) throw new Error(`单个附件不能超过 10 GB：${name}`);
}

/** Gives the attachments back when each is authorised, present and still what the user attached. */
export async function validateAttachmentSelection<Attachment extends AttachedFile>({
  workspaceRoot,
  attachments,
  maximumAttachments = DEFAULT_MAX_ATTACHMENTS,
  approvedPathKeys = [],
  persistedPaths = [],
}: AttachmentSelection<Attachment>): Promise<Attachment[]> {
  if (attachments.length > maximumAttachments) {
    throw new Error(`单轮最多添加 ${maximumAttachments} 个附件，请分批处理。`);
  }
  const authorizedKeys = new Set(approvedPathKeys);
  for (const path of persistedPaths) if (isAbsolute(path)) authorizedKeys.add(pathKey(path));
  const seenKeys = new Set<string>();
  for (const attachment of attachments) {
    const name = basename(attachment.path);
    const path = resolvedAttachmentPath(workspaceRoot, attachment.path);
    const key = pathKey(path);
    if (seenKeys.has(key)) throw new Error(`同一轮不能重复添加附件：${name}`);
    seenKeys.add(key);
    if (!authorizedKeys.has(key) && !(await isProjectPath(workspaceRoot, path))) {
      throw new Error(`附件未经过文件选择授权：${name}`);
    }
    await checkUnchanged(attachment, path, name);
  }
  return attachments;
}

/** A link must not smuggle an outside file in. A missing file passes here and gets its own message. */
async function isProjectPath(workspaceRoot: string, path: string): Promise<boolean> {
  if (!isWithinRoot(workspaceRoot, path)) return false;
  const realPath = await unlessMissing(realpath(path));
  return realPath === undefined || isWithinRoot(await realpath(workspaceRoot), realPath);
}

async function checkUnchanged({ size, modifiedAt }: AttachedFile, path: string, name: string): Promise<void> {
  const status = await unlessMissing(stat(path));
  if (!status) throw new Error(`附件不存在或已被移动：${name}`);
  if (!status.isFile()) throw new Error(`附件不是普通文件：${name}`);
  validateAttachmentFileSize(status.size, name);
  if (size !== undefined && size !== status.size) throw new Error(`附件“${name}”在加入后大小发生变化，请重新选择。`);
  if (!modifiedAt) return;
  const recordedMs = Date.parse(modifiedAt);
  if (Number.isNaN(recordedMs)) throw new Error(`附件“${name}”的修改时间记录无效，请重新选择。`);
  if (Math.abs(recordedMs - status.mtimeMs) > MODIFIED_TOLERANCE_MS) {
    throw new Error(`附件“${name}”在加入后已被修改，请重新选择。`);
  }
}
