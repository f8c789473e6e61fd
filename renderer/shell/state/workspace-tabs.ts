import { selectRightPaneView, selectShownTaskId, selectTabs } from './selectors.ts';
import type { RightPaneFlags, RightPaneView, ShellState, TaskTabs } from './shell-state.ts';
import type { StateChange } from './shell-store.ts';

/** The flags under which the right workspace shows this view and no other; without a view it is closed. */
export function flagsOfView(view?: RightPaneView): RightPaneFlags {
  const isTool = view !== 'professional' && view !== 'side-chat' && view !== 'home';
  return {
    inspectorOpen: view === 'professional',
    toolView: isTool ? view : undefined,
    sideChatOpen: view === 'side-chat',
    homeOpen: view === 'home',
  };
}

export function withTabs(state: ShellState, tabs: TaskTabs): StateChange {
  return { workspaceTabs: { ...state.workspaceTabs, [selectShownTaskId(state)]: tabs } };
}

export function withNewTab(state: ShellState, view: RightPaneView): StateChange {
  const id = crypto.randomUUID();
  return withTabs(state, { tabs: [...selectTabs(state).tabs, { id, view }], activeTabId: id });
}

/** A task switch brings back what that task showed last. The first selection is no switch. */
export function restoreTaskTabs(state: ShellState, before: ShellState): StateChange | undefined {
  const leftId = selectShownTaskId(before);
  if (!leftId || leftId === selectShownTaskId(state)) return undefined;
  const { tabs, activeTabId } = selectTabs(state);
  const tab = tabs.find(({ id }) => id === activeTabId) ?? tabs[0];
  return flagsOfView(tab?.view);
}

/** Whatever view the right workspace shows, its active tab is one of that view. */
export function followViewWithTab(state: ShellState): StateChange | undefined {
  const view = selectRightPaneView(state);
  if (!view || !state.booted) return undefined;
  const { tabs, activeTabId } = selectTabs(state);
  if (tabs.some((tab) => tab.id === activeTabId && tab.view === view)) return undefined;
  const first = tabs.find((tab) => tab.view === view);
  return first ? withTabs(state, { tabs, activeTabId: first.id }) : withNewTab(state, view);
}
