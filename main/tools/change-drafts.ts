// What a written file looks like in the task's list of changes, before a change set makes it reversible.

import { createHash } from 'node:crypto';
import { lstat } from 'node:fs/promises';
import { errorCode } from '../../contracts/errors.ts';
import type { FileChangeDraft } from '../../contracts/tools.ts';
import { readWorkspaceFile, resolveWithinRoot, withForwardSlashes } from '../workspace/workspace.ts';
import { withoutEffect } from './define-tool.ts';
import { type ChangedLines, changedLines, renderDiff } from './line-diff.ts';

export interface PriorFileState {
  exists: boolean;
  /** Present only when the whole file could be read as text. */
  content?: string;
  /** Only a deletion needs it. */
  bytes?: number;
}

const UNTRACKED = { reversible: false, reviewStatus: 'unavailable' } as const;

export function contentSha256(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}

/** Refuses anything but a regular file or nothing at all. */
async function outputExists(root: string, path: string): Promise<boolean> {
  const status = await lstat(resolveWithinRoot(root, path)).catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
  if (!status) return false;
  if (status.isSymbolicLink()) throw new Error('目标文件是符号链接，已拒绝记录或写入变更。');
  if (!status.isFile()) throw new Error('目标不是普通文件。');
  return true;
}

/** The state of an output path before it is written. A binary output gets no diff, so its old content isn't read. */
export async function existingFile(
  root: string,
  path: string,
  kind: FileChangeDraft['kind'] = 'text',
): Promise<PriorFileState> {
  const exists = await withoutEffect(() => outputExists(root, path));
  if (!exists || kind === 'binary') return { exists };
  // A file that can't be previewed is still replaced; its diff then shows only the new lines.
  const preview = await readWorkspaceFile(root, path).catch(() => undefined);
  // Against the mere beginning of a file, a diff would show its unchanged tail as new.
  return preview?.kind === 'text' && !preview.truncated ? { exists, content: preview.content } : { exists };
}

export function textChange(givenPath: string, before: PriorFileState, after: string): FileChangeDraft {
  const path = withForwardSlashes(givenPath);
  const changes = changedLines(before.content, after);
  const additions = total(changes, 'added');
  const deletions = total(changes, 'removed');
  return {
    path,
    operation: before.exists ? 'modified' : 'added',
    kind: 'text',
    summary: before.exists ? `修改文本：+${additions} / -${deletions}` : `新增文本：${additions} 行`,
    additions,
    deletions,
    diff: renderDiff([`--- a/${path}`, `+++ b/${path}`], changes),
    ...UNTRACKED,
  };
}

export function binaryChange(path: string, existed: boolean, bytes: number): FileChangeDraft {
  return {
    path: withForwardSlashes(path),
    operation: existed ? 'modified' : 'added',
    kind: 'binary',
    summary: `${existed ? '更新' : '新增'}可编辑二进制成果（${bytes} B）`,
    ...UNTRACKED,
  };
}

export function deletedChange(path: string, before: PriorFileState): FileChangeDraft {
  if (before.content === undefined) {
    return {
      path,
      operation: 'deleted',
      kind: 'binary',
      summary: `删除二进制文件（${before.bytes ?? 0} B）`,
      ...UNTRACKED,
    };
  }
  const changes = changedLines(before.content, undefined);
  const deletions = total(changes, 'removed');
  return {
    path,
    operation: 'deleted',
    kind: 'text',
    summary: `删除文本：-${deletions}`,
    additions: 0,
    deletions,
    diff: renderDiff([`--- a/${path}`, '+++ /dev/null'], changes),
    ...UNTRACKED,
  };
}

function total(changes: ChangedLines[], side: 'added' | 'removed'): number {
  return changes.reduce((sum, change) => sum + change[side].count, 0);
}
