import type { Task } from '../../../contracts/task.ts';
import { reopenApprovals } from '../state/approval-prompt.ts';
import { findHistoryEntry } from '../state/history.ts';
import { selectShownTaskId } from '../state/selectors.ts';
import type { CustomizeTab, FullPage, PaletteMode, TaskDialog } from '../state/shell-state.ts';
import type { ShellStore, StateChange } from '../state/shell-store.ts';
import { flagsOfView } from '../state/workspace-tabs.ts';

/** What the user asks of a task has to show, so whatever covers the task gives way. */
export const taskInFront: StateChange = { page: undefined, settingsSection: undefined, accountOpen: false };

export function navigationOperations({ get, set }: ShellStore) {
  const selectTask = (taskId: string, also: StateChange = {}) =>
    set((state) => ({ selectedId: taskId, ...reopenApprovals(state, taskId), ...also }));

  /** For a task that the user has asked to see. */
  const goToTask = (taskId: string, also: StateChange = {}) =>
    selectTask(taskId, { ...taskInFront, toolView: undefined, ...also });

  const openPage = (page: FullPage, also: StateChange = {}) =>
    set({ ...taskInFront, page, ...flagsOfView(), outputPanelOpen: false, bottomTool: undefined, ...also });

  /** With a name, only that page is closed. */
  const closePage = (named?: FullPage) => set(({ page }) => (!named || named === page ? { page: undefined } : {}));

  return {
    selectTask,
    goToTask,
    closePage,
    navigateHistory: (step: -1 | 1) => {
      const entry = findHistoryEntry(get(), step);
      if (entry) goToTask(entry.id, { history: { ...get().history, index: entry.index } });
    },
    /** Goes round; from a task outside the list it counts from the first. */
    stepThroughTasks: (tasks: readonly Task[], step: -1 | 1) => {
      const shownId = selectShownTaskId(get());
      const index = Math.max(
        0,
        tasks.findIndex(({ id }) => id === shownId),
      );
      const task = tasks.at((index + step) % tasks.length);
      if (task) goToTask(task.id);
    },

    openCustomize: (tab: CustomizeTab = get().customizeTab) => openPage('customize', { customizeTab: tab }),
    openLibrary: () => openPage('library'),
    openImages: () => openPage('images'),
    openResearch: (seed = '') => openPage('research', { researchSeed: seed }),
    /** With a task, the centre starts a new automation for it. */
    openAutomations: (taskId?: string) => openPage('automations', { automationTaskId: taskId }),
    openGoal: () => openPage('goal'),

    openSettings: (section = 'general') => set({ settingsSection: section, accountOpen: false }),
    closeSettings: () => set({ settingsSection: undefined }),
    openAccount: () => set({ accountOpen: true, settingsSection: undefined }),
    closeAccount: () => set({ accountOpen: false }),
    openPalette: (mode: PaletteMode, query = get().palette?.query ?? '') => set({ palette: { mode, query } }),
    closePalette: () => set({ palette: undefined }),
    openFind: () => set(({ findRequests }) => ({ findRequests: findRequests + 1, palette: undefined })),
    closeFind: () => set({ findRequests: 0 }),
    showActivity: (activityOpen: boolean) => set({ activityOpen }),
    /** The view is a face of the sidebar, which a page hides. */
    toggleActivity: () =>
      set(({ activityOpen, sidebarOpen, page }) => ({
        activityOpen: !activityOpen || !sidebarOpen || page !== undefined,
        sidebarOpen: true,
        ...taskInFront,
      })),
    openDialog: (dialog: TaskDialog) => set({ dialog }),
    closeDialog: () => set({ dialog: undefined }),
    closeErrorBox: () => set({ errorBox: undefined }),
    closeMarkdownViewer: () => set({ markdownPreview: undefined }),
    closeApproval: (approvalId: string) =>
      set(({ closedApprovalIds }) => ({ closedApprovalIds: [...closedApprovalIds, approvalId] })),
  };
}
