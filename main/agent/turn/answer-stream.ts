import type { RunStatistics } from '../../../contracts/task.ts';

const FLUSH_INTERVAL_MS = 16;

/** Collects the answer and hands it on at most once a frame, so that windows and journal see few events. */
export class AnswerStream {
  text = '';
  firstToken: Pick<RunStatistics, 'firstTokenAt' | 'firstTokenMs'> | undefined;
  private pending = '';
  private timer: NodeJS.Timeout | undefined;

  constructor(
    private readonly startedAtMs: number,
    private readonly send: (delta: string) => void,
  ) {}

  append(piece: string): void {
    if (!piece) return;
    this.firstToken ??= {
      firstTokenAt: new Date().toISOString(),
      firstTokenMs: Math.round(performance.now() - this.startedAtMs),
    };
    this.text += piece;
    this.pending += piece;
    this.timer ??= setTimeout(() => this.flush(), FLUSH_INTERVAL_MS);
  }

  flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const delta = this.pending;
    this.pending = '';
    if (delta) this.send(delta);
  }
}
