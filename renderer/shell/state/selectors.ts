import { isUnreadRun } from '../../../contracts/automations.ts';
import type { PublicProvider, RecentWorkspace } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import {
  createTaskRecord,
  inProject,
  isMacPlatform,
  localEnvironment,
  newestFirst,
  taskInProject,
} from '../../kit/kit.ts';
import type { QuickChat, ReadMarks, RightPaneView, ShellState, TaskTabs } from './shell-state.ts';

/** Stands for the selected task while there is none, so that every component always has a task. */
export const placeholderTask = createTaskRecord('请选择项目文件夹');

export interface TaskLists {
  /** Every task that is no sub-task, also those of closed projects. */
  topLevel: Task[];
  /** Those of the open projects: the only ones that can be shown. */
  visibleIds: ReadonlySet<string>;
  /** Pinned ones first, then the latest change first. */
  active: Task[];
  archived: Task[];
}

function buildTaskLists(tasks: Task[], projects: RecentWorkspace[]): TaskLists {
  const memberships = projects.map(({ path }) => inProject(path));
  const topLevel = tasks.filter((task) => !task.collaboration);
  const visibleTasks = topLevel.filter((task) => memberships.some((contains) => contains(task)));
  return {
    topLevel,
    visibleIds: new Set(visibleTasks.map(({ id }) => id)),
    active: visibleTasks
      .filter((task) => !task.archivedAt)
      .sort((a, b) => newestFirst(a.pinnedAt ?? '', b.pinnedAt ?? '') || newestFirst(a.updatedAt, b.updatedAt)),
    archived: visibleTasks.filter((task) => task.archivedAt),
  };
}

const builtLists = new WeakMap<Task[], { projects: RecentWorkspace[]; lists: TaskLists }>();

export function selectTaskLists({ listedTasks, settings }: ShellState): TaskLists {
  const built = builtLists.get(listedTasks);
  if (built?.projects === settings.recentWorkspaces) return built.lists;
  const lists = buildTaskLists(listedTasks, settings.recentWorkspaces);
  builtLists.set(listedTasks, { projects: settings.recentWorkspaces, lists });
  return lists;
}

export const selectActiveTasks = (state: ShellState) => selectTaskLists(state).active;
export const selectArchivedTasks = (state: ShellState) => selectTaskLists(state).archived;

/** Empty while no task can be shown. */
export function selectShownTaskId(state: ShellState): string {
  const { visibleIds, active, archived } = selectTaskLists(state);
  return visibleIds.has(state.selectedId) ? state.selectedId : ((active[0] ?? archived[0])?.id ?? '');
}

export function findTask(state: ShellState, taskId: string | undefined): Task | undefined {
  return taskId ? state.tasks.find(({ id }) => id === taskId) : undefined;
}

/** Changes with every streamed delta of the task. */
export function selectSelectedTask(state: ShellState): Task {
  return findTask(state, selectShownTaskId(state)) ?? placeholderTask;
}

/** The selected task for everything that does not show the answer being written. */
export function selectListedTask(state: ShellState): Task {
  const shownId = selectShownTaskId(state);
  return state.listedTasks.find(({ id }) => id === shownId) ?? placeholderTask;
}

/** The open project that holds the selected task's own folder; of projects within each other, the innermost. */
export function selectShownProject(state: ShellState): RecentWorkspace | undefined {
  const { environment, workspacePath } = selectListedTask(state);
  const folder = environment.sourceWorkspacePath || workspacePath;
  const place = { workspacePath: folder, environment: localEnvironment(folder) };
  return state.settings.recentWorkspaces
    .filter(({ path }) => taskInProject(place, path))
    .toSorted((a, b) => b.path.length - a.path.length)[0];
}

/** In the order of their making: the task list's own order changes with every event, and their cards would jump. */
export function selectSubTasks(state: ShellState): Task[] {
  const shownId = selectShownTaskId(state);
  return state.tasks
    .filter((task) => task.collaboration?.parentTaskId === shownId)
    .sort((a, b) => a.createdAt.localeCompare(b.createdAt) || a.id.localeCompare(b.id));
}

export function selectActiveProvider({ settings }: ShellState): PublicProvider | undefined {
  return settings.providers.find(({ id }) => id === settings.activeProviderId);
}

export function isChangedSinceRead(task: Task, { activityReadAt, activityBaseline }: ReadMarks): boolean {
  return task.updatedAt > (activityReadAt[task.id] ?? activityBaseline);
}

export function isUnreadTask(task: Task, marks: ReadMarks): boolean {
  return task.status !== 'idle' && isChangedSinceRead(task, marks);
}

export function selectAutomationUnread({ automations }: Pick<ShellState, 'automations'>): number {
  return automations.reduce((count, { runs }) => count + runs.filter(isUnreadRun).length, 0);
}

/** Names the automations that return to one of these tasks, and can't run without it; empty without any. */
export function nameDependentAutomations({ automations }: ShellState, taskIds: readonly string[]): string {
  const dependent = automations.filter(
    ({ status, destination, taskId = '' }) =>
      status !== 'completed' && destination === 'existing-task' && taskIds.includes(taskId),
  );
  return dependent.length > 0 ? `自动化${dependent.map(({ name }) => `“${name}”`).join('、')}` : '';
}

export function selectActivityUnread(state: ShellState): number {
  return selectActiveTasks(state).filter((task) => isUnreadTask(task, state)).length + selectAutomationUnread(state);
}

function flaggedView({ inspectorOpen, toolView, sideChatOpen, homeOpen }: ShellState): RightPaneView | undefined {
  if (inspectorOpen) return 'professional';
  return toolView ?? (sideChatOpen ? 'side-chat' : homeOpen ? 'home' : undefined);
}

export function selectRightPaneView(state: ShellState): RightPaneView | undefined {
  return state.page ? undefined : flaggedView(state);
}

const newQuickChat: QuickChat = { taskId: '', draft: '' };

/** By default the one beside the shown task. */
export function selectQuickChat(state: ShellState, besideTaskId = selectShownTaskId(state)): QuickChat {
  return state.quickChats[besideTaskId] ?? newQuickChat;
}

/** Whether the user sees the conversation of this task: in the middle, or as the side chat. */
export function isTaskOnScreen(state: ShellState, taskId: string): boolean {
  if (state.page || state.settingsSection) return false;
  return (
    taskId === selectShownTaskId(state) ||
    (taskId === selectQuickChat(state).taskId && selectRightPaneView(state) === 'side-chat')
  );
}

/** How the output panel shows, if it is open. */
export function selectOutputPresentation(state: ShellState): 'docked' | 'popover' | undefined {
  if (state.page) return undefined;
  return state.maximized && !flaggedView(state) ? 'docked' : 'popover';
}

export function selectOutputPanelDocked(state: ShellState): boolean {
  return state.outputPanelOpen && selectOutputPresentation(state) === 'docked' && selectShownTaskId(state) !== '';
}

export function selectRightAreaShown(state: ShellState): boolean {
  return flaggedView(state) !== undefined || selectOutputPanelDocked(state);
}

/** A page takes the lists' room where the rail remains as the way back; the macOS layout has no rail. */
export function selectSidebarHidden({ sidebarOpen, page }: ShellState): boolean {
  return !sidebarOpen || (page !== undefined && !isMacPlatform);
}

export function selectSidebarPeeking({ sidebarPeek, sidebarOpen, page }: ShellState): boolean {
  return sidebarPeek && !sidebarOpen && !page;
}

const noTabs: TaskTabs = { tabs: [], activeTabId: '' };

export function selectTabs(state: ShellState): TaskTabs {
  return state.workspaceTabs[selectShownTaskId(state)] ?? noTabs;
}

export function selectDarkAppearance({ appearance, systemPrefersDark }: ShellState): boolean {
  return appearance.mode === 'dark' || (appearance.mode === 'system' && systemPrefersDark);
}

export function selectHasWallpaper({ appearance, customThemeUrl }: ShellState): boolean {
  return appearance.scene === 'custom' ? customThemeUrl !== '' : appearance.scene !== 'none';
}
