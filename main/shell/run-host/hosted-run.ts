import type { AgentEventSink, PreparedTurn } from '../../../contracts/run.ts';
import type { Task } from '../../../contracts/task.ts';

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
