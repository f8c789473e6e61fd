/*
 * Orders, gathers and removes tasks in the flat list that holds main tasks and sub-tasks alike.
 * The link between them is only `collaboration.parentTaskId`, so a tree is found by scanning.
 */
import type { Task } from '../../../contracts/task.ts';
import type { StoreData } from '../document/store-data.ts';
import { compareTimes } from '../stored-values.ts';

/**
 * The arguments are swapped to reverse the order of `compareTimes`.
 */
export function byLatestUpdate(a: { updatedAt: string }, b: { updatedAt: string }): number {
  return compareTimes(b.updatedAt, a.updatedAt);
}

/** The task followed by its sub-tasks; empty when there is no such task. */
export function taskTree(tasks: readonly Task[], taskId: string): Task[] {
  const task = tasks.find(({ id }) => id === taskId);
  return task ? [task, ...childTasks(tasks, taskId)] : [];
}

/**
 * Finds direct children only, without descending further.
 */
export function childTasks(tasks: readonly Task[], taskId: string): Task[] {
  return tasks.filter(({ collaboration }) => collaboration !== undefined && collaboration.parentTaskId === taskId);
}

/** Their continuations go with them. */
export function removeTasks(data: StoreData, isRemoved: (task: Task) => boolean): void {
  // The predicate is asked once per task before anything is deleted, so both steps below act on
  // the same set.
  const removed = new Set(data.tasks.filter(isRemoved));
  for (const { id } of removed) delete data.responseContinuations[id];
  data.tasks = data.tasks.filter((task) => !removed.has(task));
}
