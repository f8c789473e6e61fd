import type { Task } from '../../../contracts/task.ts';
import { reopenApprovals } from '../state/approval-prompt.ts';
import { findHistoryEntry } from '../state/history.ts';
import { selectShownTaskId } from '../state/selectors.ts';
import type { CustomizeTab, FullPage, PaletteMode, TaskDialog } from '../state/shell-state.ts';
import type { ShellStore, StateChange } from '../state/shell-store.ts';
import { flagsOfView } from '../state/workspace-tabs.ts';
import { isOffered } from '../surfaces.ts';

export function navigationOperations({ get, set }: ShellStore) {
  const selectTask = (taskId: string, also: StateChange = {}) =>
    set((state) => ({ selectedId: taskId, ...reopenApprovals(state, taskId), ...also }));

  const openPage = (page: FullPage, also: StateChange = {}) => {
    if (isOffered(page)) set({ page, ...flagsOfView(), outputPanelOpen: false, bottomTool: undefined, ...also });
  };

  /** Closes the open page if it is one of those named, or whichever it is when none is named. */
  const closePage = (...pages: FullPage[]) =>
    set(({ page }) => (pages.length === 0 || (page && pages.includes(page)) ? { page: undefined } : {}));

  return {
    selectTask,
    closePage,
    navigateHistory: (step: -1 | 1) => {
      const entry = findHistoryEntry(get(), step);
      if (entry) selectTask(entry.id, { history: { ...get().history, index: entry.index }, toolView: undefined });
    },
    /** Goes round; from a task outside the list it counts from the first. */
    stepThroughTasks: (tasks: readonly Task[], step: -1 | 1) => {
      const shownId = selectShownTaskId(get());
      const index = Math.max(
        0,
        tasks.findIndex(({ id }) => id === shownId),
      );
      const task = tasks.at((index + step) % tasks.length);
      if (task) selectTask(task.id, { toolView: undefined });
    },

    openCustomize: (tab: CustomizeTab = get().customizeTab) => openPage('customize', { customizeTab: tab }),
    openLibrary: () => openPage('library'),
    openImages: () => openPage('images'),
    openResearch: (seed = '') => openPage('research', { researchSeed: seed }),
    /** With a task, the centre starts a new automation for it. */
    openAutomations: (taskId?: string) => openPage('automations', { automationTaskId: taskId }),
    openGoal: () => openPage('goal'),

    openSettings: (section = 'general') => {
      if (isOffered('settings')) set({ settingsSection: section, accountOpen: false });
    },
    closeSettings: () => set({ settingsSection: undefined }),
    openAccount: () => {
      if (isOffered('account')) set({ accountOpen: true, settingsSection: undefined });
    },
    closeAccount: () => set({ accountOpen: false }),
    openPalette: (mode: PaletteMode, query = get().palette?.query ?? '') => set({ palette: { mode, query } }),
    closePalette: () => set({ palette: undefined }),
    openFind: () => set({ findOpen: true, palette: undefined }),
    closeFind: () => set({ findOpen: false }),
    showActivity: (activityOpen: boolean) => set({ activityOpen }),
    /** The view is a face of the sidebar, which a page hides. */
    toggleActivity: () =>
      set(({ activityOpen, sidebarOpen, page }) => ({
        activityOpen: !activityOpen || !sidebarOpen || page !== undefined,
        sidebarOpen: true,
        page: undefined,
      })),
    openDialog: (dialog: TaskDialog) => set({ dialog }),
    closeDialog: () => set({ dialog: undefined }),
    closeMarkdownViewer: () => set({ markdownPreview: undefined }),
    closeApproval: (approvalId: string) =>
      set(({ closedApprovalIds }) => ({ closedApprovalIds: [...closedApprovalIds, approvalId] })),
  };
}
