// Tasks that are archived or leave the store give up what they hold outside it: their terminals and their worktree.

import { errorMessage } from '../../../contracts/errors.ts';
import type { PublicSettings } from '../../../contracts/settings.ts';
import type { Task, TaskEnvironment } from '../../../contracts/task.ts';
import { ownsWorktree } from '../../environments/git-worktrees.ts';
import { storeEnvironment, underHandoffMark } from './environment-guards.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';
import { removeTerminals, worktreeTask } from './environment-changes.ts';

const worktreeOwners = (tasks: readonly Task[]) =>
  tasks.filter(({ collaboration, environment }) => !collaboration && environment.managed);

export function deleteTaskTree(shell: Shell, taskId: string): Promise<void> {
  const { store, gitWorktrees } = shell;
  const tree = store.liveTaskTree(taskId);
  return underHandoffMark(shell, tree, async () => {
    await removeTerminals(shell, tree);
    for (const { id } of worktreeOwners(tree)) await gitWorktrees.destroy(worktreeTask(shell, id));
    await store.deleteTask(taskId);
  });
}

/** Gives the task its folder again as far as it can be made. Otherwise the task says why it has none. */
async function restoreEnvironment(shell: Shell, taskId: string): Promise<void> {
  const { store, gitWorktrees } = shell;
  const { environment } = requireTask(store, taskId);
  const storeRecord = (record: TaskEnvironment) => storeEnvironment(shell, taskId, record);
  const found = await gitWorktrees.refresh(environment);
  try {
    if (found.status === 'ready') await storeRecord(found);
    else await gitWorktrees.restore(worktreeTask(shell, taskId), storeRecord);
  } catch (error) {
    await storeRecord({ ...found, status: 'missing', error: errorMessage(error) });
  }
}

export function archiveTaskTree(shell: Shell, taskId: string, archived: boolean): Promise<Task> {
  const { store, gitWorktrees, terminalManager } = shell;
  const { environment } = requireTask(store, taskId);
  const tree = store.liveTaskTree(taskId);
  return underHandoffMark(shell, tree, async () => {
    if (archived) for (const { id } of tree) await terminalManager.stopAndDropQueue(id);
    if (ownsWorktree(environment)) {
      if (!archived) await restoreEnvironment(shell, taskId);
      else if (environment.status !== 'removed') {
        await gitWorktrees.archive(worktreeTask(shell, taskId), (record) => storeEnvironment(shell, taskId, record));
      }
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
    for (const { id, title } of owners) {
      if (!(await gitWorktrees.holdsUnsavedWork(worktreeTask(shell, id)))) continue;
      throw new Error(
        `任务“${title}”的 Worktree 中还有未提交或未保存到分支的工作。请先提交到分支、Handoff 到 Local 或删除该任务，再移除项目。`,
      );
    }
    await removeTerminals(shell, leaving);
    // The snapshots last until the tasks are gone from the store.
    const owned = owners.map(({ id }) => worktreeTask(shell, id));
    for (const task of owned) {
      await gitWorktrees.archive(task, (record) => storeEnvironment(shell, task.taskId, record));
    }
    const settings = await store.removeRecentWorkspace(folder);
    for (const task of owned) await gitWorktrees.deleteSnapshot(task);
    return settings;
  });
}
