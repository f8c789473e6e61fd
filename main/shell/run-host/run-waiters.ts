/*
 * Lets callers wait for the end of a run as a promise. `waitForRun` answers from the store if the
 * task is already at rest; otherwise it registers a waiter under the run's id, which ends with
 * `settle`, the caller's abort or the time limit, whichever comes first. `settle` reaches only
 * waiters registered by then, and calling it without a task rejects them.
 */
import { abortError } from '../../../contracts/errors.ts';
import { isActiveStatus, type Task } from '../../../contracts/task.ts';
import type { VeskStore } from '../../store/store.ts';

export const COLLABORATION_TIMEOUT_MS = 12 * 60_000;

/** Those who wait for the end of a run. */
export class RunWaiters {
  private readonly runWaiters = new Map<string, Set<(task?: Task) => void>>();

  constructor(private readonly store: VeskStore) {}

  waitForRun(taskId: string, runId: string, signal: AbortSignal): Promise<Task> {
    const task = this.store.getTask(taskId);
    if (task && !isActiveStatus(task.status) && task.activeRunId !== runId) return Promise.resolve(task);
    if (signal.aborted) return Promise.reject(abortError());
    return new Promise((resolve, reject) => {
      const finish = (outcome: Task | Error) => {
        // `timer`, `onAbort` and `waiter` are declared further down, which works because nothing
        // calls `finish` before they are all set.
        clearTimeout(timer);
        signal.removeEventListener('abort', onAbort);
        this.runWaiters.get(runId)?.delete(waiter);
        if (outcome instanceof Error) reject(outcome);
        else resolve(outcome);
      };
      const waiter = (ended?: Task) => finish(ended ?? new Error('协作子任务在完成前被移除。'));
      const onAbort = () => finish(abortError());
      const timer = setTimeout(() => finish(new Error('协作子任务等待超时。')), COLLABORATION_TIMEOUT_MS);
      signal.addEventListener('abort', onAbort);
      this.runWaiters.set(runId, new Set(this.runWaiters.get(runId)).add(waiter));
    });
  }

  settle(runId: string, task: Task | undefined): void {
    const waiters = this.runWaiters.get(runId) ?? [];
    // Removed before the calls, so that a waiter's own clean-up doesn't alter the set being looped
    // over.
    this.runWaiters.delete(runId);
    for (const waiter of waiters) waiter(task);
  }
}
