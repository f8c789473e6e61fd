import { selectShownTaskId, selectTaskLists } from './selectors.ts';
import type { ShellState } from './shell-state.ts';
import type { StateChange } from './shell-store.ts';

const MAX_HISTORY_ENTRIES = 100;

/** A task that stands in for a vanished one becomes the selection, or any run that reorders the list would switch tasks. */
export function keepShownTask(state: ShellState): StateChange | undefined {
  const shownId = selectShownTaskId(state);
  return shownId && shownId !== state.selectedId ? { selectedId: shownId } : undefined;
}

export function recordSelection({ selectedId, history }: ShellState, before: ShellState): StateChange | undefined {
  if (!selectedId || selectedId === before.selectedId || history.ids[history.index] === selectedId) return undefined;
  const ids = [...history.ids.slice(0, history.index + 1), selectedId].slice(-MAX_HISTORY_ENTRIES);
  return { history: { ids, index: ids.length - 1 } };
}

/** The nearest entry in that direction whose task can still be shown. */
export function findHistoryEntry(state: ShellState, step: -1 | 1): { id: string; index: number } | undefined {
  const { visibleIds } = selectTaskLists(state);
  for (let index = state.history.index + step; ; index += step) {
    const id = state.history.ids[index];
    if (id === undefined) return undefined;
    if (visibleIds.has(id)) return { id, index };
  }
}
