import type { AutomationPermission } from './run.ts';
import type { EnvironmentMode } from './task.ts';
import { isOneOf } from './values.ts';

export type AutomationSchedule =
  | { type: 'once'; runAt: string; timezone: string }
  | { type: 'rrule'; startsAt: string; rrule: string; timezone: string };

export interface AutomationProject {
  id: string;
  name: string;
  path: string;
  environment: EnvironmentMode;
  enabled: boolean;
}

export const FINISHED_RUN_STATUSES = ['completed', 'failed', 'skipped', 'cancelled'] as const;
export type AutomationRunStatus = 'queued' | 'running' | (typeof FINISHED_RUN_STATUSES)[number];

export interface AutomationRun {
  id: string;
  automationId: string;
  /** The project's three fields exist only in runs of new-task automations. */
  projectId?: string;
  projectName?: string;
  projectPath?: string;
  /** The occurrence that fell due, or the claim time of a manual run. */
  scheduledFor: string;
  triggeredAt: string;
  status: AutomationRunStatus;
  manual: boolean;
  taskId?: string;
  summary?: string;
  error?: string;
  completedAt?: string;
  readAt?: string;
}

export type AutomationStatus = 'active' | 'paused' | 'completed';

export const AUTOMATION_DESTINATIONS = ['new-task', 'existing-task'] as const;
export type AutomationDestination = (typeof AUTOMATION_DESTINATIONS)[number];

export const MAX_AUTOMATION_NAME_LENGTH = 100;
export const MAX_AUTOMATION_PROMPT_LENGTH = 20_000;

export interface AutomationRecord {
  id: string;
  name: string;
  prompt: string;
  destination: AutomationDestination;
  /** The task that receives every run of an existing-task automation. */
  taskId?: string;
  projects: AutomationProject[];
  permission: AutomationPermission;
  schedule: AutomationSchedule;
  notify: boolean;
  status: AutomationStatus;
  nextRunAt?: string;
  lastRunAt?: string;
  /** Newest first. */
  runs: AutomationRun[];
  createdAt: string;
  updatedAt: string;
}

/** What a caller saves. With an id it updates that automation. */
export interface AutomationInput
  extends Pick<AutomationRecord, 'name' | 'prompt' | 'destination' | 'taskId' | 'schedule'> {
  id?: string;
  projects?: (Partial<AutomationProject> & { path: string })[];
  permission?: AutomationPermission;
  notify?: boolean;
  status?: 'active' | 'paused';
}

export interface AutomationReadMark {
  automationId?: string;
  runId?: string;
  all?: boolean;
}

export function isFinishedRun(run: AutomationRun): boolean {
  return isOneOf(FINISHED_RUN_STATUSES, run.status);
}

export function isUnreadRun(run: AutomationRun): boolean {
  return isFinishedRun(run) && !run.readAt;
}

/** Why the newest manual claim started none of its runs; nothing when it started one. */
export function manualLaunchError({ runs }: AutomationRecord): string | undefined {
  const manualRuns = runs.filter(({ manual }) => manual);
  const claimed = manualRuns.filter(({ triggeredAt }) => triggeredAt === manualRuns[0]?.triggeredAt);
  if (claimed.some(({ status }) => status !== 'failed' && status !== 'skipped')) return undefined;
  return claimed[0]?.error ?? '自动化没有可运行的项目。';
}
