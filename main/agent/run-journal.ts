import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import type { RunDiagnostics, SpanEndStatus, TraceSpan } from '../../contracts/diagnostics.ts';
import { errorCode } from '../../contracts/errors.ts';
import type { AgentEvent } from '../../contracts/run.ts';
import type { Task, TaskStatus } from '../../contracts/task.ts';
import type { ToolResult } from '../../contracts/tools.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { setStateFileAside } from '../base/state-file.ts';
import * as checkpoints from './journal/checkpoints.ts';
import { jsonColumn } from './journal/column-values.ts';
import { Connection } from './journal/connection.ts';
import { appendEvent } from './journal/events.ts';
import * as receipts from './journal/receipts.ts';
import * as runs from './journal/runs.ts';
import * as spans from './journal/spans.ts';

export type { RunCheckpoint } from './journal/checkpoints.ts';
export { type EffectInput, type EffectReceipt, requestHash } from './journal/receipts.ts';
export type { IncompleteRun } from './journal/runs.ts';
export type { SpanInput } from './journal/spans.ts';
export { stableValue } from './journal/stable-value.ts';

export const RUN_JOURNAL_FILE = 'quillfen-runs-v1.sqlite';
const DAMAGE_CODES = /^SQLITE_(NOTADB|CORRUPT)/;

/** The durable record of agent runs. Every write but a snapshot's copy of its task is on disk when its call returns. */
export class RunJournal {
  readonly filePath: string;
  private connection?: Connection;
  /** By run. Writing a long task at every snapshot would double a round's cost, and the store has it on disk already. */
  private readonly unwrittenTasks = new Map<string, Task>();

  constructor(
    filePath: string,
    private readonly nowMs: () => number = () => Date.now(),
  ) {
    this.filePath = resolve(filePath);
  }

  async initialize(): Promise<void> {
    try {
      await this.open();
    } catch (error) {
      if (!DAMAGE_CODES.test(errorCode(error) ?? '')) throw error;
      this.close();
      await this.setDamagedFilesAside();
      await this.open();
    }
  }

  close(): void {
    try {
      for (const runId of this.unwrittenTasks.keys()) this.writeLatestTask(runId);
    } finally {
      this.connection?.close();
      this.connection = undefined;
    }
  }

  startRun(runId: string, taskId: string, status: TaskStatus = 'running'): void {
    this.write((db) => runs.startRun(db, runId, taskId, status));
  }

  ensureRun(runId: string, taskId: string): void {
    runs.ensureRun(this.db, runId, taskId);
  }

  finishRun(runId: string, status: TaskStatus): void {
    this.writeLatestTask(runId);
    this.write((db) => runs.finishRun(db, runId, status));
  }

  incompleteRuns(): runs.IncompleteRun[] {
    return runs.incompleteRuns(this.db);
  }

  runStatus(taskId: string, runId: string): TaskStatus | undefined {
    return runs.findRun(this.db, taskId, runId)?.status;
  }

  appendEvent(event: AgentEvent): void {
    this.write((db) => appendEvent(db, event));
    if (event.type === 'snapshot') this.unwrittenTasks.set(event.runId, event.task);
    else if (event.type !== 'message-delta') this.unwrittenTasks.delete(event.runId);
  }

  /** Answers the checkpoint's sequence number. */
  checkpoint(runId: string, taskId: string, phase: string, state: unknown): number {
    return this.write((db) => checkpoints.writeCheckpoint(db, runId, taskId, phase, jsonColumn(state)));
  }

  latestCheckpoint(runId: string): checkpoints.RunCheckpoint | undefined {
    this.writeLatestTask(runId);
    return checkpoints.latestCheckpoint(this.db, runId);
  }

  /** Answers the span's id. */
  startSpan(input: spans.SpanInput): string {
    const spanId = randomUUID();
    this.write((db) => {
      runs.ensureRun(db, input.runId, input.taskId);
      spans.insertSpan(db, spanId, { ...input, parentSpanId: input.parentSpanId || spans.rootSpanId(input.runId) });
    });
    return spanId;
  }

  endSpan(spanId: string, status: SpanEndStatus, attributes?: JsonObject, error?: unknown): void {
    spans.endSpan(this.db, spanId, status, attributes, error);
  }

  spans(runId: string): TraceSpan[] {
    return spans.spansOfRun(this.db, runId);
  }

  /** Claims a side effect, or finds the receipt of the same request earlier in the run. */
  beginEffect(input: receipts.EffectInput): receipts.EffectReceipt {
    return this.write((db) => receipts.beginEffect(db, input));
  }

  completeEffect(idempotencyKey: string, execution: ToolResult): void {
    receipts.completeEffect(this.db, idempotencyKey, execution);
  }

  markEffectUncertain(idempotencyKey: string, error: unknown): void {
    receipts.markEffectUncertain(this.db, idempotencyKey, error);
  }

  /** Withdraws a started receipt whose call is known to have done nothing, so that the request may be made again. */
  dropEffect(idempotencyKey: string): void {
    receipts.dropEffect(this.db, idempotencyKey);
  }

  /** For a run that goes on after a crash. */
  settleCutOffEffects(runId: string, waitedForUser: boolean): void {
    receipts.settleCutOffEffects(this.db, runId, waitedForUser);
  }

  effectReceipts(runId: string): receipts.EffectReceipt[] {
    return receipts.receiptsOfRun(this.db, runId);
  }

  /** Of the given run, or of the task's latest. */
  diagnostics(taskId: string, runId?: string): RunDiagnostics | undefined {
    const run = runs.findRun(this.db, taskId, runId);
    if (!run) return undefined;
    return {
      ...run,
      ...checkpoints.summariseCheckpoints(this.db, run.runId),
      effects: receipts.summariseEffects(this.db, run.runId),
      spans: this.spans(run.runId),
    };
  }

  /** Opening reads only the file's head; the query finds a damaged list of runs too. */
  private async open(): Promise<void> {
    this.connection ??= await Connection.open(this.filePath, this.nowMs);
    this.incompleteRuns();
  }

  /** The tasks are in the store, so the application can go on with a new journal. */
  private async setDamagedFilesAside(): Promise<void> {
    for (const path of [`${this.filePath}-wal`, `${this.filePath}-shm`, this.filePath].filter(existsSync)) {
      console.error('Set a damaged run journal aside as', await setStateFileAside(path));
    }
  }

  private writeLatestTask(runId: string): void {
    const task = this.unwrittenTasks.get(runId);
    this.unwrittenTasks.delete(runId);
    if (task) checkpoints.storeLatestTask(this.db, runId, jsonColumn(task));
  }

  private get db(): Connection {
    if (!this.connection) throw new Error('运行日志尚未初始化。');
    return this.connection;
  }

  private write<T>(work: (db: Connection) => T): T {
    const { db } = this;
    return db.atomically(() => work(db));
  }
}
