// Where managed worktrees and their snapshots live.

import { mkdir } from 'node:fs/promises';
import { basename, join, posix, resolve } from 'node:path';
import type { TaskEnvironment } from '../../../contracts/task.ts';
import { type Git, type GitPolicy, GitRunner, type GitRunResult } from '../git/git-runner.ts';
import { assertInside, toGitPath } from '../paths.ts';

const MAX_GIT_OUTPUT_BYTES = 67_108_864;
const MAX_REPOSITORY_NAME_CHARS = 48;
const MAX_TASK_SEGMENT_CHARS = 20;

/** No time-out: a checkout takes as long as the repository is large. No literal pathspecs: `stash` needs its own. */
const WORKTREE_POLICY: GitPolicy = {
  maxBytes: MAX_GIT_OUTPUT_BYTES,
  overflow({ stdout, stderr }, maxBytes) {
    if (stdout > maxBytes) return 'Git 输出过大，操作已停止。';
    return stderr > maxBytes ? 'Git 错误输出过大，操作已停止。' : undefined;
  },
  silentFailure: (code) => `Git 命令失败（退出码 ${code}）。`,
};

export interface WorktreeOptions {
  managedRoot: string;
  snapshotRoot: string;
  /** Where each change of a worktree leaves a note until it is complete. */
  noteRoot: string;
  gitPath?: string;
}

export type ManagedWorktree = TaskEnvironment & { worktreePath: string; repositoryRoot: string };

export const ownsWorktree = ({ mode, managed }: TaskEnvironment) => mode === 'worktree' && managed;

export function isManagedWorktree(environment: TaskEnvironment): environment is ManagedWorktree {
  return ownsWorktree(environment) && Boolean(environment.worktreePath && environment.repositoryRoot);
}

/** The task whose environment is to change. */
export interface WorktreeTask {
  taskId: string;
  environment: TaskEnvironment;
  /** The files that the task has made or changed, below its workspace. They travel even when git ignores them. */
  ownPaths: readonly string[];
}

/** The same files as git names them, from the top of the repository. */
export function ownPathsIn({ ownPaths }: Pick<WorktreeTask, 'ownPaths'>, repositorySubpath = ''): string[] {
  return ownPaths.map((path) => posix.join(repositorySubpath, toGitPath(path)));
}

export function countedHandoff({ handoffCount = 0 }: TaskEnvironment): Partial<TaskEnvironment> {
  return { handoffCount: handoffCount + 1, lastHandoffAt: new Date().toISOString() };
}

/** The record with these changes, dated now and without its earlier error. */
export function changed<Record extends TaskEnvironment>(
  environment: Record,
  changes: Partial<TaskEnvironment>,
): Record {
  return { ...environment, error: undefined, updatedAt: new Date().toISOString(), ...changes };
}

export function taskSegment(taskId: string): string {
  const segment = taskId.toLowerCase().replace(/[^a-z0-9-]/g, '');
  if (!segment) throw new Error('任务标识无效，不能创建工作树。');
  return segment.slice(0, MAX_TASK_SEGMENT_CHARS);
}

export class WorktreeHome {
  readonly managedRoot: string;
  readonly snapshotRoot: string;
  readonly noteRoot: string;
  readonly runner: GitRunner;
  private readonly stopper = new AbortController();

  constructor({ managedRoot, snapshotRoot, noteRoot, gitPath }: WorktreeOptions) {
    this.managedRoot = resolve(managedRoot);
    this.snapshotRoot = resolve(snapshotRoot);
    this.noteRoot = resolve(noteRoot);
    this.runner = new GitRunner(gitPath, WORKTREE_POLICY, this.stopper.signal);
  }

  /** Once stopped, nothing is changed any more, and nothing undone: that is left to the next start. */
  get stopped(): AbortSignal {
    return this.stopper.signal;
  }

  stop(): void {
    this.stopper.abort();
  }

  git(folder: string): Git {
    return this.runner.git(folder);
  }

  async createRoots(): Promise<void> {
    await Promise.all(
      [this.managedRoot, this.snapshotRoot, this.noteRoot].map((root) => mkdir(root, { recursive: true })),
    );
  }

  /** The same task always gets the same folder for the same repository. */
  allocateWorktreePath(repositoryRoot: string, taskId: string): string {
    const letters = Array.from(basename(repositoryRoot).replace(/[^\p{L}\p{N}._-]+/gu, '-'));
    const name = letters.slice(0, MAX_REPOSITORY_NAME_CHARS).join('') || 'project';
    return assertInside(this.managedRoot, join(this.managedRoot, `${name}-${taskSegment(taskId)}`), '托管工作树');
  }

  snapshotDirectory(taskId: string): string {
    return assertInside(this.snapshotRoot, join(this.snapshotRoot, taskSegment(taskId)), '工作树快照');
  }

  /**
   * Removes the folder and git's entry for it; git may fail. Never `worktree prune`, which also breaks those of the
   * user's own worktrees that lie on an unplugged disk. Given twice, the force also overcomes git's lock on a worktree
   * that is still being made.
   */
  removeWorktree(repositoryRoot: string, folder: string, role: string, force = ['--force']): Promise<GitRunResult> {
    const args = ['worktree', 'remove', ...force, assertInside(this.managedRoot, folder, role)];
    return this.git(repositoryRoot).run(args, { allowFailure: true });
  }
}
