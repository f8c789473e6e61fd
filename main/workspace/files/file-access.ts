// Plain, untracked file operations. Each looks at its target once more right before it acts, because a link may have
// appeared since the path was resolved.

import { lstat, mkdir, readFile, realpath, unlink } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { WorkspaceWriteResult } from '../../../contracts/workspace.ts';
import { MIB, unlessMissing } from '../../base/file-status.ts';
import {
  demandExisting,
  isWithinRoot,
  resolveExistingWithinRoot,
  resolveWorkspaceMutationTarget,
  toWorkspacePath,
} from './containment.ts';
import { replaceFile } from './replace-file.ts';

/**
 * Only a default: a caller may pass a lower or higher limit.
 */
const DEFAULT_READ_LIMIT_BYTES = 64 * MIB;

export async function ensureWorkspace(root: string): Promise<void> {
  await mkdir(root, { recursive: true });
}

/**
 * Resolves the path by the rules for a change: the file itself may not be a link, while a linked
 * folder that stays inside the root may lead to it.
 */
export async function readWorkspaceBuffer(
  root: string,
  candidate: string,
  maximumBytes = DEFAULT_READ_LIMIT_BYTES,
): Promise<Buffer> {
  const realRoot = await realpath(root);
  const target = await resolveWorkspaceMutationTarget(realRoot, candidate);
  // The resolver also accepts paths that don't exist yet, so a missing file is reported here.
  const status = await demandExisting(toWorkspacePath(realRoot, target), lstat(target));
  if (status.isSymbolicLink()) throw new Error('目标文件是符号链接，已拒绝读取或变更。');
  if (!status.isFile()) throw new Error('目标不是普通文件。');
  // Checked before reading, so that an oversized file isn't loaded into memory.
  if (status.size > maximumBytes) throw new Error(`文件超过允许的 ${Math.round(maximumBytes / MIB)} MB 上限。`);
  // The result is dropped; the call matters because it throws if the path now leads out of the
  // root.
  await resolveExistingWithinRoot(realRoot, target);
  return readFile(target);
}

/** Creates missing folders. A caller that may need the old content opens a change transaction. */
export async function writeWorkspaceBuffer(
  root: string,
  candidate: string,
  content: Uint8Array,
): Promise<WorkspaceWriteResult> {
  const target = await resolveWorkspaceMutationTarget(root, candidate);
  // Must come before the parent's real path is taken, which fails for a missing folder.
  await mkdir(dirname(target), { recursive: true });
  const [realRoot, realParent] = await Promise.all([realpath(root), realpath(dirname(target))]);
  if (!isWithinRoot(realRoot, realParent)) throw new Error('目标目录通过链接指向项目空间之外，已拒绝写入。');
  // No status means a new file.
  const status = await unlessMissing(lstat(target));
  if (status?.isSymbolicLink()) throw new Error('目标文件是符号链接，已拒绝写入。');
  if (status && !status.isFile()) throw new Error('目标不是可写入的普通文件。');
  await replaceFile(target, content, status);
  // The real path names where the bytes landed, which differs from the candidate when a folder on
  // the way is a link.
  return { path: toWorkspacePath(realRoot, await realpath(target)), bytes: content.byteLength };
}

/**
 * The reported size is in UTF-8 bytes, so "中" counts as 3.
 */
export function writeWorkspaceText(root: string, candidate: string, content: string): Promise<WorkspaceWriteResult> {
  return writeWorkspaceBuffer(root, candidate, Buffer.from(content, 'utf8'));
}

export async function deleteWorkspaceFile(root: string, candidate: string): Promise<{ path: string }> {
  const realRoot = await realpath(root);
  const target = await resolveWorkspaceMutationTarget(realRoot, candidate);
  // `lstat` describes a link itself, not its target, so the next check can see it.
  const status = await demandExisting(toWorkspacePath(realRoot, target), lstat(target));
  if (status.isSymbolicLink()) throw new Error('目标文件是符号链接，已拒绝删除。');
  if (!status.isFile()) throw new Error('目标不是可删除的普通文件。');
  const realTarget = await realpath(target);
  if (!isWithinRoot(realRoot, realTarget)) throw new Error('目标通过链接指向项目空间之外，已拒绝删除。');
  // Deletes the very path that was just compared with the root, and reports the same one.
  await unlink(realTarget);
  return { path: toWorkspacePath(realRoot, realTarget) };
}
