import type { Task } from '../../../contracts/task.ts';
import { compareTimes } from '../stored-values.ts';

export interface QueueEntry {
  taskId: string;
  runId: string;
  requestedAt: string;
}

/** The waiting runs in the order in which they are to start. */
export function queueOrder(tasks: readonly Task[]): QueueEntry[] {
  return tasks
    .flatMap(({ id, status, queuedRun }) =>
      status === 'queued' && queuedRun
        ? [{ taskId: id, runId: queuedRun.runId, requestedAt: queuedRun.requestedAt }]
        : [],
    )
    .sort((a, b) => compareTimes(a.requestedAt, b.requestedAt));
}

/** Later than every request so far, also after a restart and when the clock goes back. */
export function nextRequestTimeMs(tasks: readonly Task[], lastIssuedMs: number): number {
  const latestMs = tasks.reduce(
    (latest, { queuedRun }) => Math.max(latest, (queuedRun && Date.parse(queuedRun.requestedAt)) || 0),
    lastIssuedMs,
  );
  return Math.max(Date.now(), latestMs + 1);
}
