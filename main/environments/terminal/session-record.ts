// What a terminal shows and keeps. Every change goes out as an event and, a moment later, to disk.

import type { TerminalChange, TerminalEvent, TerminalSnapshot } from '../../../contracts/terminal.ts';
import type { LoadedSession, SavedSession, SessionFile } from './session-file.ts';
import { Transcript } from './transcript.ts';

/** A busy program prints thousands of chunks a second; the windows get them in batches. */
const BATCH_MS = 12;

type SessionState = Omit<TerminalSnapshot, 'output' | 'truncated'>;

export class SessionRecord {
  private current: SessionState;
  private transcript: Transcript;
  private batch = '';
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
    this.batch += text;
    this.batchTimer ??= setTimeout(() => this.flush(), BATCH_MS);
  }

  /** A line of the application's own. */
  appendLine(line: string): void {
    const isAtLineStart = this.batch ? this.batch.endsWith('\n') : this.transcript.isAtLineStart;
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
    const { shell: _shell, status: _status, pid: _pid, activeCommand: _command, recovered: _, ...saved } = this.snapshot();
    return saved;
  }

  private flush(): void {
    const data = this.batch;
    if (!data) return;
    clearTimeout(this.batchTimer);
    this.batchTimer = undefined;
    this.batch = '';
    this.transcript.append(data);
    this.update({ sequence: this.current.sequence + 1 });
    this.send({ type: 'data', data });
  }

  private send(change: TerminalChange): void {
    const { taskId, sessionId, sequence } = this.current;
    this.emit({ ...change, taskId, sessionId, sequence });
  }
}
