import { abortError } from '../../../contracts/errors.ts';

/** An `AbortSignal`, or the context of the worker in which the operation runs. */
export interface StopSignal {
  throwIfAborted(): void;
  /** Called before the first write, from when on the operation must be allowed to finish. */
  beginWrites?(): void;
}

/** Whatever the reason of the stop, callers know it by the error's name. */
export function throwIfStopped(signal: StopSignal | undefined): void {
  try {
    signal?.throwIfAborted();
  } catch {
    throw abortError('The operation was aborted');
  }
}
