/*
 * Waits before a reconnection and rejects at once when the signal aborts; whichever comes first,
 * timer or abort, clears away the other.
 */
import { operationAborted } from '../base/time-limit.ts';

export function waitForReconnect(delayMs: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) return reject(operationAborted());
    const stop = () => {
      clearTimeout(timer);
      reject(operationAborted());
    };
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', stop);
      resolve();
    }, delayMs);
    signal.addEventListener('abort', stop, { once: true });
  });
}
