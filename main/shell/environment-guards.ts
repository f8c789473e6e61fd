// When a task's environment may be used or changed, given the runs in flight.

import { isTaskBusy, type Task } from '../../contracts/task.ts';
import type { Shell } from './shell.ts';
import { requireTask } from './task-lookup.ts';

export async function ensureTaskEnvironmentReady({ store }: Shell, taskId: string): Promise<void> {
  requireTask(store, taskId);
}

/**
 * Refuses sub-tasks first, then busy tasks, then started ones, and returns the task so that the
 * caller needs no second lookup.
 */
export function assertEnvironmentMutable({ store, runs }: Shell, taskId: string): Task {
  const task = requireTask(store, taskId);
  if (task.collaboration) throw new Error('协作子任务共享主任务环境，不能单独切换。');
  if (isTaskBusy(task, runs.runningTasks)) throw new Error('任务正在运行、排队或等待审批，不能切换工作环境。');
  // A single message, activity, artifact or change is enough to count as started, even when
  // nothing runs any more.
  if ([task.messages, task.activities, task.artifacts, task.changes].some((records) => records.length > 0)) {
    throw new Error('Local / Worktree 需要在任务开始前选择；已开始的任务后续将通过 Handoff 安全迁移。');
  }
  return task;
}
