import { useState } from 'react';
import { failureText } from '../../kit/kit.ts';

/** Work whose failure is shown in place. */
export function useAction() {
  const [running, setRunning] = useState(0);
  const [error, setError] = useState('');

  /** Never rejects: a failure becomes `error`, with `fallback` where it has no message. */
  const run = async (fallback: string, work: () => Promise<void>): Promise<void> => {
    setRunning((count) => count + 1);
    setError('');
    try {
      await work();
    } catch (failure) {
      setError(failureText(failure, fallback));
    } finally {
      setRunning((count) => count - 1);
    }
  };
  return { busy: running > 0, error, run, clearError: () => setError('') };
}
