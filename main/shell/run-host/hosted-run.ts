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

/** Records how a wait for the user ended, and lets the task run on if the run is still its own. */
export async function resumeRun(store: VeskStore, run: HostedRun, record: (task: Task) => void): Promise<Task> {
  const updated = await store.updateTask(run.turn.taskId, (task) => {
    record(task);
    if (task.activeRunId === run.turn.runId) task.status = 'running';
  });
  return emitSnapshot(run, updated);
}
