// Brings files back to their captured state: all of them, or as far as possible none.

import { randomUUID } from 'node:crypto';
import { chmod, readFile, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { unlessMissing } from '../../base/file-status.ts';
import { resolveWorkspaceMutationTarget } from '../files/containment.ts';
import { sha256OfFile } from '../files/content-hash.ts';
import { writeWorkspaceBuffer } from '../files/file-access.ts';
import type { ChangeCaptureEntry } from './records.ts';
import { MAX_FILE_BYTES, regularFileOrMissing } from './tracked-file.ts';

export interface Restoration {
  path: string;
  /** The verified copy; absent when the file did not exist and is to be removed. */
  backup?: string;
}

/** The state that a restoration replaces, kept until every file is restored. */
interface DisplacedFile {
  putBack(): Promise<unknown>;
  /** Where a file that is too large for memory waits, and its permissions. */
  aside?: { path: string; mode: number };
}

export async function verifiedRestoration(
  directory: string,
  entry: ChangeCaptureEntry,
  shownPath = entry.path,
): Promise<Restoration> {
  if (!entry.existed) return { path: entry.path };
  const backup = entry.backupFile && join(directory, entry.backupFile);
  const copy = backup && (await unlessMissing(sha256OfFile(backup)));
  if (!copy) throw new Error(`变更“${shownPath}”缺少恢复快照。`);
  if (copy.sha256 !== entry.beforeSha256) throw new Error(`变更“${shownPath}”的恢复快照校验失败。`);
  return { path: entry.path, backup };
}

export async function restoreFiles(root: string, restorations: Restoration[]): Promise<void> {
  const displaced: DisplacedFile[] = [];
  try {
    for (const { path, backup } of restorations) {
      const content = backup === undefined ? undefined : await readFile(backup);
      const target = await resolveWorkspaceMutationTarget(root, path);
      const current = await displace(root, target);
      displaced.push(current);
      await (content ? writeWorkspaceBuffer(root, target, content) : rm(target, { force: true }));
      if (content && current.aside) await chmod(target, current.aside.mode).catch(logFailure);
    }
  } catch (error) {
    for (const file of displaced.toReversed()) await file.putBack().catch(logFailure);
    throw error;
  }
  for (const { aside } of displaced) if (aside) await rm(aside.path).catch(logFailure);
}

async function displace(root: string, target: string): Promise<DisplacedFile> {
  const status = await regularFileOrMissing(target);
  if (!status) return { putBack: () => rm(target, { force: true }) };
  if (status.size <= MAX_FILE_BYTES) {
    const content = await readFile(target);
    return { putBack: () => writeWorkspaceBuffer(root, target, content) };
  }
  const path = join(dirname(target), `.quillfen-${randomUUID()}.restoring`);
  await rename(target, path);
  return { putBack: () => rename(path, target), aside: { path, mode: status.mode } };
}

function logFailure(error: unknown): void {
  console.error('Failed to tidy up after restoring a file', error);
}
