import { markNothingDone } from '../../../contracts/errors.ts';
import type { AgentEventSink, PreparedTurn } from '../../../contracts/run.ts';
import type { Task } from '../../../contracts/task.ts';
import type { VeskStore } from '../../store/store.ts';

/** An executing run, as the services that it calls see it. */
export interface HostedRun {
  turn: PreparedTurn;
  sink: AgentEventSink;
  signal: AbortSignal;
}

export function emitSnapshot({ turn, sink }: HostedRun, task: Task): Task {
  sink({ type: 'snapshot', runId: turn.runId, taskId: turn.taskId, task });
  return task;
}

/** Records that the run waits for the user. When that can't be stored, nobody is asked and the run goes on. */
export async function parkRun(store: VeskStore, { turn }: HostedRun, record: (task: Task) => void): Promise<Task> {
  try {
    return await store.updateTask(turn.taskId, record);
  } catch (error) {
    const isOpen = ({ runId, status }: { runId?: string; status: string }) =>
      runId === turn.runId && status === 'pending';
    const withdrawn = store.updateTask(turn.taskId, (task) => {
      task.approvals = task.approvals.filter((approval) => !isOpen(approval));
      task.userInputRequests = task.userInputRequests.filter((card) => !isOpen(card));
      if (task.activeRunId === turn.runId) task.status = 'running';
    });
    // It holds in memory even when this write fails as well.
    await withdrawn.catch(() => undefined);
    throw markNothingDone(error);
  }
}

/** Records how a wait for the user ended, and lets the task run on if the run is still its own. */
export async function resumeRun(store: VeskStore, run: HostedRun, record: (task: Task) => void): Promise<Task> {
  const updated = await store.updateTask(run.turn.taskId, (task) => {
    record(task);
    if (task.activeRunId === run.turn.runId) task.status = 'running';
  });
  return emitSnapshot(run, updated);
}
