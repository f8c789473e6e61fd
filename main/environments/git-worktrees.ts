// Worktrees that the application makes for tasks, so that the agent's changes stay apart from the user's checkout.

import { join, resolve } from 'node:path';
import type { EnvironmentChoice, GitWorkspaceInfo, UnsavedWork } from '../../contracts/environments.ts';
import type { TaskEnvironment } from '../../contracts/task.ts';
import { assertInside } from './paths.ts';
import { archiveWorktree, destroyWorktree } from './worktrees/archiving.ts';
import type { StoreRecord } from './worktrees/change-note.ts';
import { createManagedWorktree } from './worktrees/creation.ts';
import { handoffToLocal } from './worktrees/handoff-to-local.ts';
import { handoffToWorktree } from './worktrees/handoff-to-worktree.ts';
import { createBranch } from './worktrees/new-branch.ts';
import { settleAll, settleTask } from './worktrees/recovery.ts';
import { restoreWorktree } from './worktrees/restoring.ts';
import { deleteSnapshot } from './worktrees/snapshots.ts';
import { holdsUnsavedWork, inspectUnsavedWork } from './worktrees/unsaved-work.ts';
import { inspectWorkspace, refreshEnvironment } from './worktrees/workspace-info.ts';
import { WorktreeHome, type WorktreeOptions, type WorktreeTask } from './worktrees/worktree-home.ts';

export { ownsWorktree } from './worktrees/worktree-home.ts';
export type { StoreRecord, WorktreeTask };

/** Where a task's files, tools, reviews and terminal work. */
export function taskEnvironmentWorkspacePath(environment: TaskEnvironment): string {
  const { mode, worktreePath, sourceWorkspacePath, repositorySubpath = '' } = environment;
  if (mode === 'local' || !worktreePath) return resolve(sourceWorkspacePath);
  return assertInside(worktreePath, join(worktreePath, repositorySubpath), '任务工作区');
}

/**
 * The task's record is its caller's. A change hands the new one to `store`, and only then gives up what undoing the
 * change would have needed.
 */
export class GitWorktreeService {
  private readonly home: WorktreeHome;

  constructor(options: WorktreeOptions) {
    this.home = new WorktreeHome(options);
  }

  initialize(): Promise<void> {
    return this.home.createRoots();
  }

  /** Ends the git processes of the changes under way. The next start undoes these changes. */
  stop(): void {
    this.home.stop();
  }

  /** Settles what the last process has left half done. Answers the texts to show to the user. */
  settleInterrupted(environmentOf: (taskId: string) => TaskEnvironment | undefined): Promise<string[]> {
    return settleAll(this.home, environmentOf);
  }

  inspect(folder: string): Promise<GitWorkspaceInfo> {
    return inspectWorkspace(this.home, folder);
  }

  /** Never fails: what is wrong becomes the status and the error of the record. */
  refresh(environment: TaskEnvironment): Promise<TaskEnvironment> {
    return refreshEnvironment(this.home, environment);
  }

  async createManagedWorktree<Stored>(
    task: WorktreeTask,
    choice: Pick<EnvironmentChoice, 'baseRef' | 'includeLocalChanges'>,
    store: StoreRecord<Stored>,
  ): Promise<Stored> {
    await settleTask(this.home, task);
    return createManagedWorktree(this.home, task, choice, store);
  }

  createBranch(environment: TaskEnvironment, name: string): Promise<TaskEnvironment> {
    return createBranch(this.home, environment, name);
  }

  /** Saves a snapshot and removes the folder. */
  async archive<Stored>(task: WorktreeTask, store: StoreRecord<Stored>): Promise<Stored> {
    await settleTask(this.home, task);
    return archiveWorktree(this.home, task, store);
  }

  async restore<Stored>(task: WorktreeTask, store: StoreRecord<Stored>): Promise<Stored> {
    await settleTask(this.home, task);
    return restoreWorktree(this.home, task, store);
  }

  /** Gives up the worktree and its snapshot, but refuses wherever an archive would. */
  async discard<Stored>(task: WorktreeTask, store: StoreRecord<Stored>): Promise<Stored> {
    await settleTask(this.home, task);
    return archiveWorktree(this.home, task, store, false);
  }

  /** Gives them up whatever they hold: only for a deletion that the user has confirmed. */
  async destroy(task: WorktreeTask): Promise<void> {
    await settleTask(this.home, task);
    return destroyWorktree(this.home, task.taskId, task.environment);
  }

  deleteSnapshot({ taskId, environment }: WorktreeTask): Promise<void> {
    return deleteSnapshot(this.home, taskId, environment.repositoryRoot);
  }

  holdsUnsavedWork(task: WorktreeTask): Promise<boolean> {
    return holdsUnsavedWork(this.home, task);
  }

  inspectUnsavedWork(task: WorktreeTask): Promise<UnsavedWork> {
    return inspectUnsavedWork(this.home, task);
  }

  async handoffToLocal<Stored>(task: WorktreeTask, store: StoreRecord<Stored>): Promise<Stored> {
    await settleTask(this.home, task);
    return handoffToLocal(this.home, task, store);
  }

  async handoffToWorktree<Stored>(task: WorktreeTask, store: StoreRecord<Stored>): Promise<Stored> {
    await settleTask(this.home, task);
    return handoffToWorktree(this.home, task, store);
  }
}
