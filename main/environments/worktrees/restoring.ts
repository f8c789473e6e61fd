// Making a managed worktree again, from its snapshot or from the last commit that is known of it.

import type { TaskEnvironment } from '../../../contracts/task.ts';
import type { Git } from '../git/git-runner.ts';
import { currentBranchOf, resolveCommit } from '../git/queries.ts';
import { entryAt, isSamePath } from '../paths.ts';
import { changeUnderNote, type StoreRecord } from './change-note.ts';
import { addWorktree, creation } from './creation.ts';
import { applySnapshotContents, descriptionPath, readSnapshot } from './snapshots.ts';
import { type CheckoutPoint, inspectWorkspace } from './workspace-info.ts';
import { ownsWorktree, type WorktreeHome, type WorktreeTask } from './worktree-home.ts';

/** Stays detached when the branch is gone, has moved on or is checked out elsewhere. */
async function returnToBranch(worktree: Git, { branch, headCommit }: CheckoutPoint): Promise<string | undefined> {
  // A branch that is gone resolves to nothing and so never equals the commit. One that has gained
  // a commit differs too, and switching to it would put the saved changes on another base.
  if (!branch || (await resolveCommit(worktree, `refs/heads/${branch}`)) !== headCommit) return undefined;
  // Git refuses a branch that another worktree has checked out. That failure is let pass, and the
  // next line reads which branch the worktree is really on.
  await worktree.run(['switch', branch], { allowFailure: true });
  return currentBranchOf(worktree);
}

/** What a worktree is made of again: its snapshot or, without one, the last commit that is known of it. */
async function findRemains(home: WorktreeHome, taskId: string, environment: TaskEnvironment) {
  // Once a description exists, an unreadable one throws. Falling through to the bare commit would
  // quietly leave the saved changes out.
  if (await entryAt(descriptionPath(home, taskId, environment))) {
    const snapshot = await readSnapshot(home, taskId, environment);
    return { snapshot, origin: snapshot.origin, point: snapshot };
  }
  const { repositoryRoot, branch, headCommit, baseCommit } = environment;
  if (!repositoryRoot) throw new Error('原 Git 仓库未知，无法恢复工作树。');
  const repository = home.git(repositoryRoot);
  // The head comes first, the base only when the head no longer resolves. The old branch name is
  // then paired with the base commit, and `returnToBranch` takes the branch only if it stands
  // exactly there.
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
  // No worktree to make again, so the record is stored as it is.
  if (!ownsWorktree(environment)) return store(environment);
  const { snapshot, origin, point } = await findRemains(home, taskId, environment);
  const { sourceWorkspacePath, repositoryRoot, repositorySubpath, baseRef, baseCommit, includeLocalChanges } = origin;
  const { headCommit } = point;
  const found = await inspectWorkspace(home, repositoryRoot);
  if (!isSamePath(found.repositoryRoot, repositoryRoot)) {
    throw new Error(found.error ?? '原 Git 仓库已移动、删除或不再可用，暂时无法恢复工作树。');
  }
  const worktreePath = home.allocateWorktreePath(repositoryRoot, taskId);
  if (await entryAt(worktreePath)) throw new Error('工作树目标目录已存在，不能覆盖现有文件。');

  // After a crash, recovery takes the new record as stored if its `updatedAt` is later than this
  // date, and otherwise undoes the creation. The record built below therefore needs a fresh
  // `updatedAt`.
  const note = { kind: 'creation', taskId, recordDate: environment.updatedAt, repositoryRoot, worktreePath } as const;
  const steps = async (): Promise<TaskEnvironment> => {
    const worktree = await addWorktree(home, repositoryRoot, worktreePath, headCommit, repositorySubpath);
    // Before the contents are applied, so that the switch doesn't meet the snapshot's changes.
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
