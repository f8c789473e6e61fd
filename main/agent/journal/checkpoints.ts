import { randomUUID } from 'node:crypto';
import type { CheckpointSummary, RunDiagnostics } from '../../../contracts/diagnostics.ts';
import { parseJson } from '../../../contracts/values.ts';
import type { Connection } from './connection.ts';
import { ensureRun } from './runs.ts';

const KEPT_CHECKPOINTS = 200;
const MAX_PHASE_LENGTH = 120;
const SUMMARY = 'sequence, phase, created_at AS createdAt';
const NEWEST_FIRST = 'FROM checkpoints WHERE run_id = :runId ORDER BY sequence DESC';

export interface RunCheckpoint extends CheckpointSummary {
  state?: unknown;
}

export function writeCheckpoint(
  db: Connection,
  runId: string,
  taskId: string,
  phase: string,
  stateJson: string,
): number {
  ensureRun(db, runId, taskId);
  const sequence = (db.first<{ sequence: number }>(`SELECT sequence ${NEWEST_FIRST}`, { runId })?.sequence ?? 0) + 1;
  db.run(
    `INSERT INTO checkpoints (checkpoint_id, run_id, task_id, sequence, phase, state_json, created_at)
     VALUES (:id, :runId, :taskId, :sequence, :phase, :stateJson, :now)`,
    { id: randomUUID(), runId, taskId, sequence, phase: phase.slice(0, MAX_PHASE_LENGTH), stateJson },
  );
  db.run('UPDATE runs SET latest_checkpoint_sequence = :sequence WHERE run_id = :runId', { runId, sequence });
  db.run('DELETE FROM checkpoints WHERE run_id = :runId AND sequence <= :pruned', {
    runId,
    pruned: sequence - KEPT_CHECKPOINTS,
  });
  return sequence;
}

/** Sets the state of the run's latest checkpoint of its task. A run keeps one copy; the rows of older ones stay. */
export function storeLatestTask(db: Connection, runId: string, taskJson: string): void {
  db.run(
    `UPDATE checkpoints SET state_json = :taskJson WHERE rowid = (
       SELECT rowid FROM checkpoints
       WHERE run_id = :runId AND phase IN ('snapshot', 'completed', 'failed', 'cancelled')
       ORDER BY sequence DESC LIMIT 1)`,
    { runId, taskJson },
  );
}

export function latestCheckpoint(db: Connection, runId: string): RunCheckpoint | undefined {
  const row = db.first<CheckpointSummary & { state: string }>(
    `SELECT ${SUMMARY}, state_json AS state ${NEWEST_FIRST}`,
    {
      runId,
    },
  );
  return row && { ...row, state: parseJson(row.state) };
}

export function summariseCheckpoints(
  db: Connection,
  runId: string,
): Pick<RunDiagnostics, 'latestCheckpoint' | 'checkpointCount'> {
  const kept = db.all<CheckpointSummary>(`SELECT ${SUMMARY} ${NEWEST_FIRST}`, { runId });
  return { latestCheckpoint: kept[0], checkpointCount: kept.length };
}
