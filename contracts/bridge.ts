// Everything that crosses between a page and the main process. The page's bridge, its types and the registration of
// the handlers all follow from the three tables of this file.

import type { AgentEvent, ContextMetrics, RunInput, StartedRun } from './run.ts';
import type { DataRecoveryStatus, ProviderInput, PublicSettings, SettingsInput } from './settings.ts';
import type {
  AgentPreferences,
  ApprovalListItem,
  ApprovalStatus,
  AttachmentRecord,
  InteractionMode,
  Task,
  TaskControlInput,
  TaskSearchResult,
} from './task.ts';
import type {
  CustomThemeImage,
  DeepLinkAction,
  MenuCommand,
  PastedFiles,
  ThemeImageFormat,
  WindowAction,
  WindowPresentation,
} from './window.ts';

/** A row exists at run time only as a name; its signature lives in the type. */
interface Row<Signature> {
  readonly signature?: Signature;
}
const row = <Signature>(): Row<Signature> => ({});

export interface BootstrapSnapshot {
  settings: PublicSettings;
  tasks: Task[];
  dataRecovery: DataRecoveryStatus;
}

type OfTask<Fields = unknown> = { taskId: string } & Fields;
/** An attachment before the page has given it an id. */
export type ChosenAttachment = Omit<AttachmentRecord, 'id'>;

/** The page waits for the answer. A request that opens a dialog answers nothing when the user cancels it. */
export const requests = {
  // Start-up and appearance
  bootstrap: row<() => BootstrapSnapshot>(),
  chooseCustomTheme: row<() => CustomThemeImage | undefined>(),
  loadCustomTheme: row<(id: string, format: ThemeImageFormat) => CustomThemeImage | undefined>(),
  removeCustomTheme: row<(id: string, format: ThemeImageFormat) => void>(),

  // Local identity and vault

  // Tasks and projects
  createTask: row<(title?: string) => Task>(),
  exportTaskHtml: row<(taskId: string) => { path: string; bytes: number } | undefined>(),
  activateWorkspace: row<(path: string) => PublicSettings>(),
  removeRecentWorkspace: row<(path: string) => PublicSettings>(),
  renameWorkspace: row<(input: { path: string; name: string }) => PublicSettings>(),
  renameTask: row<(taskId: string, title: string) => Task>(),
  setTaskPinned: row<(taskId: string, pinned: boolean) => Task>(),
  moveTask: row<(input: OfTask<{ workspacePath: string }>) => Task>(),
  forkTask: row<(taskId: string, messageId?: string) => Task>(),
  searchTasks: row<(query: string, limit?: number) => TaskSearchResult[]>(),
  deleteTask: row<(taskId: string) => void>(),
  setTaskArchived: row<(taskId: string, archived: boolean) => Task>(),
  openTaskWorkspace: row<(taskId: string) => string>(),
  setTaskProfessionalProfile:
    row<(input: OfTask<{ professionalProfile: string }>) => { task: Task; settings: PublicSettings }>(),
  updateTaskControl: row<(input: OfTask<TaskControlInput>) => Task>(),
  updateTaskPreferences: row<(input: OfTask<{ preferences: Partial<AgentPreferences> }>) => Task>(),
  setTaskInteractionMode: row<(input: OfTask<{ mode: InteractionMode }>) => Task>(),
  inspectTaskContext: row<(taskId: string) => ContextMetrics>(),
  compactTaskContext: row<(taskId: string) => { task: Task; metrics: ContextMetrics }>(),
  cancelTaskCompaction: row<(taskId: string) => boolean>(),
  restoreTaskContext: row<(taskId: string) => Task>(),
  chooseWorkspace: row<() => PublicSettings | undefined>(),
  openDroppedWorkspaces: row<(paths: string[]) => PublicSettings>(),

  // Task environment and git

  // Automations

  // Runs, follow-ups, approvals and questions
  sendMessage: row<(input: RunInput) => Task>(),
  startRun: row<(input: RunInput) => StartedRun>(),
  retryRun: row<(input: OfTask) => StartedRun>(),
  stopRun: row<(input: { taskId?: string; runId?: string }) => boolean>(),
  queueFollowUp: row<(input: RunInput & { manualOnly?: boolean }) => Task>(),
  updateFollowUp: row<(input: OfTask<{ messageId: string; prompt: string }>) => Task>(),
  moveFollowUp: row<(input: OfTask<{ messageId: string; direction: -1 | 1 }>) => Task>(),
  reorderFollowUps: row<(input: OfTask<{ messageIds: string[] }>) => Task>(),
  steerRun: row<(input: OfTask<{ messageId: string }>) => Task>(),
  deleteFollowUp: row<(input: OfTask<{ messageId: string }>) => Task>(),
  setFollowUpQueueEnabled: row<(input: OfTask<{ enabled: boolean }>) => Task>(),
  startNextFollowUp: row<(taskId: string) => Task>(),
  listApprovals: row<(filter?: { status?: ApprovalStatus | 'all'; limit?: number }) => ApprovalListItem[]>(),
  resolveApproval:
    row<(input: { approvalId: string; approved: boolean; source?: 'task-card' | 'approval-center' }) => Task>(),
  resolveUserInput:
    row<(input: { requestId: string; answers?: Record<string, string>; dismissed?: boolean }) => Task>(),

  // Change review
  acceptChanges: row<(input: OfTask<{ changeIds: string[] }>) => Task>(),
  revertChanges: row<(input: OfTask<{ changeIds: string[] }>) => { ok: boolean; message: string; task: Task }>(),

  // Settings and model providers
  saveSettings: row<(input: SettingsInput) => PublicSettings>(),
  saveProvider: row<(input: ProviderInput) => PublicSettings>(),

  // Extensions

  // Research and the controlled browser

  // Attachments
  chooseAttachments: row<() => ChosenAttachment[]>(),
  attachWorkspaceFile: row<(input: OfTask<{ path: string }>) => ChosenAttachment>(),
  authorizeDroppedFiles: row<(paths: string[]) => ChosenAttachment[]>(),
  importPastedFiles: row<(pasted: PastedFiles) => ChosenAttachment[]>(),
  attachmentThumbnail: row<(path: string, taskId: string) => string | undefined>(),

  // Dictation and updates

  // Window and outside links. The three that open a path answer the file manager's error text, empty on success.
  openExternal: row<(url: string) => void>(),
  openResearchPortal: row<(url: string) => void>(),
  openPath: row<(path?: string, taskId?: string) => string>(),
  revealPath: row<(path?: string, taskId?: string) => string>(),
  openLibraryFile: row<(path: string, taskId: string, reveal?: boolean) => string>(),
  showAbout: row<() => true>(),
  zoomWindow: row<(direction: 'in' | 'out' | 'reset') => number>(),

  // Workspace files

  // Command and terminal

  // Runtimes
};

/** Never answered; bad input is ignored. */
export const messages = {
  runMenuCommand: row<(command: MenuCommand) => void>(),
  windowAction: row<(action: WindowAction) => void>(),
  /** Sent by the subscription to deep links, which has no member for it. */
  deepLinksReady: row<() => void>(),
};

export const events = {
  agentEvent: row<AgentEvent>(),
  approvalRequested: row<{ taskId: string; approvalId: string }>(),
  navigateToTask: row<string>(),
  deepLink: row<DeepLinkAction>(),
  windowPresentation: row<WindowPresentation>(),
};

type Signatures<Table> = { [Name in keyof Table]: Table[Name] extends Row<infer Signature> ? Signature : never };
export type Requests = Signatures<typeof requests>;
export type Messages = Signatures<typeof messages>;
export type Events = Signatures<typeof events>;

type PageRequests = {
  [Name in keyof Requests]: (...args: Parameters<Requests[Name]>) => Promise<ReturnType<Requests[Name]>>;
};
type Subscriptions = {
  [Name in keyof Events as `on${Capitalize<Name>}`]: (listener: (payload: Events[Name]) => void) => () => void;
};

/** These take the page's file objects, and the bridge finds their paths on disk. */
interface FileRequests {
  openDroppedWorkspaces(files?: readonly File[]): Promise<PublicSettings>;
  authorizeDroppedFiles(files?: readonly File[]): Promise<ChosenAttachment[]>;
  importPastedFiles(files?: readonly File[]): Promise<ChosenAttachment[]>;
}

/** What a page finds as `window.quillfen`. */
export type DesktopBridge = Omit<PageRequests, keyof FileRequests> &
  FileRequests &
  Omit<Messages, 'deepLinksReady'> &
  Subscriptions & {
    /** Node's identifier of the operating system. */
    platform: string;
  };
