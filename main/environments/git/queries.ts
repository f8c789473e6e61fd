// What both git services ask of a repository.

import { join, resolve } from 'node:path';
import type { GitReviewFile } from '../../../contracts/git.ts';
import { entryAt, realPath } from '../paths.ts';
import type { Git } from './git-runner.ts';
import { parsePorcelain } from './listings.ts';

/** A plain unified diff, whatever the user's settings say about outside diff programs, colours and prefixes. */
export const PLAIN_DIFF = ['-U3', '--no-ext-diff', '--no-color', '--src-prefix=a/', '--dst-prefix=b/'];

/**
 * The real path of the top folder; nothing outside a repository. Git refuses a repository of another owner, as network
 * shares and external disks often are. That is an error, whose words name the command that lets the user trust the folder.
 */
export async function findRepositoryRoot(git: Git): Promise<string | undefined> {
  const { code, stdout, stderr } = await git.run(['rev-parse', '--show-toplevel'], { allowFailure: true });
  if (code !== 0 && stderr.includes('safe.directory')) throw new Error(stderr);
  return code === 0 ? realPath(stdout.toString().replace(/\n$/, '')) : undefined;
}

export const headCommitOf = (git: Git) => git.tryRead(['rev-parse', '--verify', 'HEAD']);

export async function currentBranchOf(git: Git): Promise<string | undefined> {
  // `--short` would answer "heads/main" where a tag has the branch's name.
  return (await git.tryRead(['symbolic-ref', '--quiet', 'HEAD']))?.replace(/^refs\/heads\//, '');
}

/** The commit that a ref names. */
export async function resolveCommit(git: Git, ref: string): Promise<string | undefined> {
  return ref.startsWith('-') ? undefined : git.tryRead(['rev-parse', '--verify', `${ref}^{commit}`]);
}

/** Where git keeps a file of its own for this checkout. */
export async function gitPath(git: Git, name: string): Promise<string> {
  const { stdout } = await git.run(['rev-parse', '--git-path', name]);
  return resolve(git.folder, stdout.toString().replace(/\n$/, ''));
}

/** What git keeps while a merge, rebase, cherry-pick or revert waits for the user. */
const UNFINISHED_MARKS = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REVERT_HEAD', 'rebase-merge', 'rebase-apply', 'sequencer'];

export async function hasUnfinishedOperation(git: Git): Promise<boolean> {
  const [gitFolder, unmerged] = await Promise.all([gitPath(git, '.'), git.run(['ls-files', '--unmerged', '-z'])]);
  const marks = await Promise.all(UNFINISHED_MARKS.map((name) => entryAt(join(gitFolder, name))));
  return marks.some(Boolean) || unmerged.stdout.length > 0;
}

/** Git lists no folders, except an untracked repository inside this one. */
export const isNestedRepository = (listedPath: string) => listedPath.endsWith('/');

/** Every changed and untracked file. A nested repository is no change of this one. */
export async function readStatus(git: Git): Promise<GitReviewFile[]> {
  const args = ['status', '--porcelain=v1', '-z', '--untracked-files=all'];
  const { stdout } = await git.run(args, { comparesFiles: true });
  return parsePorcelain(stdout.toString()).filter(({ path }) => !isNestedRepository(path));
}
