import type { Database } from 'better-sqlite3';

const OF_RUN = 'TEXT NOT NULL REFERENCES runs(run_id) ON DELETE CASCADE';

/** The script at index n leads from version n to the next. */
const MIGRATIONS = [
  `CREATE TABLE IF NOT EXISTS schema_migrations (
     version INTEGER PRIMARY KEY,
     from_version INTEGER NOT NULL,
     applied_at TEXT NOT NULL
   );
   CREATE TABLE IF NOT EXISTS runs (
     run_id TEXT PRIMARY KEY,
     task_id TEXT NOT NULL,
     status TEXT NOT NULL,
     started_at TEXT NOT NULL,
     updated_at TEXT NOT NULL,
     ended_at TEXT,
     latest_checkpoint_sequence INTEGER NOT NULL DEFAULT 0
   );
   CREATE TABLE IF NOT EXISTS run_events (
     sequence INTEGER PRIMARY KEY AUTOINCREMENT,
     event_id TEXT NOT NULL UNIQUE,
     run_id ${OF_RUN},
     task_id TEXT NOT NULL,
     event_type TEXT NOT NULL,
     payload_json TEXT NOT NULL,
     created_at TEXT NOT NULL
   );
   CREATE INDEX IF NOT EXISTS idx_run_events_run_sequence ON run_events(run_id, sequence);
   CREATE TABLE IF NOT EXISTS checkpoints (
     checkpoint_id TEXT PRIMARY KEY,
     run_id ${OF_RUN},
     task_id TEXT NOT NULL,
     sequence INTEGER NOT NULL,
     phase TEXT NOT NULL,
     state_json TEXT NOT NULL,
     created_at TEXT NOT NULL,
     UNIQUE (run_id, sequence)
   );
   CREATE INDEX IF NOT EXISTS idx_checkpoints_run_sequence ON checkpoints(run_id, sequence DESC);
   CREATE TABLE IF NOT EXISTS effect_receipts (
     idempotency_key TEXT PRIMARY KEY,
     run_id ${OF_RUN},
     task_id TEXT NOT NULL,
     step_index INTEGER NOT NULL,
     tool_call_id TEXT NOT NULL,
     tool_name TEXT NOT NULL,
     request_hash TEXT NOT NULL,
     side_effect INTEGER NOT NULL,
     status TEXT NOT NULL,
     execution_json TEXT,
     error TEXT,
     created_at TEXT NOT NULL,
     updated_at TEXT NOT NULL
   );
   CREATE INDEX IF NOT EXISTS idx_effect_receipts_run_step ON effect_receipts(run_id, step_index);`,

  `CREATE INDEX IF NOT EXISTS idx_effect_receipts_semantic
     ON effect_receipts(run_id, tool_name, request_hash, created_at);`,

  `CREATE TABLE IF NOT EXISTS trace_spans (
     span_id TEXT PRIMARY KEY,
     trace_id ${OF_RUN},
     parent_span_id TEXT,
     task_id TEXT NOT NULL,
     name TEXT NOT NULL,
     kind TEXT NOT NULL,
     status TEXT NOT NULL,
     attributes_json TEXT NOT NULL,
     started_at TEXT NOT NULL,
     started_at_ms INTEGER NOT NULL,
     ended_at TEXT,
     duration_ms INTEGER,
     error TEXT
   );
   CREATE INDEX IF NOT EXISTS idx_trace_spans_trace_started ON trace_spans(trace_id, started_at_ms, span_id);
   CREATE INDEX IF NOT EXISTS idx_trace_spans_parent ON trace_spans(parent_span_id);`,
];

export function migrate(database: Database, appliedAt: string): void {
  const version = Number(database.pragma('user_version', { simple: true }));
  if (version > MIGRATIONS.length) {
    throw new Error(`运行日志数据库版本 ${version} 高于当前支持版本 ${MIGRATIONS.length}。`);
  }
  const apply = database.transaction((script: string, from: number) => {
    database.exec(script);
    database
      .prepare('INSERT OR REPLACE INTO schema_migrations (version, from_version, applied_at) VALUES (?, ?, ?)')
      .run(from + 1, from, appliedAt);
    database.pragma(`user_version = ${from + 1}`);
  });
  for (const [from, script] of MIGRATIONS.entries()) if (from >= version) apply.immediate(script, from);
}
