import { useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { failureText } from '../../kit/kit.ts';

export interface Loaded<Value> {
  /** Stays through a reload, and through its failure. */
  value?: Value;
  /** Empty unless the last load failed. */
  error: string;
  loading: boolean;
  reload: () => void;
  /** For what an action has answered meanwhile. A load that is still on its way is dropped. */
  replace: (value: Value) => void;
}

interface Outcome<Value> {
  subject?: string;
  attempt: number;
  value?: Value;
  error?: string;
}

/**
 * Call the result as a request begins. What it returns tells, once the answer is there, whether that request is still
 * the latest of a component that is still shown.
 */
export function useLatestRequest(): () => () => boolean {
  const latest = useRef<object>(undefined);
  useEffect(
    () => () => {
      latest.current = undefined;
    },
    [],
  );
  return useCallback(() => {
    const request = {};
    latest.current = request;
    return () => latest.current === request;
  }, []);
}

/** Loads whenever `subject` changes, and never shows an answer for another subject. Without one nothing is asked. */
export function useLoaded<Value>(
  subject: string | undefined,
  load: () => Promise<Value>,
  fallback: string,
): Loaded<Value> {
  const [attempt, setAttempt] = useState(0);
  const [outcome, setOutcome] = useState<Outcome<Value>>();
  const beginRequest = useLatestRequest();
  const shown = useRef<Outcome<Value>>({ subject, attempt });

  const ask = useEffectEvent(() => {
    const isLatest = beginRequest();
    const request = { subject, attempt };
    shown.current = request;
    if (subject === undefined) return;
    void load().then(
      (value) => isLatest() && setOutcome({ ...request, value }),
      (failure: unknown) => {
        if (!isLatest()) return;
        const error = failureText(failure, fallback);
        setOutcome((last) => ({ ...request, value: last?.subject === subject ? last.value : undefined, error }));
      },
    );
  });
  useEffect(() => ask(), [subject, attempt]);

  const current = outcome?.subject === subject ? outcome : undefined;
  const loading = subject !== undefined && current?.attempt !== attempt;
  return {
    value: current?.value,
    error: loading ? '' : (current?.error ?? ''),
    loading,
    reload: () => setAttempt((count) => count + 1),
    replace: (value) => {
      // An action that began for another subject must not overwrite this one.
      if (shown.current.subject !== subject) return;
      beginRequest();
      setOutcome({ ...shown.current, value });
    },
  };
}
