// What a terminal shows and keeps. Every change goes out as an event and, a moment later, to disk.

import type { TerminalChange, TerminalEvent, TerminalSnapshot } from '../../../contracts/terminal.ts';
import type { LoadedSession, SavedSession, SessionFile } from './session-file.ts';
import { Transcript } from './transcript.ts';

/** A busy program prints thousands of chunks a second; the windows get them in batches. */
const BATCH_MS = 12;
/** About what a window can take in. A faster program's batches grow, and lose what the transcript would lose anyway. */
const CHARS_PER_MS = 1_000;

type SessionState = Omit<TerminalSnapshot, 'output' | 'truncated'>;

export class SessionRecord {
  private current: SessionState;
  private transcript: Transcript;
  private batch?: Transcript;
  private nextBatchAt = 0;
  private batchTimer?: NodeJS.Timeout;

  constructor(
    { output, truncated, ...loaded }: LoadedSession,
    shell: string,
    private readonly file: SessionFile,
    private readonly emit: (event: TerminalEvent) => void,
  ) {
    this.current = { ...loaded, shell, status: 'exited' };
    this.transcript = new Transcript(output, truncated);
  }

  get state(): Readonly<SessionState> {
    return this.current;
  }

  snapshot(): TerminalSnapshot {
    this.flush();
    return { ...this.current, output: this.transcript.text(), truncated: this.transcript.truncated };
  }

  /** Changes the state without an event. */
  update(changes: Partial<SessionState>): void {
    this.current = { ...this.current, ...changes, updatedAt: new Date().toISOString() };
    this.file.schedulePersist(() => this.saved());
  }

  announce(changes: Partial<SessionState>): void {
    this.update(changes);
    this.send({ type: 'snapshot', snapshot: this.snapshot() });
  }

  append(text: string): void {
    if (!text) return;
    if (this.batch) return this.batch.append(text);
    this.batch = new Transcript(text);
    this.batchTimer = setTimeout(() => this.flush(), Math.max(BATCH_MS, this.nextBatchAt - performance.now()));
  }

  /** A line of the application's own. */
  appendLine(line: string): void {
    const { isAtLineStart } = this.batch ?? this.transcript;
    this.append(`${isAtLineStart ? '' : '\n'}${line}\n`);
  }

  clear(): void {
    this.flush();
    this.transcript = new Transcript();
    this.update({ sequence: this.current.sequence + 1 });
    this.send({ type: 'clear' });
  }

  save(): Promise<void> {
    this.flush();
    return this.file.persist(() => this.saved());
  }

  delete(): Promise<void> {
    return this.file.delete();
  }

  private saved(): SavedSession {
    const { taskId, sessionId, workspacePath, cwd, cols, rows, createdAt, updatedAt, sequence, exitCode } =
      this.current;
    const place = { taskId, sessionId, workspacePath, cwd, cols, rows, createdAt, updatedAt };
    return { ...place, sequence, output: this.transcript.text(), truncated: this.transcript.truncated, exitCode };
  }

  private flush(): void {
    const { batch } = this;
    if (!batch) return;
    clearTimeout(this.batchTimer);
    this.batch = undefined;
    const data = batch.text();
    this.nextBatchAt = performance.now() + data.length / CHARS_PER_MS;
    this.transcript.append(data);
    this.transcript.truncated ||= batch.truncated;
    this.update({ sequence: this.current.sequence + 1 });
    this.send({ type: 'data', data });
  }

  private send(change: TerminalChange): void {
    const { taskId, sessionId, sequence } = this.current;
    this.emit({ ...change, taskId, sessionId, sequence });
  }
}
