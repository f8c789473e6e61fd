import { useRef, useState } from 'react';
import { failureText } from '../kit/kit.ts';

export type ShowToast = (text: string, kind?: 'failure') => void;

export interface RequestFamily {
  isBusy: boolean;
  /** Does the work unless a request of the family is in flight. A failure is shown, with `fallback` if it has no words. */
  send: (fallback: string, work: () => Promise<unknown>) => void;
}

/** One family of requests, of which one at a time may be in flight. */
export function useRequestFamily(onToast: ShowToast): RequestFamily {
  const [isBusy, setBusy] = useState(false);
  // Two presses may come before the next render.
  const isInFlight = useRef(false);
  const send = (fallback: string, work: () => Promise<unknown>) => {
    if (isInFlight.current) return;
    isInFlight.current = true;
    setBusy(true);
    void work()
      .catch((error: unknown) => onToast(failureText(error, fallback), 'failure'))
      .finally(() => {
        isInFlight.current = false;
        setBusy(false);
      });
  };
  return { isBusy, send };
}
