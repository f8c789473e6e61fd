import type { AutomationRecord } from '../../../contracts/automations.ts';
import type { Events } from '../../../contracts/bridge.ts';
import type { DataRecoveryStatus, PublicSettings } from '../../../contracts/settings.ts';
import type { AttachmentRecord, Task } from '../../../contracts/task.ts';
import type { VaultState } from '../../../contracts/vault.ts';
import type { DeepLinkAction } from '../../../contracts/window.ts';
import type { WorkspacePreview } from '../../../contracts/workspace.ts';
import type { AppearancePreferences } from '../appearance/preferences.ts';

export type FullPage = 'customize' | 'library' | 'images' | 'research' | 'automations' | 'goal';
export type CustomizeTab = 'plugins' | 'skills';
export type PaletteMode = 'commands' | 'tasks';

export type ToolView = 'files' | 'browser' | 'terminal' | 'changes' | 'preview' | 'ocr' | 'analysis';
export type RightPaneView = ToolView | 'professional' | 'side-chat' | 'home';

/** A task's changes as its repository shows them, or as the agent's tools have recorded them. */
export type ChangesSource = 'git' | 'task';

export interface WorkspaceTabDetails {
  title?: string;
  browserUrl?: string;
  filePath?: string;
  changesSource?: ChangesSource;
}

export interface WorkspaceTab extends WorkspaceTabDetails {
  id: string;
  view: RightPaneView;
}

export interface TaskTabs {
  tabs: WorkspaceTab[];
  /** Empty while there is no tab. */
  activeTabId: string;
}

export interface QuickChat {
  /** The chat's own task; empty before its first question. */
  taskId: string;
  /** The question in its box. */
  draft: string;
}

export type TaskDialog =
  | { kind: 'rename-task' | 'move-task' | 'delete-task'; taskId: string }
  | { kind: 'edit-project' | 'archive-project' | 'remove-project'; path: string };

/** The page's copies of what the main process owns. */
interface Records {
  /** Until then the records are empty, and nothing changes them. */
  booted: boolean;
  bootstrapError: string;
  settings: PublicSettings;
  tasks: Task[];
  /** `tasks` without the text streamed since the last other change. Lists read this, so a delta never redraws them. */
  listedTasks: Task[];
  dataRecovery?: DataRecoveryStatus;
  vault: VaultState;
  automations: AutomationRecord[];
}

interface TaskWork {
  nextTurnAttachments: Record<string, AttachmentRecord[]>;
  /** Taken over once by the composer. */
  initialPrompts: Record<string, string>;
  /** Tasks that show already but have no stored record yet. */
  creatingTaskIds: string[];
  /** The text of the prompt box, which outlasts the pages that take the composer's place. */
  promptDraft: string;
  sharingTaskId: string;
  deleting: boolean;
  approvalPrompt?: { taskId: string; approvalId: string };
  /** Pending approvals whose dialog the user has closed. */
  closedApprovalIds: string[];
}

interface Navigation {
  /** May name a task that is gone while no other can be shown; `selectShownTaskId` is empty then. */
  selectedId: string;
  history: { ids: string[]; index: number };
  page?: FullPage;
  customizeTab: CustomizeTab;
  researchSeed: string;
  /** The automation centre starts a new automation for this task. */
  automationTaskId?: string;
  /** The section in which the open settings page starts. */
  settingsSection?: string;
  accountOpen: boolean;
  palette?: { mode: PaletteMode; query: string };
  /** How often the find bar was asked for since it opened; 0 while it is closed. */
  findRequests: number;
  activityOpen: boolean;
  dialog?: TaskDialog;
  markdownPreview?: { preview: WorkspacePreview; taskId: string };
  pendingDeepLink?: DeepLinkAction;
  errorBox?: Events['errorBox'];
  toast?: { text: string; failed: boolean };
}

export interface RightPaneFlags {
  inspectorOpen: boolean;
  toolView?: ToolView;
  sideChatOpen: boolean;
  homeOpen: boolean;
}

interface Layout extends RightPaneFlags {
  sidebarOpen: boolean;
  sidebarPeek: boolean;
  sidebarWidth: number;
  rightWorkspaceWidth: number;
  rightWorkspaceExpanded: boolean;
  workspaceTabs: Record<string, TaskTabs>;
  outputPanelOpen: boolean;
  bottomTool?: ToolView;
  /** The user has asked for the terminal, whose input line has yet to take the caret. */
  terminalAwaitsCaret?: boolean;
  toolDrawerHeight: number;
  maximized: boolean;
  /** By lower-cased path. Without an entry only the current project is expanded. */
  projectExpansion: Record<string, boolean>;
  /** By the id of the task beside which each was opened. */
  quickChats: Record<string, QuickChat>;
}

export interface ReadMarks {
  /** Nothing older counts as unread. */
  activityBaseline: string;
  /** By task id, the task's `updatedAt` when it was last read. */
  activityReadAt: Record<string, string>;
}

interface Appearance {
  appearance: AppearancePreferences;
  systemPrefersDark: boolean;
  customThemeUrl: string;
  customThemeBusy: boolean;
  customThemeError: string;
}

export interface ShellState extends Records, TaskWork, Navigation, Layout, ReadMarks, Appearance {}
