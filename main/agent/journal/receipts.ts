// A side effect is claimed before its tool runs, so that one run never does the same thing twice.

import { createHash } from 'node:crypto';
import type { EffectStatus, EffectSummary } from '../../../contracts/diagnostics.ts';
import type { ToolResult } from '../../../contracts/tools.ts';
import { isRecord, parseJson } from '../../../contracts/values.ts';
import { boundedText, errorColumn, jsonColumn } from './column-values.ts';
import type { Connection } from './connection.ts';
import { ensureRun } from './runs.ts';
import { stableValue } from './stable-value.ts';

const RECEIPTS = `SELECT idempotency_key AS idempotencyKey, request_hash AS requestHash, status,
  execution_json AS execution, error FROM effect_receipts`;
const OF_RUN_IN_ORDER = 'WHERE run_id = :runId ORDER BY step_index, tool_call_id';
const WHILE_STARTED = `WHERE idempotency_key = :idempotencyKey AND status = 'started'`;

export interface EffectInput {
  runId: string;
  taskId: string;
  stepIndex: number;
  toolCallId: string;
  toolName: string;
  arguments: unknown;
  sideEffect: boolean;
}

export interface EffectReceipt {
  idempotencyKey: string;
  requestHash: string;
  status: EffectStatus;
  /** The receipt was there before: a completed one is replayed, any other forbids running the tool again. */
  reused: boolean;
  execution?: ToolResult;
  error?: string;
}

type ReceiptRow = Omit<EffectReceipt, 'reused' | 'execution'> & { execution?: string };

export function requestHash(toolName: string, toolArguments: unknown): string {
  const request = JSON.stringify({ toolName, arguments: stableValue(toolArguments) });
  return createHash('sha256').update(request).digest('hex');
}

function isToolResult(value: unknown): value is ToolResult {
  return isRecord(value) && typeof value.output === 'string';
}

function reusedReceipt({ execution = '', error, ...row }: ReceiptRow): EffectReceipt {
  const result = parseJson(execution);
  return { ...row, reused: true, execution: isToolResult(result) ? result : undefined, error: boundedText(error) };
}

export function beginEffect(db: Connection, input: EffectInput): EffectReceipt {
  const { runId, taskId, stepIndex, toolCallId, toolName } = input;
  const claim = { idempotencyKey: `${runId}:${toolCallId}`, requestHash: requestHash(toolName, input.arguments) };
  ensureRun(db, runId, taskId);
  const earlier =
    db.first<ReceiptRow>(`${RECEIPTS} WHERE idempotency_key = :idempotencyKey`, claim) ??
    db.first<ReceiptRow>(
      `${RECEIPTS} WHERE run_id = :runId AND tool_name = :toolName AND request_hash = :requestHash
       ORDER BY CASE status WHEN 'completed' THEN 0 WHEN 'uncertain' THEN 1 ELSE 2 END, created_at`,
      { ...claim, runId, toolName },
    );
  if (earlier && earlier.requestHash !== claim.requestHash) {
    throw new Error(`工具调用 ${toolCallId} 的幂等键已绑定到不同参数，已拒绝重复执行。`);
  }
  if (earlier) return reusedReceipt(earlier);
  db.run(
    `INSERT INTO effect_receipts (idempotency_key, run_id, task_id, step_index, tool_call_id, tool_name, request_hash,
       side_effect, status, created_at, updated_at)
     VALUES (:idempotencyKey, :runId, :taskId, :stepIndex, :toolCallId, :toolName, :requestHash,
       :sideEffect, 'started', :now, :now)`,
    { ...claim, runId, taskId, stepIndex, toolCallId, toolName, sideEffect: Number(input.sideEffect) },
  );
  return { ...claim, status: 'started', reused: false };
}

export function completeEffect(db: Connection, idempotencyKey: string, execution: ToolResult): void {
  const changed = db.run(
    `UPDATE effect_receipts SET status = 'completed', execution_json = :execution, error = NULL, updated_at = :now
     ${WHILE_STARTED}`,
    { idempotencyKey, execution: jsonColumn(execution) },
  );
  if (changed === 0) throw new Error(`工具副作用收据 ${idempotencyKey} 不在可完成状态。`);
}

export function markEffectUncertain(db: Connection, idempotencyKey: string, error: unknown): void {
  db.run(`UPDATE effect_receipts SET status = 'uncertain', error = :error, updated_at = :now ${WHILE_STARTED}`, {
    idempotencyKey,
    error: errorColumn(error),
  });
}

export function dropEffect(db: Connection, idempotencyKey: string): void {
  db.run(`DELETE FROM effect_receipts ${WHILE_STARTED}`, { idempotencyKey });
}

/**
 * Settles the call in which a crash has cut off a run: it had done nothing if it still waited for its user, and is in
 * doubt otherwise.
 */
export function settleCutOffEffects(db: Connection, runId: string, waitedForUser: boolean): void {
  const ofRun = `WHERE run_id = :runId AND status = 'started'`;
  db.run(
    waitedForUser
      ? `DELETE FROM effect_receipts ${ofRun}`
      : `UPDATE effect_receipts SET status = 'uncertain', updated_at = :now ${ofRun}`,
    { runId },
  );
}

export function receiptsOfRun(db: Connection, runId: string): EffectReceipt[] {
  return db.all<ReceiptRow>(`${RECEIPTS} ${OF_RUN_IN_ORDER}`, { runId }).map(reusedReceipt);
}

export function summariseEffects(db: Connection, runId: string): EffectSummary[] {
  return db.all(
    `SELECT idempotency_key AS idempotencyKey, tool_name AS toolName, status, updated_at AS updatedAt
     FROM effect_receipts ${OF_RUN_IN_ORDER}`,
    { runId },
  );
}
