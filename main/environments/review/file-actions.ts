// Staging, unstaging and discarding chosen files.

import { unlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { GitReviewFile } from '../../../contracts/git.ts';
import type { Git } from '../git/git-runner.ts';
import { headCommitOf, readStatus } from '../git/queries.ts';
import { entryAt, isInside } from '../paths.ts';
import { safePaths } from './review-paths.ts';
import { pathsOfFile } from './scopes.ts';

const MAX_NAMED_FILES = 8;

async function filesMarked(git: Git, mark: 'staged' | 'unstaged'): Promise<Map<string, GitReviewFile>> {
  const files = (await readStatus(git)).filter((file) => file[mark]);
  return new Map(files.map((file) => [file.path, file]));
}

/** Git adds all of a choice or nothing, so a choice that it refuses is halved. Gives the files that can't be staged. */
async function stageWhatGoes(git: Git, paths: string[]): Promise<string[]> {
  const { code } = await git.run(['add', '-A', '--', ...paths], { allowFailure: true });
  if (code === 0) return [];
  if (paths.length === 1) return paths;
  const middle = Math.ceil(paths.length / 2);
  return [...(await stageWhatGoes(git, paths.slice(0, middle))), ...(await stageWhatGoes(git, paths.slice(middle)))];
}

/** One file that has gone, or whose name is no Unicode, doesn't keep the others from being staged. */
export async function stageFiles(git: Git, candidates: string[]): Promise<void> {
  const paths = safePaths(git.folder, candidates);
  const refused = await stageWhatGoes(git, paths);
  if (refused.length === 0) return;
  // Where nothing goes, git's own words tell why.
  if (refused.length === paths.length) await git.run(['add', '-A', '--', ...paths]);
  const named = refused.slice(0, MAX_NAMED_FILES).join('、');
  const more = refused.length > MAX_NAMED_FILES ? ` 等 ${refused.length} 个文件` : '';
  throw new Error(`无法暂存：${named}${more}。其余文件已暂存。`);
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
