// Whether a worktree, or its snapshot, holds work that exists nowhere else.

import type { TaskEnvironment } from '../../../contracts/task.ts';
import { entryAt } from '../paths.ts';
import { carriedPaths, changedSubmodules, localCopyCandidates, uncommittedPatch } from './carried-files.ts';
import { counterpartOf } from './file-copies.ts';
import { descriptionPath, readSnapshot, savedFiles } from './snapshots.ts';
import { checkoutPointOf } from './workspace-info.ts';
import { isManagedWorktree, type ManagedWorktree, type WorktreeHome } from './worktree-home.ts';

async function hasOwnFiles(folder: string, paths: string[], { repositoryRoot }: ManagedWorktree): Promise<boolean> {
  for (const path of paths) if ((await counterpartOf(folder, repositoryRoot, path)) !== 'same') return true;
  return false;
}

/** Commits that were made while detached, and that no branch or tag holds. */
async function hasOwnCommits(home: WorktreeHome, headCommit: string, environment: ManagedWorktree): Promise<boolean> {
  if (headCommit === environment.baseCommit) return false;
  const args = ['for-each-ref', '--count=1', '--contains', headCommit, 'refs/heads', 'refs/remotes', 'refs/tags'];
  return (await home.git(environment.repositoryRoot).tryRead(args)) === '';
}

async function worktreeHoldsWork(home: WorktreeHome, environment: ManagedWorktree): Promise<boolean> {
  const worktree = home.git(environment.worktreePath);
  const point = await checkoutPointOf(worktree);
  // Of a broken worktree nobody can say what is saved elsewhere.
  if (!point) return true;
  const [patch, submodules, carried] = await Promise.all([
    uncommittedPatch(worktree),
    changedSubmodules(worktree),
    localCopyCandidates(worktree),
  ]);
  return (
    [patch, submodules, carried.nestedRepositories, carried.undecodableNames].some(({ length }) => length > 0) ||
    (await hasOwnFiles(worktree.folder, carriedPaths(carried), environment)) ||
    hasOwnCommits(home, point.headCommit, environment)
  );
}

async function snapshotHoldsWork(home: WorktreeHome, taskId: string, environment: ManagedWorktree): Promise<boolean> {
  if (!(await entryAt(descriptionPath(home, taskId, environment)))) return false;
  const snapshot = await readSnapshot(home, taskId, environment);
  return (
    snapshot.patchFile !== undefined ||
    (await hasOwnFiles(snapshot.filesDirectory ?? '', await savedFiles(snapshot), environment)) ||
    hasOwnCommits(home, snapshot.headCommit, environment)
  );
}

export async function holdsUnsavedWork(
  home: WorktreeHome,
  taskId: string,
  environment: TaskEnvironment,
): Promise<boolean> {
  if (!isManagedWorktree(environment)) return false;
  const isOnDisk = await entryAt(environment.worktreePath);
  return isOnDisk ? worktreeHoldsWork(home, environment) : snapshotHoldsWork(home, taskId, environment);
}
