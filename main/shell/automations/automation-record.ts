// How a caller's input, or an entry of the registry file, becomes an automation record.

import { randomUUID } from 'node:crypto';
import { basename, resolve } from 'node:path';
import {
  AUTOMATION_DESTINATIONS,
  type AutomationProject,
  type AutomationRecord,
  type AutomationRun,
  type AutomationSchedule,
  type AutomationStatus,
  MAX_AUTOMATION_NAME_LENGTH,
  MAX_AUTOMATION_PROMPT_LENGTH,
} from '../../../contracts/automations.ts';
import { iso, nextAutomationOccurrence, normalizeSchedule } from '../../../contracts/schedule.ts';
import {
  asList,
  asRecord,
  asText,
  isOneOf,
  isRecord,
  type JsonObject,
  oneOf,
  trimmedText,
} from '../../../contracts/values.ts';
import { missingFolderMessage } from '../../base/project-folder.ts';
import { demand } from '../demand.ts';

export const MAX_RUNS = 100;
const MAX_PROJECT_NAME_LENGTH = 100;
/** An occurrence of this very second still counts. */
const GRACE_MS = 1000;

export function folderName(path: string): string {
  return basename(path) || path;
}

function readProject(given: JsonObject): AutomationProject {
  // Resolved, an empty path would name the folder that the application was started in.
  demand(trimmedText(given.path), missingFolderMessage(''));
  const path = resolve(asText(given.path));
  return {
    id: trimmedText(given.id) || randomUUID(),
    name: trimmedText(given.name, MAX_PROJECT_NAME_LENGTH) || folderName(path),
    path,
    environment: given.environment === 'worktree' ? 'worktree' : 'local',
    enabled: given.enabled !== false,
  };
}

function readPermission(value: unknown): AutomationRecord['permission'] {
  return value === 'workspace-write' ? value : 'read-only';
}

/** Only an active automation has a next run, and one that finds none is completed. */
export function standing(
  status: AutomationStatus,
  schedule: AutomationSchedule,
  now: number,
  keptNextRunAt?: string,
): Pick<AutomationRecord, 'status' | 'nextRunAt'> {
  if (status !== 'active') return { status, nextRunAt: undefined };
  const nextRunAt = keptNextRunAt ?? nextAutomationOccurrence(schedule, now - GRACE_MS);
  return { status: nextRunAt ? 'active' : 'completed', nextRunAt };
}

function readDefinition(input: JsonObject) {
  const [name, prompt, taskId] = [trimmedText(input.name), trimmedText(input.prompt), trimmedText(input.taskId)];
  const { destination } = input;
  demand(name && name.length <= MAX_AUTOMATION_NAME_LENGTH, '自动化名称应为 1–100 个字符。');
  demand(prompt && prompt.length <= MAX_AUTOMATION_PROMPT_LENGTH, '自动化指令应为 1–20000 个字符。');
  demand(isOneOf(AUTOMATION_DESTINATIONS, destination), '自动化投递方式无效。');
  const continuesTask = destination === 'existing-task';
  demand(!continuesTask || taskId, '继续现有任务时必须选择目标任务。');
  const projects = asList(input.projects).map(asRecord).map(readProject);
  demand(continuesTask || projects.some(({ enabled }) => enabled), '新建任务型自动化至少需要一个启用的项目。');
  return {
    name,
    prompt,
    destination,
    taskId: continuesTask ? taskId : undefined,
    projects,
    permission: readPermission(input.permission),
    schedule: normalizeSchedule(input.schedule),
    notify: input.notify !== false,
  };
}

/** Checks the input and builds the record that takes the place of the one with its id, if any. */
export function savedRecord(input: JsonObject, records: readonly AutomationRecord[], now: number): AutomationRecord {
  const definition = readDefinition(input);
  const existing = records.find(({ id }) => id === input.id);
  demand(existing || !input.id, '要更新的自动化不存在。');
  const status = oneOf(['active', 'paused'], input.status, existing?.status === 'paused' ? 'paused' : 'active');
  const keepsSchedule = JSON.stringify(existing?.schedule) === JSON.stringify(definition.schedule);
  return {
    id: existing?.id ?? randomUUID(),
    ...definition,
    ...standing(status, definition.schedule, now, keepsSchedule ? existing?.nextRunAt : undefined),
    lastRunAt: existing?.lastRunAt,
    runs: existing?.runs ?? [],
    createdAt: existing?.createdAt ?? iso(now),
    updatedAt: iso(now),
  };
}

function readStoredRecord(stored: JsonObject, now: number): AutomationRecord {
  // Members that only this registry writes are taken as they stand.
  const written = stored as JsonObject & AutomationRecord;
  const schedule = normalizeSchedule(stored.schedule);
  const projects = asList(stored.projects)
    .map(asRecord)
    .filter(({ path }) => trimmedText(path))
    .map((entry) => {
      const project = readProject(entry);
      return { ...project, id: asText(entry.id) || project.id, name: asText(entry.name) || project.name };
    });
  return {
    ...written,
    projects,
    permission: readPermission(stored.permission),
    schedule,
    notify: stored.notify !== false,
    nextRunAt: standing(written.status, schedule, now, asText(stored.nextRunAt) || undefined).nextRunAt,
    runs: asList(stored.runs).filter(isRecord).slice(0, MAX_RUNS) as (JsonObject & AutomationRun)[],
    updatedAt: asText(stored.updatedAt) || iso(now),
  };
}

/** Nothing for content that is no registry of this version. */
export function readRegistryFile(content: unknown, now: number): AutomationRecord[] | undefined {
  const { version, automations } = asRecord(content);
  if (version !== 1 || !Array.isArray(automations)) return undefined;
  return automations.flatMap((stored: unknown) => {
    try {
      return readStoredRecord(asRecord(stored), now);
    } catch {
      // A record without a usable schedule can never run, and must not keep the others from loading.
      return [];
    }
  });
}
