// New managed worktrees.

import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { trimmedText } from '../../../contracts/values.ts';
import type { Git } from '../git/git-runner.ts';
import { resolveCommit } from '../git/queries.ts';
import { assertInside, entryAt } from '../paths.ts';
import { applyPatch, carriedPaths, localCopyCandidates, trackedChanges, uncommittedPatch } from './carried-files.ts';
import { type ChangeKind, changeUnderNote, type StoreRecord } from './change-note.ts';
import { copyRegularFiles, deleteFiles, replaceFiles } from './file-copies.ts';
import { inspectWorkspace } from './workspace-info.ts';
import type { ManagedWorktree, WorktreeHome } from './worktree-home.ts';

const REMOVAL_ATTEMPTS = 40;
const REMOVAL_PAUSE_MS = 250;

export interface WorktreeRequest {
  taskId: string;
  sourceWorkspacePath: string;
  baseRef?: string;
  includeLocalChanges?: boolean;
}

/** A worktree that can be made: everything is checked, and its folder is free. */
interface WorktreePlan {
  repositoryRoot: string;
  worktreePath: string;
  baseRef: string;
  baseCommit: string;
  includeLocalChanges: boolean;
  ownPaths: readonly string[];
  source: Pick<ManagedWorktree, 'sourceWorkspacePath' | 'repositorySubpath'> & { headCommit?: string };
}

/** Removes what has been made of a worktree. A git process that outlived a crash may still be filling it. */
export async function removeNewWorktree(home: WorktreeHome, repositoryRoot: string, folder: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    const { stderr } = await home.removeWorktree(repositoryRoot, folder, '失败工作树', ['--force', '--force']);
    await rm(folder, { recursive: true, force: true }).catch(() => undefined);
    if (!(await entryAt(folder))) return;
    if (attempt === REMOVAL_ATTEMPTS) throw new Error(stderr || 'Git 未能移除工作树。');
    await delay(REMOVAL_PAUSE_MS);
  }
}

/** Adds a detached worktree in which the task's folder exists even when nothing in it is tracked. */
export async function addWorktree(
  home: WorktreeHome,
  repositoryRoot: string,
  worktreePath: string,
  commit: string,
  repositorySubpath = '',
): Promise<Git> {
  // Git may still list a folder that was deleted by hand, and would refuse to add it again.
  await home.removeWorktree(repositoryRoot, worktreePath, '失败工作树', ['--force', '--force']);
  await home.git(repositoryRoot).run(['worktree', 'add', '--detach', worktreePath, commit]);
  await mkdir(assertInside(worktreePath, join(worktreePath, repositorySubpath), '任务工作区'), { recursive: true });
  return home.git(worktreePath);
}

/** A worktree that is half made goes; what it was made from is untouched. */
export const creation: ChangeKind = {
  async undo(home, { repositoryRoot, worktreePath }) {
    await removeNewWorktree(home, repositoryRoot, worktreePath);
    return [];
  },
  complete: async () => undefined,
};

export async function planWorktree(
  home: WorktreeHome,
  request: WorktreeRequest & { ownPaths?: readonly string[] },
): Promise<WorktreePlan> {
  await home.createRoots();
  const source = await inspectWorkspace(home, request.sourceWorkspacePath);
  const { repositoryRoot, repositorySubpath, headCommit } = source;
  if (!repositoryRoot) throw new Error(source.error ?? 'Worktree 仅适用于 Git 仓库；当前项目将继续使用 Local 模式。');

  const baseRef = trimmedText(request.baseRef) || source.branch || 'HEAD';
  const baseCommit = await resolveCommit(home.git(repositoryRoot), baseRef);
  if (!baseCommit) throw new Error(`起始分支或提交不存在：${baseRef}`);
  const worktreePath = home.allocateWorktreePath(repositoryRoot, request.taskId);
  if (await entryAt(worktreePath)) {
    // After a lost store nothing else leads the user to the work that lies there.
    throw new Error(`该任务的托管工作树目录已存在，请刷新状态或先恢复原任务。其中的文件在：${worktreePath}`);
  }
  return {
    repositoryRoot,
    worktreePath,
    baseRef,
    baseCommit,
    includeLocalChanges: Boolean(request.includeLocalChanges),
    ownPaths: request.ownPaths ?? [],
    source: { sourceWorkspacePath: source.sourcePath, repositorySubpath, headCommit },
  };
}

/** On the same commit the files themselves are copied: a patch would change their line ends where git converts them. */
async function copyTrackedChanges(checkout: Git, worktree: Git, isSameCommit: boolean): Promise<void> {
  if (!isSameCommit) return applyPatch(worktree, await uncommittedPatch(checkout));
  const { edited, deleted } = await trackedChanges(checkout);
  await deleteFiles(worktree.folder, deleted);
  await replaceFiles(checkout.folder, worktree.folder, edited);
}

export async function fillNewWorktree(home: WorktreeHome, plan: WorktreePlan): Promise<ManagedWorktree> {
  const { repositoryRoot, worktreePath, baseRef, baseCommit, includeLocalChanges, ownPaths } = plan;
  const { sourceWorkspacePath, repositorySubpath, headCommit } = plan.source;
  const createdAt = new Date().toISOString();
  const checkout = home.git(repositoryRoot);
  const worktree = await addWorktree(home, repositoryRoot, worktreePath, baseCommit, repositorySubpath);
  if (includeLocalChanges) await copyTrackedChanges(checkout, worktree, baseCommit === headCommit);
  const carried = await localCopyCandidates(checkout, ownPaths);
  const paths = includeLocalChanges ? carriedPaths(carried) : carried.included;
  return {
    mode: 'worktree',
    sourceWorkspacePath,
    repositoryRoot,
    repositorySubpath,
    status: 'ready',
    managed: true,
    worktreePath,
    baseRef,
    baseCommit,
    headCommit: await worktree.read(['rev-parse', 'HEAD']),
    includeLocalChanges,
    ...(await copyRegularFiles(repositoryRoot, worktreePath, paths)),
    createdAt,
    updatedAt: new Date().toISOString(),
  };
}

export async function createManagedWorktree<Stored>(
  home: WorktreeHome,
  { taskId, environment }: { taskId: string; environment: TaskEnvironment },
  choice: Pick<WorktreeRequest, 'baseRef' | 'includeLocalChanges'>,
  store: StoreRecord<Stored>,
): Promise<Stored> {
  const { sourceWorkspacePath, updatedAt: recordDate } = environment;
  const plan = await planWorktree(home, { taskId, sourceWorkspacePath, ...choice });
  const { repositoryRoot, worktreePath } = plan;
  const note = { kind: 'creation', taskId, recordDate, repositoryRoot, worktreePath } as const;
  return changeUnderNote(home, creation, note, () => fillNewWorktree(home, plan), store);
}
