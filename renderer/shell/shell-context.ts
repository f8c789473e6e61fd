import { createContext, use, useRef, useSyncExternalStore } from 'react';
import { isSameList } from '../kit/kit.ts';
import type { Shell } from './shell.ts';
import type { ReadMarks, ShellState } from './state/shell-state.ts';

export const ShellContext = createContext<Shell | undefined>(undefined);

export function useShell(): Shell {
  const shell = use(ShellContext);
  if (!shell) throw new Error('useShell is called outside AppShell');
  return shell;
}

/** Renders again only when the selected value changes, so `select` must not build a new object each time. */
export function useShellState<Value>(select: (state: ShellState) => Value): Value {
  const { store } = useShell();
  return useSyncExternalStore(store.subscribe, () => select(store.get()));
}

/** For a selector that builds a list: renders again only when an element changes. */
export function useShellList<Item>(select: (state: ShellState) => Item[]): Item[] {
  const last = useRef<Item[]>([]);
  return useShellState((state) => {
    const list = select(state);
    if (!isSameList(list, last.current)) last.current = list;
    return last.current;
  });
}

export function useReadMarks(): ReadMarks {
  return {
    activityBaseline: useShellState((state) => state.activityBaseline),
    activityReadAt: useShellState((state) => state.activityReadAt),
  };
}
