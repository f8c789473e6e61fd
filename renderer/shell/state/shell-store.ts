/*
 * Holds the shell's state and tells its listeners when it is replaced. A change is merged into a
 * copy, the consequences add to that copy one after another, and only the finished result becomes
 * the current state.
 */
import { promptNextApproval } from './approval-prompt.ts';
import { keepShownTask, recordSelection } from './history.ts';
import type { ShellState } from './shell-state.ts';
import { followViewWithTab, restoreTaskTabs } from './workspace-tabs.ts';

export type StateChange = Partial<ShellState>;

export interface ShellStore {
  get: () => ShellState;
  set: (change: StateChange | ((state: ShellState) => StateChange)) => void;
  subscribe: (listener: () => void) => () => void;
}

/** What follows from a change. They apply in this order within the change itself, so no state between shows. */
const consequences: ((state: ShellState, before: ShellState) => StateChange | undefined)[] = [
  keepShownTask,
  recordSelection,
  restoreTaskTabs,
  followViewWithTab,
  promptNextApproval,
];

export function createShellStore(initial: ShellState): ShellStore {
  let state = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => state,
    set(change) {
      const before = state;
      let next = { ...before, ...(typeof change === 'function' ? change(before) : change) };
      // `before` stays the state prior to the whole change, while `next` grows: if `keepShownTask`
      // selects another task, `recordSelection` sees that selection and records it.
      for (const consequence of consequences) {
        const more = consequence(next, before);
        if (more) next = { ...next, ...more };
      }
      state = next;
      // The new state is already in place, so a listener that calls `get` reads it.
      for (const listener of listeners) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}
