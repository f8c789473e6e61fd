import { setTimeout as sleep } from 'node:timers/promises';

export const MAX_MESSAGE_BYTES = 16 * 1024 * 1024;
export const MESSAGE_TOO_LARGE = 'MCP 服务的单条消息超过 16 MB 上限。';

const PERIOD_MS = 25;
const WORK_PER_PERIOD_MS = 10;

/** Gives the output of one server a share of the event loop, so that a flood can't take all of it. */
export class Pacer {
  private periodStart = 0;
  private workedMs = 0;

  /** Does the work; once the share is used up, the answer is the rest that must be taken before more. */
  run(work: () => void): Promise<void> | undefined {
    const start = performance.now();
    if (start - this.periodStart >= PERIOD_MS) {
      this.periodStart = start;
      this.workedMs = 0;
    }
    work();
    this.workedMs += performance.now() - start;
    return this.workedMs > WORK_PER_PERIOD_MS ? sleep(PERIOD_MS - WORK_PER_PERIOD_MS) : undefined;
  }
}
