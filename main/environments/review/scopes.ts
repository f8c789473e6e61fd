// The four scopes of a review: what each adds to a git command, and which files it holds.

import type { GitReviewFile, GitSelection } from '../../../contracts/git.ts';
import { trimmedText } from '../../../contracts/values.ts';
import type { Git } from '../git/git-runner.ts';
import { type LineCounts, parseNameStatus, parseNumstat } from '../git/listings.ts';
import { readStatus, resolveCommit } from '../git/queries.ts';

const MAX_REF_CHARS = 256;

export interface GitScopeArguments {
  command: 'diff' | 'show';
  prefix: string[];
  /** In the two scopes that git's status lists: the mark of their files. */
  mark?: 'staged' | 'unstaged';
  baseRef?: string;
  commit?: string;
}

async function validatedRef(git: Git, ref: string, label: string): Promise<string> {
  if (ref.length > MAX_REF_CHARS || ref.startsWith('-')) throw new Error(`${label}无效。`);
  const hash = await resolveCommit(git, ref);
  if (!hash) throw new Error(`${label}不存在：${ref}`);
  return hash;
}

export async function scopeArgs(git: Git, selection: GitSelection): Promise<GitScopeArguments> {
  const { scope = 'unstaged' } = selection;
  if (scope === 'unstaged') return { command: 'diff', prefix: [], mark: scope };
  if (scope === 'staged') return { command: 'diff', prefix: ['--cached'], mark: scope };
  if (scope === 'branch') {
    const baseRef = trimmedText(selection.baseRef);
    if (!baseRef) throw new Error('请选择用于比较的基础分支。');
    const mergeBase = await git.read(['merge-base', 'HEAD', await validatedRef(git, baseRef, '基础分支')]);
    return { command: 'diff', prefix: [`${mergeBase}..HEAD`], baseRef };
  }
  const ref = trimmedText(selection.commit);
  if (!ref) throw new Error('请选择要审查的提交。');
  const commit = await validatedRef(git, ref, '提交');
  // A merge would otherwise show only what neither side had, which is mostly nothing.
  return { command: 'show', prefix: ['--format=', '-m', '--first-parent', commit], commit };
}

async function listScope(git: Git, { command, prefix }: GitScopeArguments, format: string): Promise<string> {
  return (await git.run([command, ...prefix, format, '-z', '--find-renames'])).stdout.toString();
}

export async function diffFiles(git: Git, scope: GitScopeArguments): Promise<GitReviewFile[]> {
  const { mark } = scope;
  if (mark) return (await readStatus(git)).filter((file) => file[mark]);
  return parseNameStatus(await listScope(git, scope, '--name-status'));
}

/** The line counts of the scope's tracked files, by path. */
export async function metrics(git: Git, scope: GitScopeArguments): Promise<Map<string, LineCounts>> {
  return parseNumstat(await listScope(git, scope, '--numstat'));
}

/** Git sees a rename only when it is given both of its paths. */
export function pathsOfFile({ path, oldPath, status }: GitReviewFile): string[] {
  return status === 'renamed' && oldPath ? [oldPath, path] : [path];
}
