// Putting a managed worktree away, bringing it back, and giving it up.

import { rm } from 'node:fs/promises';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import type { Git } from '../git/git-runner.ts';
import { currentBranchOf, resolveCommit } from '../git/queries.ts';
import { entryAt, isSamePath } from '../paths.ts';
import { asideFolder, moveAside, moveBack, removeAside } from './aside-folder.ts';
import { type ChangeKind, changeUnderNote, type StoreRecord } from './change-note.ts';
import { addWorktree, creation } from './creation.ts';
import { applySnapshotContents, deleteSnapshot, descriptionPath, readSnapshot, takeSnapshot } from './snapshots.ts';
import { type CheckoutPoint, checkoutPointOf, inspectWorkspace } from './workspace-info.ts';
import {
  changed,
  isManagedWorktree,
  ownPathsIn,
  ownsWorktree,
  type WorktreeHome,
  type WorktreeTask,
} from './worktree-home.ts';

export const archive: ChangeKind = {
  async undo(home, note) {
    const remarks = await moveBack(home, note);
    if (!note.hadSnapshot) await deleteSnapshot(home, note.taskId, note.repositoryRoot);
    return remarks;
  },
  async complete(home, note, { snapshotPath }) {
    await removeAside(home, note);
    if (!snapshotPath) await deleteSnapshot(home, note.taskId, note.repositoryRoot);
  },
};

/** Refuses whatever a snapshot can't hold. The snapshot itself is kept only on demand. */
export async function archiveWorktree<Stored>(
  home: WorktreeHome,
  task: WorktreeTask,
  store: StoreRecord<Stored>,
  keepsSnapshot = true,
): Promise<Stored> {
  const { taskId, environment } = task;
  if (!isManagedWorktree(environment)) return store(environment);
  const { repositoryRoot, worktreePath, repositorySubpath, snapshotPath, updatedAt: recordDate } = environment;
  const hadSnapshot = snapshotPath !== undefined;
  const note = { kind: 'archive', taskId, recordDate, repositoryRoot, worktreePath, hadSnapshot } as const;
  const putAway = async () => {
    if (!(await entryAt(worktreePath))) return environment;
    await moveAside(note);
    const ownPaths = ownPathsIn(task, repositorySubpath);
    return takeSnapshot(home, taskId, environment, { folder: asideFolder(note), ownPaths, transfer: 'share' });
  };
  const steps = async () => {
    const saved = await putAway();
    return changed(saved, { status: 'removed', ...(keepsSnapshot ? {} : { snapshotPath: undefined }) });
  };
  return changeUnderNote(home, archive, note, steps, store);
}

/** Stays detached when the branch is gone, has moved on or is checked out elsewhere. */
async function returnToBranch(worktree: Git, { branch, headCommit }: CheckoutPoint): Promise<string | undefined> {
  if (!branch || (await resolveCommit(worktree, `refs/heads/${branch}`)) !== headCommit) return undefined;
  await worktree.run(['switch', branch], { allowFailure: true });
  return currentBranchOf(worktree);
}

/** What a worktree is made of again: its snapshot or, without one, the last commit that is known of it. */
async function findRemains(home: WorktreeHome, taskId: string, environment: TaskEnvironment) {
  if (await entryAt(descriptionPath(home, taskId, environment))) {
    const snapshot = await readSnapshot(home, taskId, environment);
    return { snapshot, origin: snapshot.origin, point: snapshot };
  }
  const { repositoryRoot, branch, headCommit, baseCommit } = environment;
  if (!repositoryRoot) throw new Error('原 Git 仓库未知，无法恢复工作树。');
  const repository = home.git(repositoryRoot);
  for (const commit of [headCommit, baseCommit]) {
    const found = commit && (await resolveCommit(repository, commit));
    if (found) return { origin: { ...environment, repositoryRoot }, point: { branch, headCommit: found } };
  }
  throw new Error('该任务没有快照，其提交也已不存在，无法恢复工作树。');
}

export async function restoreWorktree<Stored>(
  home: WorktreeHome,
  { taskId, environment }: Pick<WorktreeTask, 'taskId' | 'environment'>,
  store: StoreRecord<Stored>,
): Promise<Stored> {
  if (!ownsWorktree(environment)) return store(environment);
  const { snapshot, origin, point } = await findRemains(home, taskId, environment);
  const { sourceWorkspacePath, repositoryRoot, repositorySubpath, baseRef, baseCommit, includeLocalChanges } = origin;
  const { headCommit } = point;
  if (!isSamePath((await inspectWorkspace(home, repositoryRoot)).repositoryRoot, repositoryRoot)) {
    throw new Error('原 Git 仓库已移动、删除或不再可用，暂时无法恢复工作树。');
  }
  const worktreePath = home.allocateWorktreePath(repositoryRoot, taskId);
  if (await entryAt(worktreePath)) throw new Error('工作树目标目录已存在，不能覆盖现有文件。');

  const note = { kind: 'creation', taskId, recordDate: environment.updatedAt, repositoryRoot, worktreePath } as const;
  const steps = async (): Promise<TaskEnvironment> => {
    const worktree = await addWorktree(home, repositoryRoot, worktreePath, headCommit, repositorySubpath);
    const branch = await returnToBranch(worktree, point);
    return {
      mode: 'worktree',
      sourceWorkspacePath,
      repositoryRoot,
      repositorySubpath,
      baseRef,
      baseCommit,
      includeLocalChanges,
      status: 'ready',
      managed: true,
      worktreePath,
      branch,
      headCommit,
      ...(snapshot && (await applySnapshotContents(snapshot, worktree))),
      snapshotPath: snapshot?.path,
      createdAt: environment.createdAt ?? snapshot?.createdAt,
      updatedAt: new Date().toISOString(),
    };
  };
  return changeUnderNote(home, creation, note, steps, store);
}

/** Removes the worktree and its snapshot, whatever they hold. */
export async function destroyWorktree(home: WorktreeHome, taskId: string, environment: TaskEnvironment): Promise<void> {
  if (isManagedWorktree(environment)) {
    const { repositoryRoot, worktreePath } = environment;
    const remove = () => home.removeWorktree(repositoryRoot, worktreePath, '工作树');
    const { code, stderr } = await remove();
    if (code !== 0 && (await entryAt(worktreePath))) {
      // Git won't remove a folder that has lost its repository. Any other refusal, such as a lock, stands.
      const isOrphan = !(await checkoutPointOf(home.git(worktreePath)));
      if (!isOrphan || !isSamePath(worktreePath, home.allocateWorktreePath(repositoryRoot, taskId))) {
        throw new Error(stderr || 'Git 未能移除工作树。');
      }
      await rm(worktreePath, { recursive: true, force: true });
      await remove();
    }
  }
  await deleteSnapshot(home, taskId, environment.repositoryRoot);
}
