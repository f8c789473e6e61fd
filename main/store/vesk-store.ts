/*
 * Keeps the application's whole data document in memory and offers the calls that read and change
 * it. The rules themselves sit mostly in helper modules; the methods here look up the live
 * records, run the helper, write to disk and hand back a copy. `initialize` has to finish loading
 * first, since the `file` and `data` getters throw until then. Changes to stored tasks run from
 * `updateTask` or `updateTree` into `changeTasks`, which also drops the kept texts and search
 * entries of the tasks it touched. Changes to settings end in `persistSettings`, which answers
 * with the public view of them.
 */
import { mkdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { BootstrapSnapshot } from '../../contracts/bridge.ts';
import type {
  DataRecoveryStatus,
  ProviderCandidate,
  ProviderConfig,
  ProviderInput,
  ProviderProtocol,
  ProviderRuntime,
  PublicSettings,
  SettingsInput,
} from '../../contracts/settings.ts';
import {
  type AgentPreferences,
  type ApprovalListItem,
  type AttachmentRecord,
  type CompactionRecord,
  type InteractionMode,
  isTaskBusy,
  NEW_TASK_TITLE,
  type Task,
  type TaskControlInput,
  type TaskEnvironment,
  type TaskSearchResult,
} from '../../contracts/task.ts';
import { asText, type JsonObject } from '../../contracts/values.ts';
import type { VaultState } from '../../contracts/vault.ts';
import { JsonText } from '../base/json-text.ts';
import type { SecretStore } from '../base/secret-store.ts';
import { forEachInSlices } from '../guards/sliced-work.ts';
import { type ContinuationInput, openContinuations, saveContinuation } from './continuations.ts';
import { copyJson } from './copy-json.ts';
import { DocumentFile } from './document/document-file.ts';
import { freshData } from './document/fresh-data.ts';
import { jsonAtDepth, objectChunks } from './document/json-chunks.ts';
import { readDocument } from './document/read-document.ts';
import type { StoreData } from './document/store-data.ts';
import type { VerifiedAgentPlaybookEntry } from './learning/playbook-entry.ts';
import { type PlaybookOutcomeInput, recordOutcome } from './learning/playbook-outcome.ts';
import * as selection from './learning/playbook-selection.ts';
import * as reliability from './learning/reliability.ts';
import { recordVerifiedLesson, type VerifiedLessonInput } from './learning/verify-lesson.ts';
import * as projects from './settings/projects.ts';
import * as keys from './settings/provider-keys.ts';
import { publicSettings } from './settings/public-settings.ts';
import { saveProvider } from './settings/save-provider.ts';
import { saveSettings } from './settings/save-settings.ts';
import { collapseSpace, now } from './stored-values.ts';
import { type ApprovalFilter, listApprovals } from './tasks/approval-list.ts';
import * as followUps from './tasks/follow-ups.ts';
import { forkTask } from './tasks/fork.ts';
import * as creation from './tasks/new-task.ts';
import { normalizeProfessionalProfile } from './tasks/professional-profile.ts';
import { nextRequestTimeMs, type QueueEntry, queueOrder } from './tasks/run-queue.ts';
import { setContextSummary, setInteractionMode, updateAgentPreferences } from './tasks/run-settings.ts';
import { updateTaskControl } from './tasks/task-control.ts';
import { byLatestUpdate, childTasks, removeTasks, taskTree } from './tasks/task-list.ts';
import { TaskSearchIndex } from './tasks/task-search.ts';
import { setTreeArchived, setTreeEnvironment } from './tasks/task-tree.ts';
import { unseal } from './unseal.ts';
import { type RestoreCounts, restoreSnapshot } from './vault/restore.ts';

export const STORE_FILE = 'quillfen-data.json';
const DEFAULT_PROJECT_FOLDER = 'Quillfen Workspace';

export interface StoreOptions {
  userDataPath: string;
  documentsPath: string;
  secrets: SecretStore;
  /** The tasks whose runs the run host still holds; they count as busy whatever their status. */
  runningTaskIds?: { has(taskId: string): boolean };
  platform?: NodeJS.Platform;
}

/**
 * Every change is made in memory first and settles once it is on disk; when the write fails, the change stays in
 * memory for the next one. Results are copies, except those of `getTask` and of the views named `live…`.
 */
export class VeskStore {
  readonly filePath: string;
  readonly defaultWorkspacePath: string;
  private readonly secrets: SecretStore;
  private readonly platform: NodeJS.Platform;
  private readonly runningTaskIds: StoreOptions['runningTaskIds'];
  /**
   * Lives beside the document and isn't part of it. It holds state per task, so whatever changes a
   * task must also call `forget` for it, as `changeTasks` does.
   */
  private readonly taskSearchIndex = new TaskSearchIndex();
  /**
   * Unset until `initialize` has loaded the document. Read it through the `file` getter, which
   * throws when it is unset; only `flush` deals with the unset case itself.
   */
  private loadedFile?: DocumentFile;
  /**
   * Kept in memory only, so it is 0 again after each start and the first request time then rests
   * on the tasks alone.
   */
  private lastQueueRequestedAtMs = 0;

  constructor({ userDataPath, documentsPath, secrets, runningTaskIds, platform = process.platform }: StoreOptions) {
    this.filePath = join(userDataPath, STORE_FILE);
    // `resolve` makes the path absolute, so a relative `documentsPath` is taken from the working
    // directory at construction and stays fixed afterwards.
    this.defaultWorkspacePath = resolve(documentsPath, DEFAULT_PROJECT_FOLDER);
    this.secrets = secrets;
    this.platform = platform;
    this.runningTaskIds = runningTaskIds;
  }

  // The document

  /**
   * `noteFresh` hears of a store that starts without data before anything is written: from then on nothing tells the next
   * start that data may have been lost.
   */
  async initialize(noteFresh?: () => Promise<void>): Promise<void> {
    // The field is set only once loading has succeeded. If `load` rejects, `file` goes on
    // throwing, and no method can mistake an unloaded store for an empty one.
    this.loadedFile = await DocumentFile.load(this.filePath, (stored) =>
      stored ? readDocument(stored, this.defaultWorkspacePath) : freshData(this.defaultWorkspacePath),
    );
    // Any other missing project was moved or its disk is unplugged; an empty folder in its place would hide that.
    if (this.file.dataRecovery.mode === 'fresh') {
      // Awaited, so a rejection ends `initialize` here, before the folder is made and before the
      // document is persisted.
      await noteFresh?.();
      // A folder that already exists is no error with `recursive`. Any other failure is only
      // logged, so the store still starts, though its default project folder may then be missing.
      await mkdir(this.defaultWorkspacePath, { recursive: true }).catch((error: unknown) =>
        console.error('Failed to create the default project folder', error),
      );
    }
    // Makes the text of each task in slices, so that the write below and `bootstrapText` find the
    // texts ready and needn't serialise all tasks in one go. `changeTasks` later drops only the
    // texts of the tasks it touched.
    await forEachInSlices(this.data.tasks, (task) => this.file.text.ofTask(task));
    // A read-only document must not be written at start. Otherwise the loaded state goes to disk
    // at once, including whatever `readDocument` or `freshData` made of it.
    if (!this.file.dataRecovery.readOnly) await this.persist();
  }

  bootstrap(): { settings: PublicSettings; tasks: Task[]; dataRecovery: DataRecoveryStatus } {
    return { settings: this.publicSettings(), tasks: copyJson(this.data.tasks), dataRecovery: this.recoveryStatus() };
  }

  /** What `bootstrap` gives, for a window: made of the tasks' kept texts, since serialising all would hold the loop. */
  bootstrapText(localVault: VaultState): JsonText<BootstrapSnapshot> {
    // Each member is a list of buffers holding JSON that is already serialised. Depth 1 fits
    // members of an outer object that stands at depth 0. The `satisfies` clause stops compilation
    // when `BootstrapSnapshot` gains a member that isn't listed here.
    const members = {
      settings: [jsonAtDepth(this.publicSettings(), 1)],
      tasks: this.file.text.ofTasks(this.data.tasks),
      dataRecovery: [jsonAtDepth(this.recoveryStatus(), 1)],
      localVault: [jsonAtDepth(localVault, 1)],
    } satisfies Record<keyof BootstrapSnapshot, Buffer[]>;
    // The values are buffers already, so the callback passes them through as they are; the members
    // come out in the order in which they are listed above.
    return new JsonText(objectChunks(Object.entries(members), 0, (chunks) => chunks));
  }

  recoveryStatus(): DataRecoveryStatus {
    // A copy of the top level, so a caller that changes it doesn't alter the status on which
    // `initialize` and `assertHoldsUserData` decide.
    return { ...this.file.dataRecovery };
  }

  persist(): Promise<void> {
    return this.file.persist();
  }

  /** Waits for the writes under way, and makes up for one that failed. */
  async flush(): Promise<void> {
    // Uses the field and not the `file` getter, so that a shutdown before loading has finished
    // resolves quietly and doesn't throw.
    await this.loadedFile?.flush();
  }

  /** A read-only store that found no usable copy is empty, and must not be taken for the user's data. */
  assertHoldsUserData(): void {
    // With `recoveredFrom` set the store counts as the user's data even when it is read-only;
    // without it, `assertWritable` decides.
    if (!this.file.dataRecovery.recoveredFrom) this.file.assertWritable();
  }

  async restoreVaultSnapshot(payload: unknown): Promise<RestoreCounts> {
    // Works on the live data. When it rejects, the write below isn't reached, and anything it had
    // already changed stays in memory until the next write.
    const counts = await restoreSnapshot(this.data, payload, {
      secrets: this.secrets,
      platform: this.platform,
      projectFolder: this.currentWorkspacePath(),
      // Arrow functions keep `this` bound, and the busy state is asked for at the moment it is
      // needed, not once before the restore.
      isBusy: (task) => this.isBusy(task),
      prepareText: (task) => this.file.text.ofTask(task),
    });
    await this.persist();
    return counts;
  }

  // Settings and model providers

  publicSettings(): PublicSettings {
    return publicSettings(this.data.settings, this.secrets);
  }

  async saveSettings(changes: SettingsInput): Promise<PublicSettings> {
    // Gets the whole document, not just the settings, unlike `saveProvider` below. It is awaited,
    // so a rejection skips the write.
    await saveSettings(this.data, changes);
    return this.persistSettings();
  }

  async saveProvider(input: ProviderInput): Promise<PublicSettings> {
    saveProvider(this.data.settings, input, this.secrets, this.platform);
    return this.persistSettings();
  }

  activeProvider(): ProviderConfig {
    return copyJson(keys.activeProvider(this.data.settings));
  }

  activeProviderKey(): string | undefined {
    return this.providerKey(this.activeProvider().id);
  }

  providerKey(providerId: string): string | undefined {
    // An unknown provider isn't refused here: `unseal` gets undefined, just as it does for a
    // provider without a stored key. `providerRuntime` goes through `requireProvider` instead.
    return unseal(this.secrets, keys.findProvider(this.data.settings, providerId)?.encryptedApiKey);
  }

  providerRuntime(providerId: string): ProviderRuntime {
    return keys.providerRuntime(keys.requireProvider(this.data.settings, providerId), this.secrets);
  }

  /**
   * The default is read at each call, so it follows a change of the active provider.
   */
  providerCandidates(preferredId = this.data.settings.activeProviderId): ProviderCandidate[] {
    return keys.providerCandidates(this.data.settings, preferredId, this.secrets);
  }

  providerVaultRecords(includeKeys: boolean): keys.ProviderVaultRecord[] {
    return keys.providerVaultRecords(this.data.settings, includeKeys, this.secrets);
  }

  // Projects

  /** The folder for work outside any task: the active project's, or the default folder when none is open. */
  currentWorkspacePath(): string {
    // `||` and not `??`, because an empty path also means that no project is open.
    return this.data.settings.workspacePath || this.defaultWorkspacePath;
  }

  /** Changes memory only; the caller persists. */
  rememberWorkspace(folder: string, isOpenedNow = true): void {
    projects.rememberWorkspace(this.data, folder, isOpenedNow);
  }

  tasksForWorkspace(folder: string): Task[] {
    return copyJson(this.data.tasks.filter((task) => projects.belongsToFolder(task, folder)));
  }

  /** The live records of the tasks that removing this project takes with it. */
  tasksLeavingWith(folder: string): readonly Readonly<Task>[] {
    return projects.tasksLeavingWith(this.data, folder);
  }

  async removeRecentWorkspace(folder: string): Promise<PublicSettings> {
    projects.removeProject(this.data, folder);
    return this.persistSettings();
  }

  async renameRecentWorkspace(folder: string, name: string): Promise<PublicSettings> {
    projects.renameProject(this.data.settings, folder, name);
    return this.persistSettings();
  }

  /** The first folder ends as the active project. */
  async openWorkspacePaths(paths: readonly string[]): Promise<PublicSettings> {
    // The whole list is checked before any folder is activated, so a check that rejects leaves the
    // projects as they were.
    const folders = await projects.checkedDroppedFolders(paths);
    // Each activation replaces the active project, so the list is walked backwards: for A, B, C
    // the calls are C, B, A, and A ends as the active one.
    for (const folder of folders.toReversed()) projects.activateProject(this.data, folder);
    return this.persistSettings();
  }

  // Reading tasks

  /** The live record. A change made to it outside `updateTask` doesn't reach the disk. */
  getTask(taskId: string): Task | undefined {
    return this.data.tasks.find(({ id }) => id === taskId);
  }

  liveTasks(): readonly Readonly<Task>[] {
    // The array is a copy, the tasks in it aren't. A caller can go on looping while `changeTasks`
    // sorts the stored array or `addTask` puts a task in front.
    return [...this.data.tasks];
  }

  liveTaskTree(taskId: string): readonly Readonly<Task>[] {
    return taskTree(this.data.tasks, taskId);
  }

  /** The task as the document holds it: indented JSON in UTF-8. */
  taskText(taskId: string): Buffer {
    // `concat` makes a new buffer, so a caller that writes into the result doesn't damage the kept
    // text, which also serves `bootstrapText`.
    return Buffer.concat(this.file.text.ofTask(this.requireTask(taskId)));
  }

  isBusy(task: Pick<Task, 'id' | 'status' | 'activeRunId'>): boolean {
    return isTaskBusy(task, this.runningTaskIds);
  }

  childTasks(taskId: string): Task[] {
    return copyJson(childTasks(this.data.tasks, taskId));
  }

  taskTree(taskId: string): Task[] {
    return copyJson(taskTree(this.data.tasks, taskId));
  }

  listApprovals(filter: ApprovalFilter = {}): ApprovalListItem[] {
    return listApprovals(this.data.tasks, filter);
  }

  /** Awaited before `searchTasks`, this does the costly part of a search without holding the event loop. */
  prepareTaskSearch(): Promise<void> {
    return this.taskSearchIndex.prepare(this.data.tasks);
  }

  searchTasks(query: string, limit?: number): TaskSearchResult[] {
    return this.taskSearchIndex.search(this.data.tasks, query, limit);
  }

  // The run queue

  queueOrder(): QueueEntry[] {
    return queueOrder(this.data.tasks);
  }

  queuedTasks(): Task[] {
    // The queue holds ids, so each task is looked up again and copied; the result keeps the
    // queue's order.
    return this.queueOrder().map(({ taskId }) => copyJson(this.requireTask(taskId)));
  }

  nextQueueRequestedAt(): string {
    // The time given out last is fed back in, so a request that no task has recorded yet still
    // counts towards the next one. Each call moves this state, even if the caller drops the
    // result.
    this.lastQueueRequestedAtMs = nextRequestTimeMs(this.data.tasks, this.lastQueueRequestedAtMs);
    return new Date(this.lastQueueRequestedAtMs).toISOString();
  }

  // Creating and removing tasks

  async createTask(title = NEW_TASK_TITLE): Promise<Task> {
    const { settings } = this.data;
    const { workspacePath, professionalProfile } = settings;
    // Refuses before anything is created when the active path isn't a known project. There is no
    // fallback to the default folder here, unlike in `createAutomationTask`.
    if (!projects.findProject(settings, workspacePath)) throw new Error('请先打开项目文件夹，再新建任务。');
    return this.addTask(creation.newTask({ title, workspacePath, professionalProfile }));
  }

  async createAutomationTask(input: creation.AutomationTaskInput): Promise<Task> {
    // An empty path falls back to the current folder. The resolved path is used both for the
    // project and for the task, so the two agree even when the input was relative.
    const workspacePath = resolve(input.workspacePath || this.currentWorkspacePath());
    // Memory only: the write in `addTask` saves the project together with the task. If creating
    // the task throws, the project stays remembered and goes out with the next write.
    this.rememberWorkspace(workspacePath, false);
    const { professionalProfile } = this.data.settings;
    return this.addTask(creation.newAutomationTask({ ...input, workspacePath }, professionalProfile));
  }

  async createDelegatedTask(input: creation.DelegatedTaskInput): Promise<Task> {
    // `getTask` gives undefined for an unknown parent, so it is up to `newDelegatedTask` to deal
    // with that case.
    return this.addTask(creation.newDelegatedTask(this.getTask(input.parentTaskId), input));
  }

  async forkTask(taskId: string, sourceMessageId?: string): Promise<Task> {
    return this.addTask(forkTask(this.data, taskId, sourceMessageId));
  }

  async deleteTask(taskId: string): Promise<void> {
    // The tree is collected before anything is removed, while the links from parent to child can
    // still be followed. `includes` compares by identity, so it must hold the live records and not
    // copies.
    const tree = taskTree(this.data.tasks, taskId);
    removeTasks(this.data, (task) => tree.includes(task));
    await this.persist();
  }

  // Changing a task

  /** The updater changes the live record at once and synchronously; it must check before it changes anything. */
  async updateTask(taskId: string, updater: (task: Task) => void): Promise<Task> {
    const task = this.requireTask(taskId);
    // Only this task is listed as affected. An updater that also changed another task would leave
    // that one with an outdated text and search entry; use `updateTree` for changes across a tree.
    return this.changeTasks(task, [task], () => updater(task));
  }

  async renameTask(taskId: string, title: string): Promise<Task> {
    const cleanTitle = collapseSpace(asText(title));
    // The length is checked after cleaning and counts UTF-16 units, so an emoji such as 😀 takes
    // two.
    if (!cleanTitle || cleanTitle.length > creation.MAX_TITLE_LENGTH) throw new Error('任务名称应为 1–100 个字符。');
    return this.updateTask(taskId, (task) => {
      task.title = cleanTitle;
    });
  }

  setTaskPinned(taskId: string, pinned: boolean): Promise<Task> {
    return this.updateTask(taskId, (task) => {
      // Pinning a pinned task again renews the time. Unpinning removes the key itself, so no empty
      // value is left behind.
      if (pinned) task.pinnedAt = now();
      else delete task.pinnedAt;
    });
  }

  archiveTask(taskId: string, archived: boolean): Promise<Task> {
    // `at` is the same time that `changeTasks` writes to `updatedAt`, so the whole tree is
    // archived at one moment. Undefined stands for taking it out of the archive.
    return this.updateTree(taskId, (tree, at) => setTreeArchived(tree, archived ? at : undefined));
  }

  updateTaskEnvironment(taskId: string, environment: TaskEnvironment, folder: string): Promise<Task> {
    return this.updateTree(taskId, (tree) => setTreeEnvironment(tree, environment, folder));
  }

  updateTaskAgentPreferences(taskId: string, changes: Partial<AgentPreferences>): Promise<Task> {
    // The busy state is read inside the updater, in the same synchronous step as the change, so no
    // run can start between the check and the change. The next two methods do the same.
    return this.updateTask(taskId, (task) => updateAgentPreferences(task, changes, this.isBusy(task)));
  }

  setTaskInteractionMode(taskId: string, mode: InteractionMode): Promise<Task> {
    return this.updateTask(taskId, (task) => setInteractionMode(task, mode, this.isBusy(task)));
  }

  setTaskContextSummary(taskId: string, record: CompactionRecord | undefined): Promise<Task> {
    return this.updateTask(taskId, (task) => setContextSummary(task, record, this.isBusy(task)));
  }

  /** New tasks follow the last choice. */
  async setTaskProfessionalProfile(taskId: string, profile: string): Promise<{ task: Task; settings: PublicSettings }> {
    // Task and settings change in one updater, so a single write saves both. The profile is
    // normalised first; if that throws, neither is changed.
    const task = await this.updateTask(taskId, (live) => {
      live.professionalProfile = normalizeProfessionalProfile(profile);
      this.data.settings.professionalProfile = live.professionalProfile;
    });
    return { task, settings: this.publicSettings() };
  }

  updateTaskControl(taskId: string, input: TaskControlInput): Promise<Task> {
    return this.updateTask(taskId, (task) => updateTaskControl(task, input));
  }

  // Follow-ups

  enqueueFollowUp(taskId: string, prompt: string, attachments: AttachmentRecord[] = [], manualOnly = false) {
    // Follow-up edits run as task updaters, so each one also renews the task's `updatedAt` and
    // sorts the list again.
    return this.updateTask(taskId, (task) => followUps.enqueueFollowUp(task, prompt, attachments, manualOnly));
  }

  updateFollowUp(taskId: string, followUpId: string, prompt: string): Promise<Task> {
    return this.updateTask(taskId, (task) => followUps.updateFollowUp(task, followUpId, prompt));
  }

  moveFollowUp(taskId: string, followUpId: string, direction: -1 | 1): Promise<Task> {
    return this.updateTask(taskId, (task) => followUps.moveFollowUp(task, followUpId, direction));
  }

  reorderFollowUps(taskId: string, followUpIds: string[]): Promise<Task> {
    return this.updateTask(taskId, (task) => followUps.reorderFollowUps(task, followUpIds));
  }

  deleteFollowUp(taskId: string, followUpId: string): Promise<Task> {
    return this.updateTask(taskId, (task) => followUps.deleteFollowUp(task, followUpId));
  }

  setFollowUpQueueEnabled(taskId: string, enabled: boolean): Promise<Task> {
    return this.updateTask(taskId, (task) => followUps.setFollowUpQueueEnabled(task, enabled));
  }

  // Provider continuations

  providerContinuations(
    taskId: string,
    providerId: string,
    model: string,
    protocol: ProviderProtocol,
  ): Map<string, JsonObject[]> {
    // Continuations are stored by task id outside the task records; a task that has none gives an
    // empty list.
    const records = this.data.responseContinuations[taskId] ?? [];
    return openContinuations(records, { providerId, model, protocol }, this.secrets);
  }

  async saveProviderContinuation(input: ContinuationInput): Promise<boolean> {
    const task = this.getTask(input.taskId);
    // False covers both a task that no longer exists, perhaps deleted during the request, and a
    // continuation that `saveContinuation` didn't take. Nothing is written in either case. This
    // path doesn't go through `changeTasks`, so it does no stamping or sorting here.
    if (!task || !saveContinuation(this.data.responseContinuations, task, input, this.secrets)) return false;
    await this.persist();
    return true;
  }

  // What the agent has learnt

  agentReliabilitySnapshot(): reliability.AgentReliabilitySnapshot {
    return copyJson(this.data.agentReliability);
  }

  async recordAgentReliabilityEvent(event: reliability.AgentReliabilityEvent) {
    // The old value is replaced by the one returned. The answer below is read after the write, so
    // it can already include an event recorded in the meantime.
    this.data.agentReliability = reliability.withReliabilityEvent(this.data.agentReliability, event, this.platform);
    await this.persist();
    return this.agentReliabilitySnapshot();
  }

  recordVerifiedAgentLesson(taskId: string, input: VerifiedLessonInput): Promise<Task> {
    // The helper gets the whole document as well as the task, so one write covers the lesson in
    // both. Only this task's kept text is dropped.
    return this.updateTask(taskId, (task) => recordVerifiedLesson(this.data, task, input, this.platform));
  }

  verifiedAgentPlaybook(): VerifiedAgentPlaybookEntry[] {
    return selection.listPlaybook(this.data.verifiedAgentPlaybook);
  }

  selectVerifiedAgentPlaybook(context: selection.PlaybookContext): selection.SelectedPlaybookEntry[] {
    return selection.selectPlaybook(this.data.verifiedAgentPlaybook, context);
  }

  async recordVerifiedAgentPlaybookSelection(taskId: string, runId: string, lessonIds: string[]): Promise<void> {
    // Without lessons there is nothing to record, and this saves a write.
    if (lessonIds.length === 0) return;
    selection.recordSelection(this.data.verifiedAgentPlaybook, taskId, runId, lessonIds);
    await this.persist();
  }

  async recordVerifiedAgentPlaybookOutcome(input: PlaybookOutcomeInput) {
    const entry = this.data.verifiedAgentPlaybook.find(({ id }) => id === input.lessonId);
    // Outcomes aren't taken for a candidate; the caller gets undefined for it, the same as for an
    // unknown lesson.
    if (!entry || entry.status === 'candidate') return undefined;
    // The disk is touched only when `recordOutcome` reports a change. The entry is returned either
    // way.
    if (recordOutcome(entry, input)) await this.persist();
    return copyJson(entry);
  }

  /**
   * The guard behind nearly every method: using the store before `initialize` has loaded it fails
   * here with a clear message.
   */
  private get file(): DocumentFile {
    if (!this.loadedFile) throw new Error('本地数据尚未载入。');
    return this.loadedFile;
  }

  private get data(): StoreData {
    return this.file.data;
  }

  private requireTask(taskId: string): Task {
    const task = this.getTask(taskId);
    if (!task) throw new Error('任务不存在。');
    return task;
  }

  private async persistSettings(): Promise<PublicSettings> {
    await this.persist();
    // Read after the write, so the answer shows the settings as they are now, including changes
    // made while the write was under way.
    return this.publicSettings();
  }

  private async addTask(task: Task): Promise<Task> {
    // Put in front without sorting; the next `changeTasks` applies the full order. If the write
    // fails, the call rejects but the task stays in the list.
    this.data.tasks.unshift(task);
    await this.persist();
    return copyJson(task);
  }

  private async updateTree(taskId: string, change: (tree: Task[], at: string) => void): Promise<Task> {
    const tree = taskTree(this.data.tasks, taskId);
    // `requireTask` runs before the change, so an unknown id rejects without touching anything.
    return this.changeTasks(this.requireTask(taskId), tree, (at) => change(tree, at));
  }

  /** The one road on which stored tasks change. Answers a copy of `subject`. */
  private async changeTasks(subject: Task, affected: Task[], change: (at: string) => void): Promise<Task> {
    // One time for the whole change: the callback and every affected task get the same value.
    const at = now();
    try {
      change(at);
    } finally {
      // Also after a refusal: an updater may have thrown halfway.
      for (const task of affected) {
        // Without this the document would go on being written with the old text. Say an updater
        // sets the title and then throws: memory holds the new title, and the kept text must not
        // go on showing the old one.
        this.file.text.forget(task);
        this.taskSearchIndex.forget(task);
      }
    }
    // Reached only when the change didn't throw; a refused change is neither stamped nor sorted
    // nor written here. It comes after the change, so it overrides any `updatedAt` that the
    // updater set.
    for (const task of affected) task.updatedAt = at;
    this.data.tasks.sort(byLatestUpdate);
    await this.persist();
    // Copied once the write has settled, so it can include later changes to the same task. From
    // the start of the change up to the write there is no `await`, so other code doesn't see the
    // list half updated.
    return copyJson(subject);
  }
}
