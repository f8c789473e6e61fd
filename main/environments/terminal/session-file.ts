// What outlives the application of a task's terminal: `<taskId>.json`.

import { randomUUID } from 'node:crypto';
import { readFile, rename, rm } from 'node:fs/promises';
import { resolve } from 'node:path';
import { errorCode } from '../../../contracts/errors.ts';
import {
  COLS_RANGE,
  DEFAULT_COLS,
  DEFAULT_ROWS,
  ROWS_RANGE,
  type TerminalSize,
  type TerminalSnapshot,
} from '../../../contracts/terminal.ts';
import { asRecord, asText, clamp, isFiniteNumber, type JsonObject } from '../../../contracts/values.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { writeStateFile } from '../../base/state-file.ts';

const SAVE_DELAY_MS = 180;
const DEFAULT_SIZE = { cols: DEFAULT_COLS, rows: DEFAULT_ROWS };

/**
 * Leaves out what describes a running shell or a particular load, since none of that holds after a
 * restart.
 */
export type SavedSession = Omit<TerminalSnapshot, 'shell' | 'status' | 'pid' | 'activeCommand' | 'recovered'>;
export type LoadedSession = SavedSession & Pick<TerminalSnapshot, 'recovered'>;

/**
 * Rounds before limiting, so 79.6 counts as 80; anything but a finite number gives the fallback
 * unchanged.
 */
function normalizedDimension(value: unknown, [minimum, maximum]: readonly [number, number], fallback: number): number {
  return isFiniteNumber(value) ? clamp(Math.round(value), minimum, maximum) : fallback;
}

export function normalizedSize(size: { cols?: unknown; rows?: unknown }, fallback: TerminalSize): TerminalSize {
  return {
    cols: normalizedDimension(size.cols, COLS_RANGE, fallback.cols),
    rows: normalizedDimension(size.rows, ROWS_RANGE, fallback.rows),
  };
}

/** Without a stored record, this is a fresh session. */
function recoveredSession(taskId: string, workspacePath: string, file: JsonObject): LoadedSession {
  // All three must hold, or every stored value is ignored together and the defaults below apply.
  // The flag is also kept in the result, where it decides whether the first shell may go on in the
  // stored folder.
  const recovered = file.version === 1 && file.taskId === taskId && typeof file.output === 'string';
  const stored = recovered ? file : {};
  const now = new Date().toISOString();
  return {
    taskId,
    sessionId: asText(stored.sessionId) || randomUUID(),
    workspacePath: resolve(asText(stored.workspacePath) || workspacePath),
    cwd: asText(stored.cwd) || resolve(workspacePath),
    ...normalizedSize(stored, DEFAULT_SIZE),
    createdAt: asText(stored.createdAt) || now,
    updatedAt: asText(stored.updatedAt) || now,
    sequence: Number.isSafeInteger(stored.sequence) ? Number(stored.sequence) : 0,
    output: asText(stored.output),
    truncated: stored.truncated === true,
    exitCode: isFiniteNumber(stored.exitCode) ? stored.exitCode : undefined,
    recovered,
  };
}

/**
 * Writes and the deletion share one serial queue, so they don't overlap on the same path.
 */
export class SessionFile {
  private readonly writes = createSerialQueue();
  private timer?: NodeJS.Timeout;
  private isDeleted = false;

  constructor(private readonly path: string) {}

  async load(taskId: string, workspacePath: string): Promise<LoadedSession> {
    let stored: unknown;
    try {
      stored = JSON.parse(await readFile(this.path, 'utf8'));
      // Thrown only to reach the catch below, so that valid JSON without a transcript is set aside
      // just like text that can't be parsed. A missing file is the normal first start and is left
      // alone.
      if (typeof asRecord(stored).output !== 'string') throw new Error('The file holds no transcript.');
    } catch (error) {
      // Where it can't be moved aside either, the next save replaces it.
      if (errorCode(error) !== 'ENOENT') await rename(this.path, `${this.path}.invalid-${Date.now()}`).catch(() => {});
    }
    return recoveredSession(taskId, workspacePath, asRecord(stored));
  }

  /** Saves once the session has been quiet for a moment. */
  schedulePersist(current: () => SavedSession): void {
    // Each call restarts the wait: changes at 0, 100 and 200 ms lead to one write at about 380 ms.
    clearTimeout(this.timer);
    this.timer = setTimeout(() => void this.persist(current), SAVE_DELAY_MS);
  }

  /** Never fails: the next change tries again. */
  persist(current: () => SavedSession): Promise<void> {
    // A save still waiting on the timer is dropped, as this one covers it. The state is read
    // through the callback only when the write's turn comes, so it includes changes made while
    // queued.
    clearTimeout(this.timer);
    const write = async () => {
      if (!this.isDeleted) await writeStateFile(this.path, { version: 1, ...current() });
    };
    return this.writes(write).catch(() => {});
  }

  /** For good: no later save brings it back. */
  delete(): Promise<void> {
    // Set before queueing, so writes that still wait in the queue do nothing when their turn
    // comes. One already under way finishes first, and its file is then removed. Unlike a failed
    // save, a failed removal reaches the caller.
    this.isDeleted = true;
    clearTimeout(this.timer);
    return this.writes(() => rm(this.path, { force: true }));
  }
}
