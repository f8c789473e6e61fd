/*
 * Lets callers take turns at a piece of asynchronous work. A caller that finds the queue busy
 * waits on a promise, which a single function settles, either by handing over the turn or by
 * refusing it. When the work settles, well or badly, the turn passes straight to the oldest
 * waiter. Refusals are marked as nothing done, because the refused work was never begun.
 */
import { markNothingDone, nothingDoneError } from '../../../contracts/errors.ts';
import { operationAborted } from '../../base/time-limit.ts';
import type { CommandRequest } from './active-command.ts';

export const notReadyError = () => nothingDoneError('终端会话尚未就绪。');

/** One command at a time, in the order of their coming. A waiting one leaves when its run stops or its time is up. */
export class CommandQueue {
  isBusy = false;
  private readonly waiting = new Set<(refusal?: Error) => void>();

  async run<Result>(request: CommandRequest, work: () => Promise<Result>): Promise<Result> {
    if (request.signal?.aborted) throw markNothingDone(operationAborted());
    if (this.isBusy) await this.turnOf(request);
    this.isBusy = true;
    try {
      return await work();
    } finally {
      const [next] = this.waiting;
      // Stays true through a hand-over: the woken waiter goes on only in a later microtask, and a
      // newcomer in between would otherwise run beside it.
      this.isBusy = next !== undefined;
      next?.();
    }
  }

  dropWaiting(): void {
    for (const leave of this.waiting) leave(notReadyError());
  }

  private turnOf({ timeoutMs, signal }: CommandRequest): Promise<void> {
    return new Promise((resolve, reject) => {
      const leave = (refusal?: Error) => {
        this.waiting.delete(leave);
        clearTimeout(timer);
        signal?.removeEventListener('abort', onAbort);
        if (refusal) reject(refusal);
        else resolve();
      };
      const onAbort = () => leave(markNothingDone(operationAborted()));
      const timer = setTimeout(() => leave(nothingDoneError('终端当前已有命令正在运行。')), timeoutMs);
      signal?.addEventListener('abort', onAbort, { once: true });
      this.waiting.add(leave);
    });
  }
}
