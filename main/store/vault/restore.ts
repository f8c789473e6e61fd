// Merges a snapshot into the store document. Nothing is ever deleted, and no newer work is undone.

import { platformWords } from '../../../contracts/platform.ts';
import { blankProvider } from '../../../contracts/provider-presets.ts';
import {
  type AppSettings,
  DEFAULT_CONTEXT_BUDGET_TOKENS,
  normalizeWindowCloseBehavior,
  PROVIDER_PROTOCOLS,
  type ProviderConfig,
} from '../../../contracts/settings.ts';
import { isActiveStatus, type Task } from '../../../contracts/task.ts';
import { asList, asRecord, isOneOf, isRecord, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import type { SecretStore } from '../../base/secret-store.ts';
import { forEachInSlices } from '../../guards/sliced-work.ts';
import { copyJson } from '../copy-json.ts';
import { isUntouchedSample } from '../document/fresh-data.ts';
import type { StoreData } from '../document/store-data.ts';
import { normalizedLocalVisionSettings } from '../settings/local-vision.ts';
import { activateProject, findProject } from '../settings/projects.ts';
import { findProvider } from '../settings/provider-keys.ts';
import { MAX_MODEL_ID_LENGTH, readProvider } from '../settings/read-providers.ts';
import { readShortcutOverrides } from '../settings/read-settings.ts';
import { filledText, readRecords } from '../stored-values.ts';
import { normalizeProfessionalProfile } from '../tasks/professional-profile.ts';
import { readTask } from '../tasks/read-task.ts';
import { interruptRun } from '../tasks/run-recovery.ts';
import { byLatestUpdate } from '../tasks/task-list.ts';

/**
 * Entries beyond these two limits are dropped from the end of the carried lists without an error.
 */
const MAX_PROVIDERS = 100;
const MAX_TASKS = 5_000;
const MAX_PROVIDER_NAME_LENGTH = 120;
const MAX_ADDRESS_LENGTH = 2_000;

export interface RestoreContext {
  secrets: SecretStore;
  platform: string;
  /** Where tasks go that are new to this computer. */
  projectFolder: string;
  /**
   * A busy task keeps its local state, however new the carried one is.
   */
  isBusy: (task: Task) => boolean;
  /** Makes a task's stored text ahead of the write, which would otherwise make all of them in one piece. */
  prepareText: (task: Task) => void;
}

/**
 * `providers` and `tasks` count what was updated as well as what was added.
 */
export interface RestoreCounts {
  tasks: number;
  providers: number;
  apiKeys: number;
  settings: boolean;
}

/**
 * Throws rather than dropping a key that cannot be sealed. As this happens while the snapshot is
 * still being read, the store is then left as it was.
 */
function sealCarriedKey(value: unknown, { secrets, platform }: RestoreContext): string | undefined {
  const apiKey = trimmedText(value);
  if (!apiKey) return undefined;
  if (secrets.available()) return secrets.seal(apiKey);
  throw new Error(`${platformWords(platform).secureStorage} 不可用，无法在新设备上保护恢复的 API Key。`);
}

function readCarriedProvider(carried: JsonObject, context: RestoreContext): ProviderConfig | undefined {
  const required = {
    id: trimmedText(carried.id, MAX_PROVIDER_NAME_LENGTH),
    name: trimmedText(carried.name, MAX_PROVIDER_NAME_LENGTH),
    baseUrl: trimmedText(carried.baseUrl).replace(/\/$/, '').slice(0, MAX_ADDRESS_LENGTH),
    model: trimmedText(carried.model, MAX_MODEL_ID_LENGTH),
  };
  // One blank member among the four, or an unknown protocol, discards the whole provider.
  if (!Object.values(required).every(Boolean) || !isOneOf(PROVIDER_PROTOCOLS, carried.protocol)) return undefined;
  // The order of the spreads matters: the trimmed members replace the raw ones, and
  // `encryptedApiKey` comes last, so a sealed text inside the snapshot never takes the place of
  // the key sealed here.
  return readProvider(
    { ...carried, ...required, encryptedApiKey: sealCarriedKey(carried.apiKey, context) },
    {
      ...blankProvider(required.id),
      custom: Boolean(carried.custom),
      requiresApiKey: true,
      region: 'international',
      contextBudgetTokens: DEFAULT_CONTEXT_BUDGET_TOKENS,
    },
  );
}

/** A provider that comes without a key keeps the one sealed on this computer. */
function mergeProviders(settings: AppSettings, providers: ProviderConfig[]): void {
  // Assigning onto the existing object keeps its place in the list and the members that the
  // carried provider lacks. `Object.assign` also copies members that are present but undefined, so
  // a local key survives only if `readProvider` leaves the absent one out.
  for (const provider of providers) {
    const local = findProvider(settings, provider.id);
    if (local) Object.assign(local, provider);
    else settings.providers.push(provider);
  }
}

/**
 * Has to run after `mergeProviders`: both the active provider and the local vision settings are
 * looked up among the merged providers. A preference that the snapshot lacks leaves the local one
 * standing.
 */
function mergePreferences(settings: AppSettings, carried: JsonObject, carriesProviders: boolean): void {
  const { professionalProfile, autoFailover, windowCloseBehavior, shortcutOverrides, localVision } = carried;
  if (filledText(professionalProfile)) settings.professionalProfile = normalizeProfessionalProfile(professionalProfile);
  // Tested by type, because a carried `false` is a choice too.
  if (typeof autoFailover === 'boolean') settings.autoFailover = autoFailover;
  if (windowCloseBehavior) settings.windowCloseBehavior = normalizeWindowCloseBehavior(windowCloseBehavior);
  if (isRecord(shortcutOverrides)) {
    settings.shortcutOverrides = readShortcutOverrides(shortcutOverrides, settings.shortcutOverrides);
  }
  const active = findProvider(settings, filledText(carried.activeProviderId));
  // Without a provider list in the snapshot the local choice stays, even if the carried id is
  // known here.
  if (active && carriesProviders) settings.activeProviderId = active.id;
  // Runs even when nothing was carried, since the providers it is checked against may have
  // changed.
  settings.localVision = normalizedLocalVisionSettings(localVision ?? settings.localVision, settings.providers);
}

function readCarriedTask(carried: JsonObject, projectFolder: string): Task | undefined {
  if (typeof carried.id !== 'string' || typeof carried.title !== 'string') return undefined;
  // Folder, environment and runs belong to the computer that wrote the snapshot.
  const { workspacePath: _folder, environment: _environment, activeRunId: _id, queuedRun: _run, ...portable } = carried;
  const task = readTask(copyJson(portable), { settings: projectFolder });
  // A status that was active at capture has no run behind it here.
  if (isActiveStatus(task.status)) interruptRun(task);
  for (const { attachments } of task.messages) {
    // Snapshots are written with attachment names but no paths, so the name stands in for the
    // path.
    for (const attachment of asList(attachments).filter(isRecord)) attachment.path ||= attachment.name;
  }
  return task;
}

const byId = (tasks: Task[]) => new Map(tasks.map((task) => [task.id, task]));

/**
 * A tie goes to the local task, so an identical copy is neither written nor counted.
 */
function staysLocal(local: Task | undefined, carried: Task, { isBusy }: RestoreContext): boolean {
  return local !== undefined && (isBusy(local) || local.updatedAt >= carried.updatedAt);
}

/** The carried tasks that this computer lacks, or has in an older state; these keep their folder. */
async function readNewerTasks(data: StoreData, carried: unknown[], context: RestoreContext): Promise<Task[]> {
  const localTasks = byId(data.tasks);
  const localTitles = new Set(data.tasks.map(({ title }) => title));
  const newer: Task[] = [];
  await forEachInSlices(carried.filter(isRecord), (record) => {
    const task = readCarriedTask(record, context.projectFolder);
    const local = task && localTasks.get(task.id);
    if (!task || staysLocal(local, task, context)) return;
    // Every installation makes the same samples under ids of its own.
    if (isUntouchedSample(task) && localTitles.has(task.title)) return;
    // Before `prepareText`, so that the prepared text already holds the local folder and
    // environment.
    if (local) Object.assign(task, { workspacePath: local.workspacePath, environment: local.environment });
    context.prepareText(task);
    newer.push(task);
  });
  return newer;
}

/**
 * Contains no `await`, so no local edit can slip in between the second check and the new list.
 */
function mergeTasks(data: StoreData, carried: Task[], context: RestoreContext): number {
  const { projectFolder } = context;
  const tasks = byId(data.tasks);
  let restored = 0;
  for (const task of carried) {
    // The local task may have changed while the others were being read.
    if (staysLocal(tasks.get(task.id), task, context)) continue;
    // Updates the map at once, so a second carried task with the same id is measured against this
    // one.
    tasks.set(task.id, task);
    restored++;
  }
  // Replacements leave the size alone: 3 local tasks with 1 replaced and 2 added make 5, and only
  // the added ones can call for opening the project.
  const hasNewTasks = tasks.size > data.tasks.length;
  data.tasks = [...tasks.values()].sort(byLatestUpdate);
  // Tasks show only under an open project.
  if (hasNewTasks && !findProject(data.settings, projectFolder)) activateProject(data, projectFolder);
  return restored;
}

/** Reads everything before it changes anything. */
export async function restoreSnapshot(
  data: StoreData,
  payload: unknown,
  context: RestoreContext,
): Promise<RestoreCounts> {
  if (!isRecord(payload)) throw new Error('同步快照内容无效。');
  // Comes before the tasks, so a key that cannot be sealed ends the restore before the longer work
  // begins.
  const providers = readRecords(asList(payload.providers).slice(0, MAX_PROVIDERS), (provider) =>
    readCarriedProvider(provider, context),
  );
  // The last `await`: from here on all changes are made in one go, and other code sees the store
  // either before or after them.
  const tasks = await readNewerTasks(data, asList(payload.tasks).slice(0, MAX_TASKS), context);
  mergeProviders(data.settings, providers);
  mergePreferences(data.settings, asRecord(payload.preferences), Array.isArray(payload.providers));
  // `mergeTasks` makes its changes here and returns how many tasks were really put in, which may
  // be fewer than were read.
  return {
    tasks: mergeTasks(data, tasks, context),
    providers: providers.length,
    apiKeys: providers.filter(({ encryptedApiKey }) => encryptedApiKey).length,
    settings: isRecord(payload.preferences),
  };
}
