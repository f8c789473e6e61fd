/*
 * Shows one toast at a time and turns failed work into toasts. One timer is shared by all calls,
 * so a new toast cancels the countdown of the one before it.
 */
import { failureText } from '../../kit/kit.ts';
import type { ShellStore } from '../state/shell-store.ts';

const MS_PER_CHARACTER = 150;
const MIN_TOAST_MS = 1800;
const MIN_FAILURE_MS = 6000;

export function toastOperations({ get, set }: ShellStore) {
  let timer: ReturnType<typeof setTimeout> | undefined;

  const clearToast = () => {
    clearTimeout(timer);
    set({ toast: undefined });
  };

  const showToast = (text: string, tone?: 'failure') => {
    // Repeating the text that is showing neither restarts its timer nor changes its tone.
    if (text === get().toast?.text) return;
    clearTimeout(timer);
    const failed = tone === 'failure';
    // Longer texts stay longer: 20 characters give 3000 ms. A failure stays at least 6000 ms, so
    // its length counts only beyond 40 characters.
    timer = setTimeout(clearToast, Math.max(failed ? MIN_FAILURE_MS : MIN_TOAST_MS, text.length * MS_PER_CHARACTER));
    // An empty text removes the toast.
    set({ toast: text ? { text, failed } : undefined });
  };

  /** Never rejects: a failure becomes a toast, with `fallback` where it has no message. Tells whether the work ended well. */
  const attempt = async (fallback: string, work: () => Promise<void>): Promise<boolean> => {
    try {
      await work();
      return true;
    } catch (error) {
      showToast(failureText(error, fallback), 'failure');
      return false;
    }
  };

  return { showToast, clearToast, attempt };
}
