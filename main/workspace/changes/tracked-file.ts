import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { MIB, unlessMissing } from '../../base/file-status.ts';
import { resolveWorkspaceMutationTarget } from '../files/containment.ts';
import { sha256OfFile } from '../files/content-hash.ts';

/** The largest file that is copied before a change. What a change writes may have any size. */
export const MAX_FILE_BYTES = 64 * MIB;

export async function regularFileOrMissing(target: string): Promise<Stats | undefined> {
  const status = await unlessMissing(lstat(target));
  if (status?.isSymbolicLink()) throw new Error('目标文件是符号链接，已拒绝变更或恢复。');
  if (status && !status.isFile()) throw new Error('目标不是普通文件，已拒绝变更或恢复。');
  return status;
}

/** What a workspace path holds now; a missing file has no hash. */
export async function currentState(root: string, path: string): Promise<{ sha256?: string; bytes: number }> {
  const target = await resolveWorkspaceMutationTarget(root, path);
  return (await regularFileOrMissing(target)) ? sha256OfFile(target) : { bytes: 0 };
}
