import type { RunSummary, SpanEndStatus } from '../../../contracts/diagnostics.ts';
import { type TaskStatus, TERMINAL_TASK_STATUSES } from '../../../contracts/task.ts';
import type { Connection } from './connection.ts';
import { endSpan, insertSpan, rootSpanId } from './spans.ts';

const SUMMARY = 'run_id AS runId, task_id AS taskId, status, started_at AS startedAt, updated_at AS updatedAt';
const UPSERT = `INSERT INTO runs (run_id, task_id, status, started_at, updated_at)
  VALUES (:runId, :taskId, :status, :now, :now)
  ON CONFLICT (run_id) DO UPDATE SET task_id = :taskId, updated_at = :now`;

const ROOT_SPAN_ENDS: Partial<Record<TaskStatus, SpanEndStatus>> = {
  completed: 'ok',
  cancelled: 'cancelled',
  interrupted: 'cancelled',
};

export interface IncompleteRun extends RunSummary {
  latestCheckpointSequence: number;
}

export function startRun(db: Connection, runId: string, taskId: string, status: TaskStatus): void {
  db.run(`${UPSERT}, status = :status`, { runId, taskId, status });
  insertSpan(db, rootSpanId(runId), { runId, taskId, name: 'quillfen.run', kind: 'server' });
}

/** Makes the row that other records of the run refer to, and leaves the status of an existing one alone. */
export function ensureRun(db: Connection, runId: string, taskId: string): void {
  db.run(UPSERT, { runId, taskId, status: 'running' });
}

export function finishRun(db: Connection, runId: string, status: TaskStatus): void {
  db.run('UPDATE runs SET status = :status, updated_at = :now, ended_at = :now WHERE run_id = :runId', {
    runId,
    status,
  });
  endSpan(db, rootSpanId(runId), ROOT_SPAN_ENDS[status] ?? 'error', { 'quillfen.run.status': status });
}

export function incompleteRuns(db: Connection): IncompleteRun[] {
  return db.all(
    `SELECT ${SUMMARY}, latest_checkpoint_sequence AS latestCheckpointSequence
     FROM runs WHERE status NOT IN (SELECT value FROM json_each(:final)) ORDER BY updated_at`,
    { final: JSON.stringify(TERMINAL_TASK_STATUSES) },
  );
}

/** That run of the task, or its latest. */
export function findRun(db: Connection, taskId: string, runId: string | undefined) {
  return db.first<RunSummary & { endedAt?: string }>(
    `SELECT ${SUMMARY}, NULLIF(ended_at, '') AS endedAt
     FROM runs WHERE task_id = :taskId ${runId ? 'AND run_id = :runId' : ''} ORDER BY updated_at DESC, rowid DESC`,
    { taskId, runId },
  );
}
