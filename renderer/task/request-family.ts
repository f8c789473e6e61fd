import { useRef, useState } from 'react';
import { failureText } from '../kit/kit.ts';

export type ShowToast = (text: string, kind?: 'failure') => void;

export interface RequestFamily {
  isBusy: boolean;
  /** Does the work unless a request of the family is in flight. A failure is shown, with `fallback` if it has no words. */
  send: (fallback: string, work: () => Promise<unknown>) => void;
}

/** One family of requests, of which one at a time may be in flight; with a task's id, one for each task. */
export function useRequestFamily(onToast: ShowToast, taskId = ''): RequestFamily {
  const [busyTaskIds, setBusyTaskIds] = useState<readonly string[]>([]);
  // Two presses may come before the next render.
  const inFlight = useRef(new Set<string>());
  const send = (fallback: string, work: () => Promise<unknown>) => {
    if (inFlight.current.has(taskId)) return;
    inFlight.current.add(taskId);
    setBusyTaskIds([...inFlight.current]);
    void work()
      .catch((error: unknown) => onToast(failureText(error, fallback), 'failure'))
      .finally(() => {
        inFlight.current.delete(taskId);
        setBusyTaskIds([...inFlight.current]);
      });
  };
  return { isBusy: busyTaskIds.includes(taskId), send };
}
