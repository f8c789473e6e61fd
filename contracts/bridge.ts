// Everything that crosses between a page and the main process. The page's bridge, its types and the registration of
// the handlers all follow from the three tables of this file.

import type { AnalysisRunSummary, AnalysisRuntimeSnapshot } from './analysis.ts';
import type { DictationRequest, DictationResult } from './dictation.ts';
import type { EnvironmentChoice, GitWorkspaceInfo, UnsavedWork } from './environments.ts';
import type {
  BuiltinMcpPackStatus,
  McpServerInput,
  McpServerSummary,
  PluginRecord,
  ProjectInstructions,
  SkillDetail,
  SkillSummary,
} from './extensions.ts';
import type { ProviderCatalogRequest, ProviderCatalogSnapshot, ProviderProbeResult } from './providers.ts';
import type { AutomationInput, AutomationReadMark, AutomationRecord } from './automations.ts';
import type { AgentReachStatus } from './agent-reach.ts';
import type {
  BrowserView,
  BrowserViewEvent,
  ControlledBrowserState,
  PageInput,
  PageMove,
  PagePoint,
  PageProbe,
  PageSize,
} from './browser.ts';
import type { UpdateSnapshot } from './updates.ts';
import type { VaultState, VaultSyncSelection } from './vault.ts';
import type { RunDiagnostics } from './diagnostics.ts';
import type {
  GitCommitResult,
  GitDiffRequest,
  GitDiffResult,
  GitPushResult,
  GitReviewScope,
  GitReviewSnapshot,
  GitSelection,
} from './git.ts';
import type { CommandResult, TerminalEvent, TerminalSize, TerminalSnapshot } from './terminal.ts';
import type {
  ReferenceExport,
  ReferenceExportInput,
  ResearchRecord,
  ResearchSearchInput,
  ResearchSearchResponse,
} from './research.ts';
import type { TerminologyResponse, TerminologySearchInput } from './terminology.ts';
import type { AgentEvent, ContextMetrics, RunInput, StartedRun } from './run.ts';
import type { DataRecoveryStatus, ProviderInput, PublicSettings, SettingsInput } from './settings.ts';
import type {
  AgentPreferences,
  ApprovalListItem,
  ApprovalStatus,
  AttachmentRecord,
  EnvironmentMode,
  InteractionMode,
  Task,
  TaskControlInput,
  TaskSearchResult,
} from './task.ts';
import type {
  CustomThemeImage,
  DeepLinkAction,
  DialogFolder,
  MenuCommand,
  PageFileDialog,
  PastedFiles,
  ThemeImageFormat,
  WindowAction,
  WindowPresentation,
} from './window.ts';
import type {
  OcrRuntimeSnapshot,
  WorkspaceEntry,
  WorkspaceInfo,
  WorkspacePreview,
  WorkspaceSearchHit,
  WorkspaceWriteResult,
} from './workspace.ts';

/** A row exists at run time only as a name; its signature lives in the type. */
interface Row<Signature> {
  /**
   * Never filled in. The property puts the type parameter into the structure of the row; without
   * it, rows of different signatures would be interchangeable to the type checker, and
   * `Signatures` would have no member to read the signature from. It has to stay optional, because
   * `row` returns an object without it.
   */
  readonly signature?: Signature;
}
/**
 * The type argument must be written out at each call, since no value is passed from which it could
 * be inferred: a bare `row()` would be a `Row<unknown>`, and the name would lose its arguments and
 * answer. The returned object is empty, so code that walks a table at run time can use its keys
 * but learns nothing about parameters or results from the values.
 */
const row = <Signature>(): Row<Signature> => ({});

/**
 * The answer to the `bootstrap` request, which takes no arguments and brings the page's first
 * state in one round trip instead of one request for each part.
 */
export interface BootstrapSnapshot {
  /**
   * The same type comes back from `saveSettings`, `saveProvider` and the workspace requests, and
   * `settingsEvent` delivers it unasked, so a page can replace its copy as a whole whichever way a
   * new one arrives.
   */
  settings: PublicSettings;
  /**
   * Apart from `bootstrap`, no request has a list of tasks as its answer. Requests such as
   * `renameTask` and `setTaskPinned` answer the one task concerned, and `deleteTask` answers
   * nothing, so a page that keeps this list has to fit such answers into it.
   */
  tasks: Task[];
  /**
   * No other row of the three tables names this type, so a page that needs the status later should
   * keep it from here.
   */
  dataRecovery: DataRecoveryStatus;
  /**
   * May be absent, whereas `getLocalVault` has no such case in its signature. A page has to handle
   * a start without it and can ask for the state separately.
   */
  localVault?: VaultState;
}

/**
 * Puts the task's id beside a request's own fields, so that both travel as one object argument.
 * The default `unknown` adds nothing to an intersection: a plain `OfTask`, as `pushGitBranch` and
 * `retryRun` take it, is just `{ taskId: string }`, while `OfTask<{ branch: string }>` demands
 * both fields. Being an intersection and not an extending interface, it also accepts a union for
 * `Fields`.
 */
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
  getLocalVault: row<() => VaultState>(),
  createLocalIdentity: row<(displayName: string) => VaultState>(),
  updateLocalIdentity: row<(displayName: string) => VaultState>(),
  chooseLocalAvatar: row<() => VaultState | undefined>(),
  keepVaultLocalOnly: row<() => VaultState>(),
  chooseVaultFolder: row<() => VaultState | undefined>(),
  updateVaultSyncSelection: row<(selection: VaultSyncSelection) => VaultState>(),
  restoreLocalVault: row<(recoveryKey: string) => VaultState | undefined>(),
  syncLocalVault: row<() => VaultState>(),
  getVaultRecoveryKey: row<() => string>(),
  openVaultFolder: row<() => string | undefined>(),

  // Tasks and projects
  createTask: row<(title?: string) => Task>(),
  exportTaskHtml: row<(taskId: string) => { path: string; bytes: number } | undefined>(),
  activateWorkspacePath: row<(path: string) => PublicSettings>(),
  removeRecentWorkspace: row<(path: string) => PublicSettings>(),
  renameWorkspace: row<(input: { path: string; name: string }) => PublicSettings>(),
  renameTask: row<(taskId: string, title: string) => Task>(),
  setTaskPinned: row<(taskId: string, pinned: boolean) => Task>(),
  moveTaskToWorkspace: row<(input: OfTask<{ workspacePath: string }>) => Task>(),
  forkTask: row<(taskId: string, messageId?: string) => Task>(),
  searchTasks: row<(query: string, limit?: number) => TaskSearchResult[]>(),
  inspectUnsavedWork: row<(taskId: string) => UnsavedWork>(),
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
  cancelContextCompaction: row<(taskId: string) => boolean>(),
  restoreFullTaskContext: row<(taskId: string) => Task>(),
  chooseWorkspace: row<() => PublicSettings | undefined>(),
  openDroppedWorkspaces: row<(paths: string[]) => PublicSettings>(),

  // Task environment and git
  inspectGitWorkspace: row<(taskId?: string) => GitWorkspaceInfo>(),
  configureTaskEnvironment: row<(input: OfTask<EnvironmentChoice>) => Task>(),
  handoffTaskEnvironment: row<(input: OfTask<{ targetMode: EnvironmentMode }>) => Task>(),
  refreshTaskEnvironment: row<(taskId: string) => Task>(),
  createWorktreeBranch: row<(input: OfTask<{ branch: string }>) => Task>(),
  inspectGitReview: row<(input: OfTask<GitSelection>) => GitReviewSnapshot>(),
  readGitDiff: row<(input: OfTask<GitDiffRequest>) => GitDiffResult>(),
  stageGitFiles: row<(input: OfTask<{ paths: string[] }>) => GitReviewSnapshot>(),
  unstageGitFiles: row<(input: OfTask<{ paths: string[] }>) => GitReviewSnapshot>(),
  discardGitFiles: row<(input: OfTask<{ paths: string[] }>) => GitReviewSnapshot>(),
  commitGitChanges: row<(input: OfTask<{ message: string }>) => GitCommitResult>(),
  pushGitBranch: row<(input: OfTask) => GitPushResult>(),
  startGitReview:
    row<
      (input: OfTask<{ scope: GitReviewScope; baseRef?: string; commit?: string; instructions?: string }>) => StartedRun
    >(),

  // Automations
  listAutomations: row<() => AutomationRecord[]>(),
  saveAutomation: row<(input: AutomationInput) => AutomationRecord>(),
  setAutomationStatus: row<(id: string, status: 'active' | 'paused') => AutomationRecord>(),
  deleteAutomation: row<(id: string) => void>(),
  runAutomationNow: row<(id: string) => AutomationRecord[]>(),
  chooseAutomationProject: row<() => { name: string; path: string } | undefined>(),
  markAutomationRead: row<(mark: AutomationReadMark) => void>(),

  // Runs, follow-ups, approvals and questions
  sendMessage: row<(input: RunInput) => Task>(),
  startRun: row<(input: RunInput) => StartedRun>(),
  retryRun: row<(input: OfTask) => StartedRun>(),
  stopRun: row<(input: { taskId?: string; runId?: string }) => boolean>(),
  getRunDiagnostics: row<(input: OfTask<{ runId?: string }>) => RunDiagnostics | undefined>(),
  queueFollowUp: row<(input: RunInput & { manualOnly?: boolean }) => Task>(),
  updateFollowUp: row<(input: OfTask<{ messageId: string; prompt: string }>) => Task>(),
  moveFollowUp: row<(input: OfTask<{ messageId: string; direction: -1 | 1 }>) => Task>(),
  reorderFollowUps: row<(input: OfTask<{ messageIds: string[] }>) => Task>(),
  steerRun: row<(input: OfTask<{ messageId: string }>) => Task>(),
  deleteFollowUp: row<(input: OfTask<{ messageId: string }>) => Task>(),
  setFollowUpQueueEnabled: row<(input: OfTask<{ enabled: boolean }>) => Task>(),
  /** Without a message, the first of the queue. */
  startNextFollowUp: row<(taskId: string, messageId?: string) => Task>(),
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
  probeProvider: row<(providerId: string) => ProviderProbeResult>(),
  refreshProviderCatalog: row<(input: ProviderCatalogRequest) => ProviderCatalogSnapshot>(),

  // Extensions
  listMcpServers: row<(connect?: boolean) => McpServerSummary[]>(),
  listBuiltinMcpPacks: row<(taskId?: string) => BuiltinMcpPackStatus[]>(),
  installBuiltinMcpPack: row<(packId: string, taskId?: string) => McpServerSummary>(),
  saveMcpServer: row<(input: McpServerInput) => McpServerSummary>(),
  setMcpServerEnabled: row<(id: string, enabled: boolean) => McpServerSummary>(),
  restartMcpServer: row<(id: string) => McpServerSummary>(),
  removeMcpServer: row<(id: string) => void>(),
  listPlugins: row<(taskId?: string) => PluginRecord[]>(),
  activatePluginMcpServer: row<(pluginId: string, serverName: string, taskId?: string) => McpServerSummary>(),
  installPlugin: row<() => PluginRecord | undefined>(),
  removePlugin: row<(id: string) => void>(),
  openPluginFolder: row<(id: string, taskId?: string) => string>(),
  listSkills: row<(taskId?: string) => SkillSummary[]>(),
  readSkill: row<(id: string, taskId?: string) => SkillDetail>(),
  setSkillEnabled: row<(id: string, enabled: boolean, taskId?: string) => SkillSummary[]>(),
  installSkill: row<() => SkillSummary | undefined>(),
  openSkillFolder: row<(id: string, taskId?: string) => string>(),
  getProjectInstructions: row<(taskId: string) => ProjectInstructions>(),
  initializeProjectInstructions: row<(taskId: string) => { created: boolean; path: string }>(),

  // Research and the controlled browser
  searchResearch: row<(input: ResearchSearchInput) => ResearchSearchResponse>(),
  searchTerminology: row<(input: TerminologySearchInput) => TerminologyResponse>(),
  listResearchLibrary: row<() => ResearchRecord[]>(),
  saveResearchRecord: row<(record: ResearchRecord) => ResearchRecord[]>(),
  removeResearchRecord: row<(id: string) => ResearchRecord[]>(),
  exportReferences: row<(input: ReferenceExportInput) => ReferenceExport>(),
  inspectAgentReach: row<() => AgentReachStatus>(),
  bindControlledBrowser: row<(input: OfTask<{ viewId: number }>) => void>(),
  unbindControlledBrowser: row<(input: OfTask<{ viewId: number }>) => void>(),
  /** Without `creates` it answers nothing unless the task has a page already. */
  takeBrowserView: row<(input: { taskId?: string; creates: boolean }) => BrowserView | undefined>(),
  releaseBrowserView: row<(viewId: number) => void>(),
  /** Without a size the pictures stop. */
  showBrowserView: row<(viewId: number, size?: PageSize) => void>(),
  loadInBrowserView: row<(viewId: number, url: string) => void>(),
  moveBrowserView: row<(viewId: number, move: PageMove) => void>(),
  sendBrowserInput: row<(viewId: number, input: PageInput) => void>(),
  probeBrowserView: row<(viewId: number, point: PagePoint, focusesField?: boolean) => PageProbe>(),
  answerPageDialog: row<(viewId: number, answer: { dialogId: number; accept: boolean; text?: string }) => void>(),

  // Attachments
  chooseAttachments: row<() => ChosenAttachment[]>(),
  attachWorkspaceFile: row<(input: OfTask<{ path: string }>) => ChosenAttachment>(),
  authorizeDroppedFiles: row<(paths: string[]) => ChosenAttachment[]>(),
  ingestPastedFiles: row<(pasted: PastedFiles) => ChosenAttachment[]>(),
  attachmentThumbnail: row<(path: string, taskId: string) => string | undefined>(),

  // Dictation and updates
  startDictation: row<(input?: DictationRequest) => DictationResult>(),
  cancelDictation: row<() => boolean>(),
  inspectUpdate: row<() => UpdateSnapshot>(),
  checkForUpdate: row<() => UpdateSnapshot>(),
  downloadUpdate: row<() => UpdateSnapshot>(),
  installUpdate: row<() => true>(),

  // Window and outside links. The three that open a path answer the file manager's error text, empty on success.
  openExternal: row<(url: string) => void>(),
  openResearchPortal: row<(url: string) => void>(),
  openPath: row<(path?: string, taskId?: string) => string>(),
  revealPath: row<(path?: string, taskId?: string) => string>(),
  openLibraryFile: row<(path: string, taskId: string, reveal?: boolean) => string>(),
  showAbout: row<() => true>(),
  listDialogFolder: row<(dialogId: string, path: string) => DialogFolder>(),
  answerFileDialog: row<(dialogId: string, paths: string[]) => void>(),
  zoomWindow: row<(direction: 'in' | 'out' | 'reset') => number>(),

  // Workspace files
  getWorkspaceInfo: row<(taskId?: string) => WorkspaceInfo>(),
  listWorkspaceFiles: row<(path?: string, taskId?: string) => WorkspaceEntry[]>(),
  searchWorkspace: row<(query: string, taskId?: string) => WorkspaceSearchHit[]>(),
  readWorkspaceFile: row<(path: string, taskId?: string) => WorkspacePreview>(),
  readWorkspaceText: row<(path: string, taskId?: string) => string>(),
  writeWorkspaceText: row<(path: string, text: string, taskId?: string) => WorkspaceWriteResult>(),

  // Command and terminal
  runCommand: row<(command: string, taskId?: string) => CommandResult>(),
  inspectTerminal: row<(taskId: string) => TerminalSnapshot>(),
  startTerminal: row<(input: OfTask<Partial<TerminalSize>>) => TerminalSnapshot>(),
  runTerminalCommand: row<(input: OfTask<{ command: string; timeoutMs?: number }>) => CommandResult>(),
  writeTerminal: row<(input: OfTask<{ data: string }>) => true>(),
  resizeTerminal: row<(input: OfTask<TerminalSize>) => true>(),
  interruptTerminal: row<(taskId: string) => boolean>(),
  clearTerminal: row<(taskId: string) => TerminalSnapshot>(),
  stopTerminal: row<(taskId: string) => boolean>(),
  restartTerminal: row<(input: OfTask<Partial<TerminalSize>>) => TerminalSnapshot>(),

  // Runtimes
  inspectAnalysisRuntime: row<() => AnalysisRuntimeSnapshot>(),
  listAnalysisRuns: row<(taskId?: string) => AnalysisRunSummary[]>(),
  inspectOcrRuntime: row<() => OcrRuntimeSnapshot>(),
};

/** Never answered; bad input is ignored. */
export const messages = {
  menuCommand: row<(command: MenuCommand) => void>(),
  windowAction: row<(action: WindowAction) => void>(),
  /** Sent by the subscription to deep links, which has no member for it. */
  deepLinksReady: row<() => void>(),
};

/**
 * A row here holds the type of a payload, not a function as in the other two tables, because an
 * event hands its listener exactly one value. Facts that belong together therefore share an
 * object, as `taskId` and `approvalId` do in `approvalRequested`. The key also decides the name of
 * the page's subscription, so renaming `deepLink` would rename `onDeepLink` for its callers.
 */
export const events = {
  agentEvent: row<AgentEvent>(),
  approvalRequested: row<{ taskId: string; approvalId: string }>(),
  navigateToTask: row<string>(),
  deepLink: row<DeepLinkAction>(),
  windowPresentation: row<WindowPresentation>(),
  automationEvent: row<AutomationRecord[]>(),
  /** The settings have changed without a request of the page's, as when a run lists its project. */
  settingsEvent: row<PublicSettings>(),
  controlledBrowserState: row<ControlledBrowserState>(),
  browserView: row<BrowserViewEvent>(),
  terminalEvent: row<TerminalEvent>(),
  updateEvent: row<UpdateSnapshot>(),
  fileDialog: row<PageFileDialog>(),
  errorBox: row<{ title: string; message: string }>(),
};

/**
 * Reads a table's rows back into a map from name to signature. `zoomWindow` becomes a function
 * from 'in', 'out' or 'reset' to a number, and `navigateToTask`, whose row holds no function,
 * becomes plain `string`. The `never` branch is for an entry that is not a row, and none of the
 * three tables has one.
 */
type Signatures<Table> = { [Name in keyof Table]: Table[Name] extends Row<infer Signature> ? Signature : never };
/**
 * Return types are still plain here: `getVaultRecoveryKey` gives `string`, and only `PageRequests`
 * wraps it in a promise. Because the type is taken from the table, a new row appears here and in
 * the page's bridge without a second declaration.
 */
export type Requests = Signatures<typeof requests>;
/**
 * These signatures enter `DesktopBridge` without a promise around them, so a caller can neither
 * wait for a message nor learn from its result whether it had an effect. An action whose outcome
 * the page must know belongs in `requests`. `deepLinksReady` is part of this type but is taken out
 * of the bridge.
 */
export type Messages = Signatures<typeof messages>;
/**
 * Maps names to payloads, so `Events['navigateToTask']` is `string`, not a function. `Parameters`
 * and `ReturnType` work on the members of `Requests` but not on these.
 */
export type Events = Signatures<typeof events>;

/**
 * The requests as a page calls them, with the names and arguments of the table. The answer becomes
 * a promise because it has to come back from another process.
 */
type PageRequests = {
  /**
   * `Parameters` carries optional arguments over as optional: `createTask` becomes a function with
   * an optional `title` that returns `Promise<Task>`. A `void` answer becomes `Promise<void>`, so
   * a page can still wait until `deleteTask` is done. Rows should state the bare answer, since one
   * that already returned a promise would be typed here as a promise within a promise.
   */
  [Name in keyof Requests]: (...args: Parameters<Requests[Name]>) => Promise<ReturnType<Requests[Name]>>;
};
/**
 * Gives each event a member that takes a listener and returns a function without arguments, the
 * usual form for ending a subscription. A caller that subscribes repeatedly should keep that
 * function, as the type offers no other way to name a listener again.
 */
type Subscriptions = {
  /**
   * `Capitalize` raises the first letter only: `agentEvent` becomes `onAgentEvent`, whose listener
   * receives an `AgentEvent`, and `fileDialog` becomes `onFileDialog`. The prefix keeps events
   * apart from requests and messages when `DesktopBridge` intersects them all. A request named
   * `onDeepLink` would meet the subscription of that name, and the member would then have both
   * types at once.
   */
  [Name in keyof Events as `on${Capitalize<Name>}`]: (listener: (payload: Events[Name]) => void) => () => void;
};

/** These take the page's file objects, and the bridge finds their paths on disk. */
interface FileRequests {
  /**
   * The request of this name takes paths, the page's member takes file objects, and both answer
   * the same settings. `DesktopBridge` omits the derived member by `keyof FileRequests`; otherwise
   * the intersection would offer both signatures as overloads. `Omit` does not check that a name
   * exists, so a name here must match its row exactly or the path version stays visible to pages.
   */
  openDroppedWorkspaces(files?: readonly File[]): Promise<PublicSettings>;
  /**
   * The argument may be left out here, but the request behind it requires an array of paths, so
   * the bridge has to supply one in that case too. `readonly` lets a page pass a list that it must
   * not change.
   */
  authorizeDroppedFiles(files?: readonly File[]): Promise<ChosenAttachment[]>;
  /**
   * Its request takes one `PastedFiles` object where the other two take a list of paths, so the
   * bridge needs a separate conversion for it. The answer has the same form as that of
   * `authorizeDroppedFiles`, and a page can treat both alike from there on.
   */
  ingestPastedFiles(files?: readonly File[]): Promise<ChosenAttachment[]>;
}

/** What a page finds as `window.quillfen`. */
export type DesktopBridge = Omit<PageRequests, keyof FileRequests> &
  FileRequests &
  Omit<Messages, 'deepLinksReady'> &
  Subscriptions & {
    /** Node's identifier of the operating system. */
    platform: string;
  };
