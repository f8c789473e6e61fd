// Commit and push. Both run without the repository's hooks: no script that the user can't see gets their rights.

import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { type GitCommitResult, type GitPushResult, MAX_COMMIT_SUBJECT_CHARS } from '../../../contracts/git.ts';
import { trimmedText } from '../../../contracts/values.ts';
import type { Git, GitRunResult } from '../git/git-runner.ts';
import { currentBranchOf } from '../git/queries.ts';
import { isSamePath, toGitPath } from '../paths.ts';
import { upstreamOf } from './branch-state.ts';

const COMMIT_TIMEOUT_MS = 120_000;
const PUSH_TIMEOUT_MS = 180_000;
const HOOKS_PREFIX = 'quillfen-disabled-git-hooks-';

async function removeHooksFolder(folder: string): Promise<void> {
  if (!isSamePath(dirname(folder), tmpdir()) || !basename(folder).startsWith(HOOKS_PREFIX)) {
    throw new Error('拒绝清理意外的 Git hooks 临时目录。');
  }
  // It may no longer be empty: the LFS filter installs its hooks wherever `core.hooksPath` points.
  await rm(folder, { recursive: true });
}

async function withDisabledHooks(git: Git, args: string[], timeoutMs: number): Promise<GitRunResult> {
  const folder = await mkdtemp(join(tmpdir(), HOOKS_PREFIX));
  try {
    return await git.run(['-c', `core.hooksPath=${toGitPath(folder)}`, ...args], { timeoutMs });
  } finally {
    await removeHooksFolder(folder);
  }
}

export async function commitStaged(git: Git, message: string): Promise<GitCommitResult> {
  const subject = trimmedText(message);
  if (!subject || subject.length > MAX_COMMIT_SUBJECT_CHARS || /[\0\r\n]/.test(subject)) {
    throw new Error('提交说明应为 1–500 个字符的单行文本。');
  }
  const staged = await git.run(['diff', '--cached', '--quiet'], { allowFailure: true });
  if (staged.code === 0) throw new Error('暂存区没有可提交的变更。');
  const args = ['-c', 'commit.gpgSign=false', 'commit', '--no-verify', '-m', subject];
  await withDisabledHooks(git, args, COMMIT_TIMEOUT_MS);
  const hash = await git.read(['rev-parse', 'HEAD']);
  return { hash, shortHash: hash.slice(0, 8), subject };
}

/** LFS uploads in a hook. With hooks off, the remote would get pointers without their content. */
async function pushLargeFiles(git: Git, remote: string, branch: string): Promise<void> {
  const listed = await git.run(['ls-files', '--', ':(attr:filter=lfs)'], { env: { GIT_LITERAL_PATHSPECS: '0' } });
  if (listed.stdout.length > 0) await git.run(['lfs', 'push', '--', remote, branch], { timeoutMs: PUSH_TIMEOUT_MS });
}

export async function pushCurrentBranch(git: Git): Promise<GitPushResult> {
  const branch = await currentBranchOf(git);
  if (!branch) throw new Error('Detached HEAD 不能直接推送；请先创建或切换到分支。');
  const upstream = await upstreamOf(git);
  if (!upstream) throw new Error('当前分支没有 upstream。请先在可见终端中确认远程与目标分支并设置 upstream。');

  // Named in full: what a plain push sends, and where to, depends on the user's settings.
  const format = '--format=%(upstream:remotename)%00%(upstream:remoteref)';
  const [remote = '', ref = ''] = (await git.read(['for-each-ref', format, `refs/heads/${branch}`])).split('\0');
  if (remote !== '.') await pushLargeFiles(git, remote, branch);
  const { stdout, stderr } = await withDisabledHooks(git, ['push', '--', remote, `HEAD:${ref}`], PUSH_TIMEOUT_MS);
  return { branch, upstream, output: [stdout.toString().trim(), stderr].filter(Boolean).join('\n') };
}
