// The real git state of the repository that holds a task's workspace, and a few guarded changes to it.

import { resolve } from 'node:path';
import { errorMessage } from '../../contracts/errors.ts';
import {
  emptyReviewSnapshot,
  type GitCommitResult,
  type GitDiffRequest,
  type GitDiffResult,
  type GitPushResult,
  type GitReviewSnapshot,
  type GitSelection,
} from '../../contracts/git.ts';
import { type Git, type GitPolicy, GitRunner } from './git/git-runner.ts';
import { findRepositoryRoot } from './git/queries.ts';
import { isInside, realPath } from './paths.ts';
import { discardFiles, stageFiles, unstageFiles } from './review/file-actions.ts';
import { readFileDiff } from './review/file-diff.ts';
import { inspectRepository } from './review/inspection.ts';
import { withoutOwnPrograms } from './review/own-programs.ts';
import { commitStaged, pushCurrentBranch } from './review/publishing.ts';
import { UntrackedLineCounter } from './review/untracked-files.ts';

export { type Git, GitRunner, withoutOwnPrograms };

/**
 * Standard output and standard error count together towards this limit of 8 MiB (8 × 1024 × 1024
 * bytes).
 */
const MAX_GIT_OUTPUT = 8_388_608;

const REVIEW_POLICY: GitPolicy = {
  // A diff takes the index lock to refresh it, even where optional locks are off.
  settings: ['diff.autoRefreshIndex=false'],
  // Otherwise discarding `data[1].csv` also discards `data1.csv`.
  env: { GIT_LITERAL_PATHSPECS: '1' },
  maxBytes: MAX_GIT_OUTPUT,
  timeoutMs: 30_000,
  // The runner asks this after each chunk, so a huge diff ends the call early instead of filling
  // memory first. Exactly 8,388,608 bytes still pass; one more refuses.
  overflow: ({ stdout, stderr }, maxBytes) =>
    stdout + stderr > maxBytes ? 'Git 审查输出超过安全上限，请缩小范围或按文件查看。' : undefined,
  // Used only when git fails with nothing on standard error. The code is -1 when the process ended
  // without an exit code.
  silentFailure: (code) => `Git 操作失败（退出码 ${code}）。`,
};

/**
 * Each call looks the repository up again, so nothing about a workspace is remembered between
 * calls. The two reading methods pass their git through `withoutOwnPrograms`; the changing ones
 * use it as bound. Apart from `inspect`, the methods throw when there is no repository.
 */
export class GitReviewService {
  private readonly runner: GitRunner;
  /**
   * One counter serves every `inspect` of this service, whichever workspace is asked about.
   */
  private readonly lineCounter = new UntrackedLineCounter();

  /**
   * A missing or blank path falls back to `git`. The runner gets no stop signal here, so a call
   * that hangs ends by the 30 second limit.
   */
  constructor({ gitPath }: { gitPath?: string } = {}) {
    this.runner = new GitRunner(gitPath, REVIEW_POLICY);
  }

  /** Problems of the repository or of the scope come back in `error`. */
  async inspect(workspacePath: string, selection: GitSelection = {}): Promise<GitReviewSnapshot> {
    // Doubles as the answer for a folder outside any repository, which is no error, and as the
    // base that later results are spread over.
    const empty = emptyReviewSnapshot(resolve(workspacePath), selection.scope ?? 'unstaged');
    let git: Git | undefined;
    try {
      git = await this.repository(workspacePath);
      // Skipped without a repository. It stands inside the `try` so that its failure, too, becomes
      // the snapshot's `error`.
      git &&= await withoutOwnPrograms(git);
    } catch (error) {
      return { ...empty, error: errorMessage(error) };
    }
    if (!git) return empty;
    const place = { isRepository: true, workspacePath: await realPath(workspacePath), repositoryRoot: git.folder };
    // The order matters: what the inspection returns wins over `place`, and both win over the
    // empty defaults.
    return { ...empty, ...place, ...(await inspectRepository(git, selection, this.lineCounter)) };
  }

  async readDiff(workspacePath: string, request: GitDiffRequest): Promise<GitDiffResult> {
    return readFileDiff(await withoutOwnPrograms(await this.requireRepository(workspacePath)), request);
  }

  async stage(workspacePath: string, paths: string[]): Promise<void> {
    await stageFiles(await this.requireRepository(workspacePath), paths);
  }

  async unstage(workspacePath: string, paths: string[]): Promise<void> {
    await unstageFiles(await this.requireRepository(workspacePath), paths);
  }

  async discardUnstaged(workspacePath: string, paths: string[]): Promise<void> {
    await discardFiles(await this.requireRepository(workspacePath), paths);
  }

  async commit(workspacePath: string, message: string): Promise<GitCommitResult> {
    return commitStaged(await this.requireRepository(workspacePath), message);
  }

  async push(workspacePath: string): Promise<GitPushResult> {
    return pushCurrentBranch(await this.requireRepository(workspacePath));
  }

  /** Git in the repository's top folder; nothing when the workspace is in none. */
  private async repository(workspacePath: string): Promise<Git | undefined> {
    // The search starts in the workspace, but the git handed back is bound to the root, so
    // relative paths given to it count from the top folder.
    const root = await findRepositoryRoot(this.runner.git(workspacePath));
    if (root === undefined) return undefined;
    // Compares the real location, since a workspace reached through a symbolic link can look
    // outside the root by its path alone.
    if (!isInside(root, await realPath(workspacePath))) throw new Error('任务工作区不在检测到的 Git 仓库内。');
    return this.runner.git(root);
  }

  private async requireRepository(workspacePath: string): Promise<Git> {
    const git = await this.repository(workspacePath);
    if (!git) throw new Error('当前任务工作区不是 Git 仓库。');
    return git;
  }
}
