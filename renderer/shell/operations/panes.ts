/*
 * Changes the state of the sidebar, the right workspace with its tabs, and the bottom panel. The
 * view on show is a set of flags made by flagsOfView, while tabs are kept through withTabs;
 * operations that switch tabs write both in one set, so that they agree. Showing a tool, the home
 * view or a side chat also clears whatever page, settings or account view covers the task. The one
 * thing kept outside the store is the timer that ends a sidebar peek.
 */
import { clampSidePanelWidth, windowSize } from '../../kit/kit.ts';
import {
  selectQuickChat,
  selectRightAreaShown,
  selectRightPaneView,
  selectShownTaskId,
  selectTabs,
} from '../state/selectors.ts';
import type { QuickChat, RightPaneView, ToolView, WorkspaceTab, WorkspaceTabDetails } from '../state/shell-state.ts';
import type { ShellStore, StateChange } from '../state/shell-store.ts';
import { flagsOfView, withNewTab, withTabs } from '../state/workspace-tabs.ts';
import { taskInFront } from './navigation.ts';

const PEEK_END_MS = 180;
const WIDE_WINDOW_PX = 1280;
const NARROW_WORKSPACE_PX = 332;
const NEW_TAB_WINDOW_SHARE = 0.42;

/**
 * mergeTabDetails compares just these fields; a detail missing from this list would not count as a
 * change by itself.
 */
const detailNames = ['title', 'browserUrl', 'filePath', 'changesSource'] as const;

/**
 * Without a view, the flags are those of no view at all.
 */
const showing = (view?: RightPaneView): StateChange => ({ ...flagsOfView(view), outputPanelOpen: false });
const closed: StateChange = { ...showing(), rightWorkspaceExpanded: false };

export function sidebarOperations({ get, set }: ShellStore) {
  let peekEnd: ReturnType<typeof setTimeout> | undefined;
  // Opening or closing the sidebar for good also ends a peek.
  const showSidebar = (sidebarOpen: boolean) => set({ sidebarOpen, sidebarPeek: false });
  return {
    showSidebar,
    toggleSidebar: () => showSidebar(!get().sidebarOpen),
    resizeSidebar: (sidebarWidth: number) => set({ sidebarWidth }),
    startSidebarPeek: () => {
      // Cancels a pending end, so a pointer that returns within PEEK_END_MS keeps the peek open.
      clearTimeout(peekEnd);
      if (!get().sidebarOpen) set({ sidebarPeek: true });
    },
    endSidebarPeek: () => {
      // Clears the earlier timer first, so that repeated calls leave one timer and the delay
      // counts from the last call.
      clearTimeout(peekEnd);
      if (get().sidebarPeek) peekEnd = setTimeout(() => set({ sidebarPeek: false }), PEEK_END_MS);
    },
    // The path is stored in lower case, so spellings that differ only in case share one entry; a
    // lookup must lower it too.
    expandProject: (path: string, expanded: boolean) =>
      set(({ projectExpansion }) => ({ projectExpansion: { ...projectExpansion, [path.toLowerCase()]: expanded } })),
  };
}

export function rightPaneOperations({ get, set }: ShellStore) {
  // "also" is spread last and can override the flags and the cleared page.
  const showView = (view: RightPaneView | undefined, also: StateChange = {}) =>
    set({ ...showing(view), ...taskInFront, ...also });
  // Set on every opening, so choosing another tool withdraws a terminal's outstanding wait for the
  // caret.
  const openTool = (view: ToolView) => showView(view, { terminalAwaitsCaret: view === 'terminal' });
  const closeRightWorkspace = () => set(closed);
  // Chats are stored by the task they stand beside; the change is laid over that task's current
  // chat, and other tasks' chats stay as they are.
  const changeQuickChat = (besideTaskId: string, change: Partial<QuickChat>) =>
    set((state) => {
      const chat = { ...selectQuickChat(state, besideTaskId), ...change };
      return { quickChats: { ...state.quickChats, [besideTaskId]: chat } };
    });
  const showSideChat = (change: Partial<QuickChat>) => {
    changeQuickChat(selectShownTaskId(get()), change);
    showView('side-chat');
  };

  return {
    openTool,
    closeRightWorkspace,
    // A second press hides the view but leaves rightWorkspaceExpanded alone, unlike
    // closeRightWorkspace, which resets it.
    toggleTool: (view: ToolView) => (selectRightPaneView(get()) === view ? set(showing()) : openTool(view)),
    toggleRightPane: () => (selectRightAreaShown(get()) ? closeRightWorkspace() : showView('professional')),
    toggleInspector: () => (get().inspectorOpen ? set({ inspectorOpen: false }) : showView('professional')),
    showHome: () => showView('home'),
    /** Starts a new conversation. */
    openSideChat: (question = '') => showSideChat({ taskId: '', ...(question && { draft: question }) }),
    /** Returns to the current conversation. */
    resumeSideChat: (question = '') => showSideChat(question ? { draft: question } : {}),
    changeQuickChat,
    toggleOutputPanel: () => set(({ outputPanelOpen }) => ({ outputPanelOpen: !outputPanelOpen })),
    resizeRightWorkspace: (rightWorkspaceWidth: number) => set({ rightWorkspaceWidth }),
    toggleRightWorkspaceExpanded: () => set((state) => ({ rightWorkspaceExpanded: !state.rightWorkspaceExpanded })),

    setBottomTool: (bottomTool: ToolView | undefined) => set({ bottomTool }),
    // Both values derive from the earlier bottomTool: with none open, the terminal opens and
    // awaits the caret; with any open, the panel closes and nothing waits.
    toggleBottomPanel: () =>
      set(({ bottomTool }) => ({ bottomTool: bottomTool ? undefined : 'terminal', terminalAwaitsCaret: !bottomTool })),
    noteTerminalHasCaret: () => set({ terminalAwaitsCaret: false }),
    resizeToolDrawer: (toolDrawerHeight: number) => set({ toolDrawerHeight }),
  };
}

export function tabOperations({ get, set }: ShellStore) {
  const activate = (tabs: WorkspaceTab[], tab: WorkspaceTab) =>
    set((state) => ({ ...withTabs(state, { tabs, activeTabId: tab.id }), ...showing(tab.view) }));

  const mergeTabDetails = (tabId: string, details: WorkspaceTabDetails) => {
    const { tabs, activeTabId } = selectTabs(get());
    const tab = tabs.find(({ id }) => id === tabId);
    if (!tab) return;
    const merged = { ...tab, ...details };
    // Repeated reports of the same title or address stop here and cause no state change.
    if (detailNames.every((name) => merged[name] === tab[name])) return;
    set((state) => withTabs(state, { tabs: tabs.map((other) => (other === tab ? merged : other)), activeTabId }));
  };

  return {
    activateTab: (tabId: string) => {
      const { tabs } = selectTabs(get());
      const tab = tabs.find(({ id }) => id === tabId);
      if (tab) activate(tabs, tab);
    },
    closeTab: (tabId: string) => {
      const { tabs, activeTabId } = selectTabs(get());
      const left = tabs.filter(({ id }) => id !== tabId);
      // After the removal, the closed tab's old index points to its right neighbour. Closing B in
      // A, B, C looks at index 1 of A, C and finds C; closing C finds nothing at index 2 and falls
      // back to the last one, B.
      const neighbour = left[tabs.findIndex(({ id }) => id === tabId)] ?? left.at(-1);
      // The last tab has gone, so the whole right workspace closes with it.
      if (!neighbour) set((state) => ({ ...withTabs(state, { tabs: [], activeTabId: '' }), ...closed }));
      else if (tabId === activeTabId) activate(left, neighbour);
      else set((state) => withTabs(state, { tabs: left, activeTabId }));
    },
    newTab: () => {
      const { width } = windowSize();
      // In a wide window a narrow workspace is widened before the tab opens: 1280 × 0.42 rounds to
      // 538, which clampSidePanelWidth may still adjust. A workspace wider than 332 keeps its
      // width.
      if (width >= WIDE_WINDOW_PX && get().rightWorkspaceWidth <= NARROW_WORKSPACE_PX) {
        set({ rightWorkspaceWidth: clampSidePanelWidth(Math.round(width * NEW_TAB_WINDOW_SHARE)) });
      }
      set((state) => ({ ...withNewTab(state, 'home'), ...showing('home') }));
    },
    mergeTabDetails,
    openRecordedChanges: () => {
      set({ ...showing('changes'), ...taskInFront });
      // Tabs are read again after the set above, so the details go to the tab that is active by
      // then.
      mergeTabDetails(selectTabs(get()).activeTabId, { changesSource: 'task' });
    },
    /** A browser tab if there is one; else the active tab turns into one. */
    bringBrowserForward: () => {
      if (!selectShownTaskId(get())) return;
      const { tabs, activeTabId } = selectTabs(get());
      const browsers = tabs.filter(({ view }) => view === 'browser');
      // The active tab wins if it is a browser; otherwise the first browser in the list is used.
      const existing = browsers.find(({ id }) => id === activeTabId) ?? browsers[0];
      // The converted tab keeps the active tab's id, and so its place in the list, but none of its
      // old details such as title or file path.
      const tab: WorkspaceTab = existing ?? { id: activeTabId || crypto.randomUUID(), view: 'browser' };
      activate(activeTabId ? tabs.map((other) => (other.id === tab.id ? tab : other)) : [tab], tab);
    },
  };
}
