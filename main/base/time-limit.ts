import { setMaxListeners } from 'node:events';
import { abortError } from '../../contracts/errors.ts';

/** A search has dozens of requests waiting on its run's one signal. Not 0 (no limit): `fetch` refuses such a signal. */
const MAX_SIGNAL_LISTENERS = 1_000;

export const operationAborted = () => abortError('The operation was aborted');

export function throwIfAborted(signal?: AbortSignal | null): void {
  if (signal?.aborted) throw operationAborted();
}

export interface Limits {
  signal?: AbortSignal | null;
  timeout?: { ms: number; message: string };
}

/**
 * Waits for work until the caller's signal fires, which is an abort error, or until the time is up, which is an
 * ordinary one. In both cases the signal that the work was given fires.
 */
export async function withinLimits<Result>(
  { signal, timeout }: Limits,
  work: (ended: AbortSignal) => Promise<Result>,
): Promise<Result> {
  throwIfAborted(signal);
  const controller = new AbortController();
  const ended = new Promise<never>((_, reject) =>
    controller.signal.addEventListener('abort', () => reject(controller.signal.reason)),
  );
  const stop = () => controller.abort(operationAborted());
  if (signal) setMaxListeners(MAX_SIGNAL_LISTENERS, signal);
  signal?.addEventListener('abort', stop, { once: true });
  const timer = timeout && setTimeout(() => controller.abort(new Error(timeout.message)), timeout.ms);
  try {
    return await Promise.race([ended, work(controller.signal)]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', stop);
  }
}
