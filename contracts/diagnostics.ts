// What the run journal tells about one run.

import type { TaskStatus } from './task.ts';
import type { JsonObject } from './values.ts';

export type SpanKind = 'internal' | 'client' | 'server';
export type SpanEndStatus = 'ok' | 'error' | 'cancelled';

export interface TraceSpan {
  spanId: string;
  /** The run's id. */
  traceId: string;
  parentSpanId?: string;
  taskId: string;
  name: string;
  kind: SpanKind;
  status: 'running' | SpanEndStatus;
  attributes: JsonObject;
  startedAt: string;
  endedAt?: string;
  durationMs?: number;
  error?: string;
}

/** `uncertain`: the tool failed after it had begun, so nobody knows whether it acted. */
export type EffectStatus = 'started' | 'completed' | 'uncertain';

export interface EffectSummary {
  idempotencyKey: string;
  toolName: string;
  status: EffectStatus;
  updatedAt: string;
}

export interface CheckpointSummary {
  sequence: number;
  phase: string;
  createdAt: string;
}

export interface RunSummary {
  runId: string;
  taskId: string;
  status: TaskStatus;
  startedAt: string;
  updatedAt: string;
}

export interface RunDiagnostics extends RunSummary {
  endedAt?: string;
  latestCheckpoint?: CheckpointSummary;
  /** The checkpoints that are still kept. */
  checkpointCount: number;
  effects: EffectSummary[];
  spans: TraceSpan[];
}
