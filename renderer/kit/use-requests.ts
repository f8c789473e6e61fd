import { useRef, useState } from 'react';
import { failureText } from './labels.ts';

export type ShowToast = (text: string, kind?: 'failure') => void;

/**
 * The requests of one surface: whether one is in flight, and how the last one failed. The failure is told to
 * `showFailure`, or else stands in `error`. Requests with keys of their own are busy each for itself; `ownKey` is that
 * of all others, such as the id of the shown task.
 */
export function useRequests<Key extends string = string>(showFailure?: ShowToast, ownKey?: Key) {
  const [busyKeys, setBusyKeys] = useState<readonly (Key | undefined)[]>([]);
  const [error, setError] = useState('');
  // Two presses may come before the next render.
  const inFlight = useRef(busyKeys);
  const setInFlight = (keys: readonly (Key | undefined)[]) => {
    inFlight.current = keys;
    setBusyKeys(keys);
  };

  /** Never rejects. `fallback` stands for a failure that has no words. */
  const run = async (fallback: string, work: () => Promise<unknown>, key = ownKey): Promise<void> => {
    setInFlight([...inFlight.current, key]);
    setError('');
    try {
      await work();
    } catch (failure) {
      (showFailure ?? setError)(failureText(failure, fallback), 'failure');
    } finally {
      setInFlight(inFlight.current.toSpliced(inFlight.current.indexOf(key), 1));
    }
  };

  /** Does nothing while another request with the surface's own key is in flight. */
  const send = (fallback: string, work: () => Promise<unknown>): void => {
    if (!inFlight.current.includes(ownKey)) void run(fallback, work);
  };

  const clearError = () => setError('');
  return { isBusy: busyKeys.includes(ownKey), busyKeys, error, setError, clearError, run, send };
}

export type Requests = ReturnType<typeof useRequests>;
