// Worktrees that the application makes for tasks, so that the agent's changes stay apart from the user's checkout.

import { join, resolve } from 'node:path';
import type { GitWorkspaceInfo } from '../../contracts/environments.ts';
import type { TaskEnvironment } from '../../contracts/task.ts';
import { assertInside } from './paths.ts';
import { archiveWorktree, destroyWorktree, restoreWorktree } from './worktrees/archiving.ts';
import { createBranch, createManagedWorktree, type WorktreeRequest } from './worktrees/creation.ts';
import { handoffToLocal, handoffToWorktree } from './worktrees/handoff.ts';
import { deleteSnapshot } from './worktrees/snapshots.ts';
import { holdsUnsavedWork } from './worktrees/unsaved-work.ts';
import { inspectWorkspace, refreshEnvironment } from './worktrees/workspace-info.ts';
import { WorktreeHome, type WorktreeOptions } from './worktrees/worktree-home.ts';

export { ownsWorktree } from './worktrees/worktree-home.ts';

/** Where a task's files, tools, reviews and terminal work. */
export function taskEnvironmentWorkspacePath(environment: TaskEnvironment): string {
  const { mode, worktreePath, sourceWorkspacePath, repositorySubpath = '' } = environment;
  if (mode === 'local' || !worktreePath) return resolve(sourceWorkspacePath);
  return assertInside(worktreePath, join(worktreePath, repositorySubpath), '任务工作区');
}

/** Keeps no record: each operation gives the environment that its caller stores. */
export class GitWorktreeService {
  private readonly home: WorktreeHome;

  constructor(options: WorktreeOptions) {
    this.home = new WorktreeHome(options);
  }

  initialize(): Promise<void> {
    return this.home.createRoots();
  }

  inspect(folder: string): Promise<GitWorkspaceInfo> {
    return inspectWorkspace(this.home, folder);
  }

  /** Never fails: what is wrong becomes the status and the error of the record. */
  refresh(environment: TaskEnvironment): Promise<TaskEnvironment> {
    return refreshEnvironment(this.home, environment);
  }

  createManagedWorktree(request: WorktreeRequest): Promise<TaskEnvironment> {
    return createManagedWorktree(this.home, request);
  }

  createBranch(environment: TaskEnvironment, name: string): Promise<TaskEnvironment> {
    return createBranch(this.home, environment, name);
  }

  /** Saves a snapshot and removes the folder. */
  archive(taskId: string, environment: TaskEnvironment): Promise<TaskEnvironment> {
    return archiveWorktree(this.home, taskId, environment);
  }

  restore(taskId: string, environment: TaskEnvironment): Promise<TaskEnvironment> {
    return restoreWorktree(this.home, taskId, environment);
  }

  /** Gives up the worktree and its snapshot, but refuses wherever an archive would. */
  async discard(taskId: string, environment: TaskEnvironment): Promise<void> {
    await this.archive(taskId, environment);
    await deleteSnapshot(this.home, taskId, environment.repositoryRoot);
  }

  /** Gives them up whatever they hold: only for a deletion that the user has confirmed. */
  destroy(taskId: string, environment: TaskEnvironment): Promise<void> {
    return destroyWorktree(this.home, taskId, environment);
  }

  holdsUnsavedWork(taskId: string, environment: TaskEnvironment): Promise<boolean> {
    return holdsUnsavedWork(this.home, taskId, environment);
  }

  handoffToLocal(taskId: string, environment: TaskEnvironment): Promise<TaskEnvironment> {
    return handoffToLocal(this.home, taskId, environment);
  }

  handoffToWorktree(taskId: string, environment: TaskEnvironment): Promise<TaskEnvironment> {
    return handoffToWorktree(this.home, taskId, environment);
  }
}
