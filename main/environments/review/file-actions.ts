// Staging, unstaging and discarding chosen files.

import { unlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitReviewFile } from '../../../contracts/git.ts';
import type { Git } from '../git/git-runner.ts';
import { headCommitOf, readStatus } from '../git/queries.ts';
import { entryAt, isInside } from '../paths.ts';
import { safePaths } from './review-paths.ts';
import { pathsOfFile } from './scopes.ts';

async function filesMarked(git: Git, mark: 'staged' | 'unstaged'): Promise<Map<string, GitReviewFile>> {
  const files = (await readStatus(git)).filter((file) => file[mark]);
  return new Map(files.map((file) => [file.path, file]));
}

export async function stageFiles(git: Git, candidates: string[]): Promise<void> {
  await git.run(['add', '-A', '--', ...safePaths(git.folder, candidates)]);
}

export async function unstageFiles(git: Git, candidates: string[]): Promise<void> {
  const chosen = safePaths(git.folder, candidates);
  const [head, staged] = await Promise.all([headCommitOf(git), filesMarked(git, 'staged')]);
  const paths = chosen.flatMap((path) => {
    const file = staged.get(path);
    return file ? pathsOfFile(file) : path;
  });
  // `--force` lets go of a file that was edited after it was staged; `--cached` leaves it on disk.
  const command = head ? ['restore', '--staged'] : ['rm', '--cached', '--force', '--ignore-unmatch'];
  await git.run([...command, '--', ...paths]);
}

async function assertDeletable(root: string, path: string): Promise<void> {
  if (!isInside(root, join(root, path))) throw new Error('待删除文件超出仓库边界。');
  const entry = await entryAt(join(root, path));
  if (!entry?.isFile() && !entry?.isSymbolicLink()) throw new Error(`未跟踪目标不是普通文件：${path}`);
}

/** The whole choice is checked before the first file goes. */
export async function discardFiles(git: Git, candidates: string[]): Promise<void> {
  const paths = safePaths(git.folder, candidates);
  const unstaged = await filesMarked(git, 'unstaged');
  const files: GitReviewFile[] = [];
  for (const path of paths) {
    const file = unstaged.get(path);
    if (!file) throw new Error(`文件已不在未暂存范围：${path}`);
    if (file.untracked) await assertDeletable(git.folder, path);
    files.push(file);
  }
  for (const { path, untracked } of files) {
    if (untracked) await unlink(join(git.folder, path));
    else await git.run(['restore', '--worktree', '--', path]);
  }
}
