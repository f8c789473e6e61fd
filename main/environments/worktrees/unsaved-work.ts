// What a worktree, or its snapshot, holds that exists nowhere else.

import { join } from 'node:path';
import type { UnsavedWork } from '../../../contracts/environments.ts';
import { distinct } from '../../../contracts/values.ts';
import { parseNumstat } from '../git/listings.ts';
import { entryAt } from '../paths.ts';
import { carriedPaths, changedSubmodules, localCopyCandidates, trackedChanges } from './carried-files.ts';
import { compareFiles } from './file-copies.ts';
import { descriptionPath, readSnapshot, type Snapshot, savedFiles } from './snapshots.ts';
import { BROKEN_WORKTREE, checkoutPointOf } from './workspace-info.ts';
import {
  isManagedWorktree,
  type ManagedWorktree,
  ownPathsIn,
  type WorktreeHome,
  type WorktreeTask,
} from './worktree-home.ts';

/**
 * Limits just the names handed out, not the count: with 20 files the answer has 8 names and a
 * `fileCount` of 20.
 */
const MAX_FILE_NAMES = 8;

/**
 * The first two hold paths as git names them, from the top of the repository; `commitCount` covers
 * what no ref of the project reaches.
 */
interface FoundWork {
  files: string[];
  /** A deletion is work too, but nothing that could be lost. */
  deletions: string[];
  commitCount: number;
}

/**
 * One shared object for both early returns, so a caller must not change its arrays in place.
 */
const NOTHING: FoundWork = { files: [], deletions: [], commitCount: 0 };

/** Edits that were only copied in from the project are still there. */
async function withoutCounterpart(folder: string, paths: string[], repositoryRoot: string): Promise<string[]> {
  // Just the groups `none` and `other` count as work; a path that compareFiles puts elsewhere is
  // taken to be still in the project. Sorting comes after the merge, so the two groups end up in
  // one order.
  const { none, other } = await compareFiles(folder, repositoryRoot, paths);
  return [...none, ...other].toSorted();
}

/**
 * A deletion counts as long as the project still has the path; once it is gone there too, nothing
 * sets the two apart. Promise.all keeps the order of its input, which is what lets `index` pair
 * each path with its answer.
 */
async function stillInProject(paths: string[], repositoryRoot: string): Promise<string[]> {
  const found = await Promise.all(paths.map((path) => entryAt(join(repositoryRoot, path))));
  return paths.filter((_, index) => found[index]);
}

async function countOwnCommits(home: WorktreeHome, commit: string, { repositoryRoot }: ManagedWorktree) {
  // Counts commits reachable from `commit` but from no branch, remote branch, tag or HEAD of the
  // project. Two commits on a detached worktree give 2, and 0 as soon as a branch points at them.
  // It has to run in the project's folder: in the worktree, HEAD would be the commit itself and
  // the count always 0.
  const args = ['rev-list', '--count', commit, '--not', 'HEAD', '--branches', '--remotes', '--tags'];
  return Number(await home.git(repositoryRoot).read(args));
}

async function workInWorktree(home: WorktreeHome, task: WorktreeTask, environment: ManagedWorktree) {
  const { repositoryRoot, repositorySubpath, worktreePath } = environment;
  const worktree = home.git(worktreePath);
  const point = await checkoutPointOf(worktree);
  // Without this stop, git could answer for a repository around the folder, and its changes would
  // pass for the task's. The error reaches the caller of inspectUnsavedWork, while
  // holdsUnsavedWork turns it into true.
  if (!point) throw new Error(BROKEN_WORKTREE);
  const [{ edited, deleted }, submodules, carried] = await Promise.all([
    trackedChanges(worktree),
    changedSubmodules(worktree),
    localCopyCandidates(worktree, ownPathsIn(task, repositorySubpath)),
  ]);
  // Distinct, so that a path named by both lists is compared and counted once.
  const copied = distinct([...edited, ...carriedPaths(carried)]);
  // Edited and carried files are dropped when the project has the same; submodules, nested
  // repositories and undecodable names go in without that comparison.
  return {
    files: [
      ...(await withoutCounterpart(worktreePath, copied, repositoryRoot)),
      ...submodules,
      ...carried.nestedRepositories,
      ...carried.undecodableNames,
    ],
    deletions: await stillInProject(deleted, repositoryRoot),
    commitCount: await countOwnCommits(home, point.headCommit, environment),
  };
}

async function patchedFiles(home: WorktreeHome, { patchFile }: Snapshot, repositoryRoot: string): Promise<string[]> {
  if (!patchFile) return [];
  // With `--numstat`, git only lists what the patch touches and applies nothing; `-z` keeps
  // unusual file names unquoted.
  const { stdout } = await home.git(repositoryRoot).run(['apply', '--numstat', '-z', patchFile]);
  return [...parseNumstat(stdout.toString()).keys()];
}

async function workInSnapshot(home: WorktreeHome, taskId: string, environment: ManagedWorktree): Promise<FoundWork> {
  // Without a description there is no snapshot to read, and the answer is nothing rather than an
  // error.
  if (!(await entryAt(descriptionPath(home, taskId, environment)))) return NOTHING;
  const { repositoryRoot } = environment;
  const snapshot = await readSnapshot(home, taskId, environment);
  const { filesDirectory = '', trackedDirectory = '' } = snapshot;
  const tracked = await savedFiles(trackedDirectory);
  const files = [
    ...(await withoutCounterpart(trackedDirectory, tracked, repositoryRoot)),
    ...(await withoutCounterpart(filesDirectory, await savedFiles(filesDirectory), repositoryRoot)),
  ];
  // Paths in the patch that have no saved copy. If the patch names a.md and b.md and the tracked
  // directory holds a.md, b.md remains and is taken for a deletion. With no tracked directory
  // these paths are reported as files instead, and no deletions are.
  const patchedOnly = (await patchedFiles(home, snapshot, repositoryRoot)).filter((path) => !tracked.includes(path));
  // An older snapshot has its edits only in the patch.
  return {
    files: trackedDirectory ? files : [...patchedOnly, ...files],
    deletions: trackedDirectory ? await stillInProject(patchedOnly, repositoryRoot) : [],
    commitCount: await countOwnCommits(home, snapshot.headCommit, environment),
  };
}

async function findUnsavedWork(home: WorktreeHome, task: WorktreeTask): Promise<FoundWork> {
  const { taskId, environment } = task;
  if (!isManagedWorktree(environment)) return NOTHING;
  // The folder wins over a snapshot: the snapshot is read only when the worktree is gone from
  // disk.
  const isOnDisk = await entryAt(environment.worktreePath);
  return isOnDisk ? workInWorktree(home, task, environment) : workInSnapshot(home, taskId, environment);
}

/** Fails when it can't be found out. */
export async function inspectUnsavedWork(home: WorktreeHome, task: WorktreeTask): Promise<UnsavedWork> {
  // Deletions are left out here, so this can report no files and no commits where holdsUnsavedWork
  // still says true.
  const { files, commitCount } = await findUnsavedWork(home, task);
  return { fileNames: files.slice(0, MAX_FILE_NAMES), fileCount: files.length, commitCount };
}

/** Of a broken worktree nobody can say what is saved elsewhere. */
export async function holdsUnsavedWork(home: WorktreeHome, task: WorktreeTask): Promise<boolean> {
  try {
    const { files, deletions, commitCount } = await findUnsavedWork(home, task);
    return files.length + deletions.length + commitCount > 0;
  } catch (error) {
    console.error('Failed to find out what a worktree holds', error);
    // Not knowing counts as holding work, since false would tell the caller that nothing can be
    // lost.
    return true;
  }
}
