// Changes that a task and its sub-tasks undergo together. A tree lists the task itself first.

import { resolve } from 'node:path';
import { isActiveStatus, type Task, type TaskEnvironment } from '../../../contracts/task.ts';

export function setTreeArchived(tree: Task[], archivedAt: string | undefined): void {
  // The whole tree is checked before the first change, so a running sub-task can't leave it half
  // archived.
  if (tree.some(({ status }) => isActiveStatus(status))) {
    throw new Error('任务或协作子任务正在后台运行，请先停止当前执行。');
  }
  for (const task of tree) {
    if (archivedAt) task.archivedAt = archivedAt;
    else delete task.archivedAt;
  }
}

export function setTreeEnvironment(tree: Task[], environment: TaskEnvironment, folder: string): void {
  const workspacePath = resolve(folder);
  for (const task of tree) {
    // Each task gets its own environment object. Only the main task may manage the worktree; its
    // sub-tasks merely work in it.
    task.environment = { ...environment, managed: environment.managed && !task.collaboration };
    task.workspacePath = workspacePath;
    // A waiting run carries its own path and would otherwise keep the earlier folder.
    if (task.queuedRun) task.queuedRun.workspacePath = workspacePath;
  }
}
