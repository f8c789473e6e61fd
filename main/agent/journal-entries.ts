// What a run writes into its journal. A run whose services carry none writes nothing.

import type { JsonObject } from '../../contracts/values.ts';
import type { Run } from './run.ts';

export interface Span {
  end(status: 'ok' | 'error' | 'cancelled', attributes?: JsonObject, error?: unknown): void;
}

export function startSpan(run: Run, name: string, kind: 'client' | 'internal', attributes: JsonObject): Span {
  const journal = run.services.runJournal;
  const { runId, taskId } = run.prepared;
  const spanId = journal?.startSpan({ runId, taskId, name, kind, attributes }) ?? '';
  return { end: (status, endAttributes, error) => journal?.endSpan(spanId, status, endAttributes, error) };
}

export function writeCheckpoint(run: Run, phase: string, state: JsonObject): void {
  run.services.runJournal?.checkpoint(run.prepared.runId, run.prepared.taskId, phase, state);
}

/** For entries about a failure: at quit the journal closes before the runs react, and must not hide their error. */
export function journalDuringFailure(run: Run, write: () => void): void {
  try {
    write();
  } catch (error) {
    if (!run.signal.aborted) console.error('Quillfen run journal write failed', error);
  }
}
