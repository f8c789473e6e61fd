// Putting a managed worktree away, bringing it back, and giving it up.

import { rm } from 'node:fs/promises';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import type { Git } from '../git/git-runner.ts';
import { currentBranchOf, resolveCommit } from '../git/queries.ts';
import { entryAt, isSamePath } from '../paths.ts';
import { addWorktree } from './creation.ts';
import { applySnapshotContents, deleteSnapshot, readSnapshot, takeSnapshot } from './snapshots.ts';
import { type CheckoutPoint, checkoutPointOf, inspectWorkspace } from './workspace-info.ts';
import { changed, isManagedWorktree, ownsWorktree, type WorktreeHome } from './worktree-home.ts';

export async function archiveWorktree(
  home: WorktreeHome,
  taskId: string,
  environment: TaskEnvironment,
): Promise<TaskEnvironment> {
  if (!isManagedWorktree(environment)) return environment;
  const saved = await takeSnapshot(home, taskId, environment);
  const { code, stderr } = await home.removeWorktree(saved.repositoryRoot, saved.worktreePath, '工作树');
  if (code !== 0 && (await entryAt(saved.worktreePath))) {
    throw new Error(stderr || '工作树快照已保存，但 Git 未能移除工作树。');
  }
  return changed(saved, { status: 'removed' });
}

/** Stays detached when the branch is gone, has moved on or is checked out elsewhere. */
async function returnToBranch(worktree: Git, { branch, headCommit }: CheckoutPoint): Promise<string | undefined> {
  if (!branch || (await resolveCommit(worktree, `refs/heads/${branch}`)) !== headCommit) return undefined;
  await worktree.run(['switch', branch], { allowFailure: true });
  return currentBranchOf(worktree);
}

export async function restoreWorktree(
  home: WorktreeHome,
  taskId: string,
  environment: TaskEnvironment,
): Promise<TaskEnvironment> {
  if (!ownsWorktree(environment)) return environment;
  const snapshot = await readSnapshot(home, taskId, environment);
  const { origin, headCommit } = snapshot;
  const { repositoryRoot } = origin;
  if (!isSamePath((await inspectWorkspace(home, repositoryRoot)).repositoryRoot, repositoryRoot)) {
    throw new Error('原 Git 仓库已移动、删除或不再可用，暂时无法恢复工作树。');
  }
  const worktreePath = home.allocateWorktreePath(repositoryRoot, taskId);
  if (await entryAt(worktreePath)) throw new Error('工作树目标目录已存在，不能覆盖现有文件。');

  return addWorktree(home, { repositoryRoot, worktreePath, commit: headCommit, role: '恢复工作树' }, async () => {
    const worktree = home.git(worktreePath);
    const branch = await returnToBranch(worktree, snapshot);
    return {
      mode: 'worktree',
      ...origin,
      status: 'ready',
      managed: true,
      worktreePath,
      branch,
      headCommit,
      ...(await applySnapshotContents(snapshot, worktree)),
      snapshotPath: snapshot.path,
      createdAt: environment.createdAt ?? snapshot.createdAt,
      updatedAt: new Date().toISOString(),
    };
  });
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
