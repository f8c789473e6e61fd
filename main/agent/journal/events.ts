import { randomUUID } from 'node:crypto';
import type { AgentEvent } from '../../../contracts/run.ts';
import { storeLatestTask, writeCheckpoint } from './checkpoints.ts';
import { boundedText, jsonColumn } from './column-values.ts';
import type { Connection } from './connection.ts';
import { finishRun, startRun } from './runs.ts';

const MAX_DELTA_LENGTH = 64_000;

function payloadOf(event: AgentEvent): object {
  switch (event.type) {
    case 'message-delta':
      return { messageId: event.messageId, delta: boundedText(event.delta, MAX_DELTA_LENGTH) };
    case 'failed':
      return { message: boundedText(event.message), retryable: event.retryable, status: event.task.status };
    default:
      return { status: event.task.status, updatedAt: event.task.updatedAt };
  }
}

/** A snapshot's checkpoint is written without its task; `storeLatestTask` fills it in. */
export function appendEvent(db: Connection, event: AgentEvent): void {
  const { runId, taskId, type } = event;
  startRun(db, runId, taskId, type === 'message-delta' ? 'running' : event.task.status);
  db.run(
    `INSERT INTO run_events (event_id, run_id, task_id, event_type, payload_json, created_at)
     VALUES (:id, :runId, :taskId, :type, :payload, :now)`,
    { id: randomUUID(), runId, taskId, type, payload: jsonColumn(payloadOf(event)) },
  );
  if (type === 'message-delta') return;

  storeLatestTask(db, runId, 'null');
  writeCheckpoint(db, runId, taskId, type, type === 'snapshot' ? 'null' : jsonColumn(event.task));
  if (type === 'snapshot') return;
  finishRun(db, runId, type === 'failed' && event.task.status === 'budget_exhausted' ? 'budget_exhausted' : type);
}
