// The git state of a project folder, and of a task's worktree.

import { relative } from 'node:path';
import type { GitBranch, GitWorkspaceInfo, GitWorktree } from '../../../contracts/environments.ts';
import { errorCode, errorMessage } from '../../../contracts/errors.ts';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { throwIfAborted } from '../../base/time-limit.ts';
import type { Git } from '../git/git-runner.ts';
import { currentBranchOf, findRepositoryRoot, headCommitOf, readStatus } from '../git/queries.ts';
import { entryAt, isInside, isSamePath, realPath, toGitPath } from '../paths.ts';
import { changed, type WorktreeHome } from './worktree-home.ts';

/**
 * Thrown by the search for unsaved work and stored as the record's error by refreshEnvironment, so
 * both show the same text.
 */
export const BROKEN_WORKTREE = '任务工作树已损坏或不再属于 Git 仓库。';

/**
 * ENOENT is taken to mean that there is no git to start; other errors keep their own message.
 */
const unavailableReason = (error: unknown) =>
  errorCode(error) === 'ENOENT' ? '未找到 Git，请先安装 Git。' : errorMessage(error);

async function listBranches(git: Git): Promise<GitBranch[]> {
  // NUL separates the fields because a ref name can't contain one. The last field is `*` for the
  // checked-out branch and a space for the others, hence the trim below.
  const listing = await git.read(['for-each-ref', '--format=%(refname:short)%00%(objectname)%00%(HEAD)', 'refs/heads']);
  return listing.split('\n').flatMap((line) => {
    const [name, commit = '', mark] = line.split('\0');
    // A repository without branches gives one empty line, which has no name and is dropped here.
    return name ? { name, commit, current: mark?.trim() === '*' } : [];
  });
}

async function listWorktrees(git: Git): Promise<GitWorktree[]> {
  const worktrees: GitWorktree[] = [];
  // In this format a `worktree` line opens an entry and the lines after it describe that entry, so
  // each attribute goes to the last one pushed.
  for (const line of (await git.read(['worktree', 'list', '--porcelain'])).split('\n')) {
    const [key = ''] = line.split(' ', 1);
    // Cuts after the first space only, so `worktree /a b` keeps the whole path `/a b`. A line
    // without a value yields its key: a bare `locked` is stored as 'locked', which still reads as
    // true.
    const value = line.slice(key.length + 1) || key;
    const open = worktrees.at(-1);
    if (key === 'worktree') worktrees.push({ path: value, detached: false });
    else if (!open) continue;
    else if (key === 'HEAD') open.head = value;
    else if (key === 'branch') open.branch = value.replace(/^refs\/heads\//, '');
    else if (key === 'detached') open.detached = true;
    else if (key === 'locked' || key === 'prunable') open[key] = value;
  }
  return worktrees;
}

/** A missing git and a folder outside any repository are answers, not failures. */
export async function inspectWorkspace(home: WorktreeHome, folder: string): Promise<GitWorkspaceInfo> {
  const sourcePath = await realPath(folder);
  const plain = { sourcePath, isRepository: false, detached: false, dirty: false, changedFiles: 0 };
  const info: GitWorkspaceInfo = { gitAvailable: true, ...plain, branches: [], worktrees: [] };
  try {
    // Asked first and on its own, so that a git that doesn't run is told apart from a folder that
    // is no repository.
    info.gitVersion = (await home.runner.run(['--version'])).stdout.toString().trim();
  } catch (error) {
    return { ...info, gitAvailable: false, error: unavailableReason(error) };
  }
  let repositoryRoot: string | undefined;
  try {
    repositoryRoot = await findRepositoryRoot(home.git(sourcePath));
  } catch (error) {
    // Git runs but could not answer, so `gitAvailable` stays true beside the error. An undefined
    // root, below, is a plain folder and carries no error.
    return { ...info, error: errorMessage(error) };
  }
  if (repositoryRoot === undefined) return info;
  // Unlike the cases above this one throws: the subpath worked out below would otherwise lead out
  // of the repository.
  if (!isInside(repositoryRoot, sourcePath)) throw new Error('所选工作区不在检测到的 Git 仓库内。');

  const git = home.git(repositoryRoot);
  const [headCommit, branch, status, branches, worktrees] = await Promise.all([
    headCommitOf(git),
    currentBranchOf(git),
    readStatus(git),
    listBranches(git),
    listWorktrees(git),
  ]);
  // A rename counts as two changed files, its old and its new path: one edit and one rename make 2
  // + 1 = 3. At the top of the repository the relative path is empty and the subpath becomes
  // undefined.
  return {
    ...info,
    isRepository: true,
    repositoryRoot,
    repositorySubpath: toGitPath(relative(repositoryRoot, sourcePath)) || undefined,
    branch,
    headCommit,
    detached: !branch,
    dirty: status.length > 0,
    changedFiles: status.length + status.filter(({ oldPath }) => oldPath).length,
    branches,
    worktrees,
  };
}

export interface CheckoutPoint {
  /** Absent when detached. */
  branch?: string;
  /**
   * Required, so a checkout without any commit yet has no point at all.
   */
  headCommit: string;
}

/** Nothing when the folder is no checkout of its own any more: git would then answer for a repository around it. */
export async function checkoutPointOf(git: Git): Promise<CheckoutPoint | undefined> {
  const [root, headCommit, branch] = await Promise.all([
    findRepositoryRoot(git),
    headCommitOf(git),
    currentBranchOf(git),
  ]);
  // The folder's real path is compared, so a worktree reached through a link still counts as its
  // own root.
  return headCommit && isSamePath(root, await realPath(git.folder)) ? { branch, headCommit } : undefined;
}

/**
 * Puts what it finds on disk into the record's status; a git failure becomes 'failed' with a
 * reason instead of an exception.
 */
export async function refreshEnvironment(home: WorktreeHome, environment: TaskEnvironment): Promise<TaskEnvironment> {
  // What git can't tell any more would be stored as a broken worktree.
  throwIfAborted(home.stopped);
  const { mode, worktreePath, snapshotPath, error } = environment;
  // `changed` clears the error unless the changes name it, so a local environment's error is
  // passed back in to survive.
  if (mode === 'local') return changed(environment, { status: 'local', error });
  try {
    // With the folder gone, a snapshot path decides between 'removed', which has something to go
    // back to, and 'missing'.
    if (!worktreePath || !(await entryAt(worktreePath))) {
      return changed(environment, {
        status: snapshotPath ? 'removed' : 'missing',
        error: '任务工作树目录当前不存在。',
      });
    }
    const point = await checkoutPointOf(home.git(worktreePath));
    // The point always has a `branch` key, so a checkout that is now detached overwrites the
    // branch recorded earlier with undefined.
    return changed(environment, point ? { status: 'ready', ...point } : { status: 'failed', error: BROKEN_WORKTREE });
  } catch (failure) {
    return changed(environment, { status: 'failed', error: unavailableReason(failure) });
  }
}
