/*
 * Keeps the trace of a run as rows of trace_spans: insertSpan opens a row as 'running', endSpan
 * closes it with a status and a duration, and spansOfRun reads the rows back in the order of their
 * start. The run id serves as the trace id, which is how the spans of one run are found. Both
 * writes pass attributes through the same filter, which drops sensitive keys and bounds values
 * before they become JSON.
 */
import type { SpanEndStatus, SpanKind, TraceSpan } from '../../../contracts/diagnostics.ts';
import { asRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { errorColumn, jsonColumn } from './column-values.ts';
import type { Connection } from './connection.ts';
import { stableValue } from './stable-value.ts';

/**
 * Matches anywhere in a key and in any case, so `promptTokens` and `contentLength` are dropped
 * along with `prompt` and `content`.
 */
const SENSITIVE_KEY = /authorization|cookie|secret|password|prompt|content|input_text|output_text|api[-_]?key/i;
const MAX_NAME_LENGTH = 200;
const MAX_KEY_LENGTH = 120;
const MAX_TEXT_LENGTH = 2_000;
const MAX_LIST_ITEMS = 50;
const MAX_ITEM_LENGTH = 240;

export interface SpanInput {
  runId: string;
  taskId: string;
  name: string;
  kind?: SpanKind;
  parentSpanId?: string;
  attributes?: JsonObject;
}

export const rootSpanId = (runId: string) => `run:${runId}`;

/**
 * A string keeps its first 2,000 characters. A list of 60 strings keeps the first 50, each cut to
 * 240; items of other types pass unchanged.
 */
function boundedAttribute(value: unknown): unknown {
  if (typeof value === 'string') return value.slice(0, MAX_TEXT_LENGTH);
  if (!Array.isArray(value)) return stableValue(value);
  return value
    .slice(0, MAX_LIST_ITEMS)
    .map((item: unknown) => (typeof item === 'string' ? item.slice(0, MAX_ITEM_LENGTH) : item));
}

/** Leaves out whatever may carry a secret or the words of a conversation. */
function traceAttributes(attributes: JsonObject = {}): JsonObject {
  return Object.fromEntries(
    Object.entries(attributes)
      .filter(([key]) => !SENSITIVE_KEY.test(key))
      .map(([key, value]) => [key.slice(0, MAX_KEY_LENGTH), boundedAttribute(value)]),
  );
}

/** A span that exists already stays as it is. */
export function insertSpan(db: Connection, spanId: string, input: SpanInput): void {
  const { runId, taskId, name, kind = 'internal', parentSpanId = null, attributes } = input;
  // `:now` is not among the parameters listed here, so the connection has to supply it, as it does
  // for the update in endSpan.
  db.run(
    `INSERT INTO trace_spans
       (span_id, trace_id, parent_span_id, task_id, name, kind, status, attributes_json, started_at, started_at_ms)
     VALUES (:spanId, :runId, :parentSpanId, :taskId, :name, :kind, 'running', :attributes, :now, :nowMs)
     ON CONFLICT (span_id) DO NOTHING`,
    {
      spanId,
      runId,
      parentSpanId,
      taskId,
      name: name.slice(0, MAX_NAME_LENGTH),
      kind,
      attributes: jsonColumn(traceAttributes(attributes)),
      nowMs: db.nowMs(),
    },
  );
}

/** A span ends once. */
export function endSpan(
  db: Connection,
  spanId: string,
  status: SpanEndStatus,
  attributes?: JsonObject,
  error?: unknown,
) {
  const span = db.first<{ attributes: string; startedAtMs: number }>(
    `SELECT attributes_json AS attributes, started_at_ms AS startedAtMs
     FROM trace_spans WHERE span_id = :spanId AND status = 'running'`,
    { spanId },
  );
  // The span is unknown or has ended already; its first status and duration stand.
  if (!span) return;
  // New attributes win over stored ones: {a: 1, b: 2} ended with {b: 3} gives {a: 1, b: 3}. The
  // duration is held at zero or more, in case the clock was set back meanwhile.
  db.run(
    `UPDATE trace_spans
     SET status = :status, attributes_json = :attributes, ended_at = :now, duration_ms = :durationMs, error = :error
     WHERE span_id = :spanId AND status = 'running'`,
    {
      spanId,
      status,
      attributes: jsonColumn({ ...asRecord(parseJson(span.attributes)), ...traceAttributes(attributes) }),
      durationMs: Math.max(0, db.nowMs() - span.startedAtMs),
      error: errorColumn(error),
    },
  );
}

export function spansOfRun(db: Connection, runId: string): TraceSpan[] {
  // Spans that start in the same millisecond are ordered by id, so repeated reads agree. Empty
  // strings in the optional columns are read as null.
  const rows = db.all<Omit<TraceSpan, 'attributes'> & { attributes: string }>(
    `SELECT span_id AS spanId, trace_id AS traceId, NULLIF(parent_span_id, '') AS parentSpanId, task_id AS taskId,
       name, kind, status, attributes_json AS attributes, started_at AS startedAt, NULLIF(ended_at, '') AS endedAt,
       duration_ms AS durationMs, NULLIF(error, '') AS error
     FROM trace_spans WHERE trace_id = :runId ORDER BY started_at_ms, span_id`,
    { runId },
  );
  return rows.map((row) => ({ ...row, attributes: asRecord(parseJson(row.attributes)) }));
}
