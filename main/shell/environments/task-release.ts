// Tasks that are archived or leave the store give up what they hold outside it: their terminals and their worktree.

import type { PublicSettings } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { ownsWorktree } from '../../environments/git-worktrees.ts';
import { storeEnvironment, underHandoffMark } from '../environment-guards.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';
import { removeTerminals } from './environment-changes.ts';

const worktreeOwners = (tasks: readonly Task[]) =>
  tasks.filter(({ collaboration, environment }) => !collaboration && environment.managed);

export function deleteTaskTree(shell: Shell, taskId: string): Promise<void> {
  const { store, gitWorktrees } = shell;
  const tree = store.liveTaskTree(taskId);
  return underHandoffMark(shell, tree, async () => {
    await removeTerminals(shell, tree);
    for (const { id, environment } of worktreeOwners(tree)) await gitWorktrees.destroy(id, environment);
    await store.deleteTask(taskId);
  });
}

export function archiveTaskTree(shell: Shell, taskId: string, archived: boolean): Promise<Task> {
  const { store, gitWorktrees, terminalManager } = shell;
  const { environment } = requireTask(store, taskId);
  const tree = store.liveTaskTree(taskId);
  return underHandoffMark(shell, tree, async () => {
    if (archived) for (const { id } of tree) await terminalManager.stopAndDropQueue(id);
    if (ownsWorktree(environment) && environment.status !== (archived ? 'removed' : 'ready')) {
      await storeEnvironment(shell, taskId, await gitWorktrees[archived ? 'archive' : 'restore'](taskId, environment));
    }
    return store.archiveTask(taskId, archived);
  });
}

/** Removing a project promises to delete none of the user's files, so it refuses while work would be lost. */
export function removeProjectWithTasks(shell: Shell, folder: string): Promise<PublicSettings> {
  const { store, gitWorktrees } = shell;
  const leaving = store.tasksLeavingWith(folder);
  const owners = worktreeOwners(leaving);
  return underHandoffMark(shell, leaving, async () => {
    for (const { id, title, environment } of owners) {
      if (!(await gitWorktrees.holdsUnsavedWork(id, environment))) continue;
      throw new Error(
        `任务“${title}”的 Worktree 中还有未提交或未保存到分支的工作。请先提交到分支、Handoff 到 Local 或删除该任务，再移除项目。`,
      );
    }
    await removeTerminals(shell, leaving);
    for (const { id, environment } of owners) await gitWorktrees.discard(id, environment);
    return store.removeRecentWorkspace(folder);
  });
}
