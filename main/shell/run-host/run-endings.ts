// How the host ends a run that the engine couldn't end itself.

import type { AgentEvent } from '../../../contracts/run.ts';
import type { Task } from '../../../contracts/task.ts';
import type { VeskStore } from '../../store/store.ts';

function markFailed(task: Task, message: string): void {
  const { assistantMessageId, activityId } = task.queuedRun ?? {};
  const answer = task.messages.find(({ id }) => id === assistantMessageId);
  if (answer) answer.status = 'failed';
  const activity = task.activities.find(({ id }) => id === activityId);
  if (activity) Object.assign(activity, { status: 'failed', detail: message });
  task.status = 'failed';
  task.lastError = { message, retryable: true, createdAt: new Date().toISOString() };
  delete task.activeRunId;
  delete task.queuedRun;
}

/** Fails the run if its task still names it. The task ends in memory even when the disk refuses the change. */
export async function failRun(
  store: VeskStore,
  taskId: string,
  runId: string,
  message: string,
): Promise<Task | undefined> {
  const task = store.getTask(taskId);
  if (task?.queuedRun?.runId !== runId) return undefined;
  try {
    return await store.updateTask(taskId, (live) => markFailed(live, message));
  } catch (error) {
    console.error('Failed to store a failed run', error);
    return store.getTask(taskId);
  }
}

/** The event that matches a task's end. An interrupted run has none. */
export function endEventOf(task: Task | undefined, runId: string): AgentEvent | undefined {
  if (!task) return undefined;
  const ofRun = { runId, taskId: task.id, task };
  if (task.status === 'completed' || task.status === 'cancelled') return { ...ofRun, type: task.status };
  if (task.status !== 'failed' && task.status !== 'budget_exhausted') return undefined;
  return {
    ...ofRun,
    type: 'failed',
    message: task.lastError?.message ?? '',
    retryable: task.lastError?.retryable ?? true,
  };
}
