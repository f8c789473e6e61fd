/*
 * Tracks one kind of search: its last answer, whether one is running, and a toast on failure. The
 * caller starts the request and hands over the promise.
 */
import { useState } from 'react';
import { failureText } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { useLatestRequest } from '../pieces/pieces.ts';

/** A search whose last answer stays in view through the next one, and through its failure. Late answers are dropped. */
export function useLookup<Answer>(failureFallback: string, onAnswer?: (answer: Answer) => void) {
  const shell = useShell();
  const beginRequest = useLatestRequest();
  const [answer, setAnswer] = useState<Answer>();
  const [isSearching, setSearching] = useState(false);

  const settle = async (request: Promise<Answer>) => {
    // Taken before waiting, so a later call makes this one outdated. If A starts, then B, and A
    // settles first, A stores nothing, shows no toast and leaves the searching flag to B.
    const isLatest = beginRequest();
    setSearching(true);
    try {
      const received = await request;
      if (!isLatest()) return;
      setAnswer(received);
      onAnswer?.(received);
    } catch (error) {
      if (isLatest()) shell.showToast(failureText(error, failureFallback), 'failure');
    } finally {
      if (isLatest()) setSearching(false);
    }
  };
  return { answer, isSearching, awaitAnswer: (request: Promise<Answer>) => void settle(request) };
}
