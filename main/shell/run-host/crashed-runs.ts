// At the start, the store and the journal are brought to agree on the runs that the last process left open.

import type { Task, TaskStatus } from '../../../contracts/task.ts';
import type { RunJournal } from '../../agent/run-journal.ts';
import { interruptRun, type VeskStore } from '../../store/store.ts';

/** The ends that a run reaches by itself. One that a quit interrupted while it was starting is meant to start again. */
const OWN_ENDS: TaskStatus[] = ['completed', 'failed', 'cancelled', 'budget_exhausted'];

const WAITING_STATUSES: TaskStatus[] = ['waiting_approval', 'waiting_input'];

/**
 * A run must not start again when its end reached only the journal (the disk refused the store), nor when it had begun
 * to work and the journal, with the receipts of what it did, is gone.
 */
function mayStartAgain({ id, activities }: Readonly<Task>, runId: string, runJournal: RunJournal): boolean {
  const status = runJournal.runStatus(id, runId);
  return status ? !OWN_ENDS.includes(status) : activities.filter((activity) => activity.runId === runId).length <= 1;
}

export async function reconcileJournal(store: VeskStore, runJournal: RunJournal): Promise<void> {
  for (const { taskId, runId } of store.queueOrder()) {
    const task = store.getTask(taskId);
    if (!task || mayStartAgain(task, runId, runJournal)) continue;
    // A read-only store keeps the change in memory, which is all that is needed here.
    await store.updateTask(taskId, interruptRun).catch((error) => console.error('Failed to store an ended run', error));
  }
  const startingAgain = new Set(store.queueOrder().map(({ runId }) => runId));
  for (const { runId, status } of runJournal.incompleteRuns()) {
    if (!startingAgain.has(runId)) runJournal.finishRun(runId, 'interrupted');
    else runJournal.settleCutOffEffects(runId, WAITING_STATUSES.includes(status));
  }
}
