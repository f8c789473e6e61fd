// Between the user's local times and simple repetitions, and the schedule that the main process stores.

import type {
  AutomationInput,
  AutomationProject,
  AutomationRecord,
  AutomationSchedule,
} from '../../../contracts/automations.ts';
import { errorMessage } from '../../../contracts/errors.ts';
import {
  MAX_INTERVAL,
  parseRRule,
  type RecurrenceRule,
  systemTimeZone,
  toZonedWallClock,
  unsupportedZoneError,
  WEEKDAY,
  zonedWallClockToInstant,
} from '../../../contracts/schedule.ts';
import { clamp } from '../../../contracts/values.ts';
import { baseName } from '../../kit/paths.ts';
import { defaultNextRunTime } from '../../kit/schedule-labels.ts';

/**
 * The value custom is also the fallback for stored rules that the simple presets can't express
 * without changing their runs.
 */
export type SchedulePreset = 'once' | 'hourly' | 'daily' | 'weekly' | 'monthly' | 'custom';

export interface ScheduleDraft {
  preset: SchedulePreset;
  /** Wall-clock text in `timezone`. */
  startsAt: string;
  /** As typed. */
  interval: string;
  /**
   * A BYDAY code such as MO, used only when the weekly preset is built.
   */
  weekday: string;
  /**
   * Used only by the custom preset, but filled from any stored rule, so switching to custom starts
   * from that rule.
   */
  rrule: string;
  timezone: string;
}

export interface AutomationDraft
  extends ScheduleDraft,
    Pick<AutomationRecord, 'name' | 'prompt' | 'destination' | 'permission' | 'notify' | 'projects'> {
  id?: string;
  /**
   * Filled in for either destination, but sent only when the automation continues an existing
   * task.
   */
  taskId: string;
}

/**
 * Gives the fields a schedule says nothing about a usable value, so that switching presets finds
 * them filled.
 */
const REPETITION_DEFAULTS = { interval: '1', weekday: 'MO', rrule: 'FREQ=DAILY;BYHOUR=9;BYMINUTE=0' };

export function newProject(name: string, path: string): AutomationProject {
  return { id: crypto.randomUUID(), name, path, environment: 'local', enabled: true };
}

/** A preset takes its time from the start field, so it fits only a rule that names no other time. */
function presetOf(rule: RecurrenceRule, startsAt: string): SchedulePreset {
  const { frequency, byDay, byMonthDay, byHour, byMinute } = rule;
  // Reading the wall-clock text as UTC makes the UTC getters return its own digits, whatever the
  // machine's zone: 2025-01-06T15:37 gives hour 15, minute 37 and date 6.
  const start = new Date(`${startsAt}Z`);
  // An empty list passes, because a rule that names no value takes it from the start. For a 15:37
  // start, BYHOUR=15 passes and BYHOUR=15,17 fails.
  const namesOnly = (list: number[], value: number) => list.every((listed) => listed === value);
  // No preset has a field for an end, so opening a rule with a count or end date as one would lose
  // that limit on saving.
  if (rule.count !== undefined || rule.until !== undefined || !namesOnly(byMinute, start.getUTCMinutes()))
    return 'custom';
  const namedDays = byDay.length + byMonthDay.length;
  // Must come before the hour check: in an hourly rule even BYHOUR=15 with a 15:37 start limits
  // the runs to one hour a day, which the hourly preset can't express.
  if (frequency === 'HOURLY' && namedDays === 0 && byHour.length === 0) return 'hourly';
  if (!namesOnly(byHour, start.getUTCHours())) return 'custom';
  if (frequency === 'DAILY' && namedDays === 0) return 'daily';
  // The day needn't match the start, since the weekly preset has its own weekday field. The
  // monthly preset has none, so its day must equal the start's date.
  if (frequency === 'WEEKLY' && namedDays === 1 && byDay.length === 1) return 'weekly';
  if (frequency === 'MONTHLY' && namedDays === 1 && byMonthDay[0] === start.getUTCDate()) return 'monthly';
  return 'custom';
}

export function scheduleDraft(schedule: AutomationSchedule): ScheduleDraft {
  const { timezone } = schedule;
  if (schedule.type === 'once') {
    return { ...REPETITION_DEFAULTS, preset: 'once', startsAt: toZonedWallClock(schedule.runAt, timezone), timezone };
  }
  const startsAt = toZonedWallClock(schedule.startsAt, timezone);
  const rule = parseRRule(schedule.rrule, timezone);
  // Two names are enough to tell a single weekday from several. MO,WE falls back to the default
  // weekday, and presetOf makes that rule custom.
  const [weekday, secondWeekday] = rule.byDay.map((day) => WEEKDAY[day]);
  return {
    preset: presetOf(rule, startsAt),
    startsAt,
    interval: String(rule.interval),
    weekday: weekday && !secondWeekday ? weekday : REPETITION_DEFAULTS.weekday,
    rrule: schedule.rrule,
    timezone,
  };
}

export function automationDraftFromRecord(
  record: AutomationRecord | undefined,
  { workspacePath }: { workspacePath: string },
  tasks: readonly { id: string }[],
): AutomationDraft {
  const taskId = record?.taskId ?? tasks[0]?.id ?? '';
  if (record) {
    const { id, name, prompt, destination, permission, notify, projects } = record;
    // The projects array is shared with the record, not copied, so edits must replace it.
    return { id, name, prompt, destination, taskId, permission, notify, projects, ...scheduleDraft(record.schedule) };
  }
  return {
    name: '',
    prompt: '',
    destination: 'new-task',
    taskId,
    permission: 'read-only',
    notify: true,
    projects: workspacePath ? [newProject(baseName(workspacePath), workspacePath)] : [],
    ...REPETITION_DEFAULTS,
    preset: 'daily',
    startsAt: defaultNextRunTime(),
    timezone: systemTimeZone(),
  };
}

/**
 * Turns low-level failures into messages for the user: a RangeError is reported as an unsupported
 * zone, and other errors keep their own text if they have any.
 */
function readStart({ startsAt, timezone }: ScheduleDraft) {
  try {
    return zonedWallClockToInstant(startsAt, timezone.trim());
  } catch (failure) {
    throw failure instanceof RangeError
      ? unsupportedZoneError(timezone)
      : new Error(errorMessage(failure) || '计划时间无效');
  }
}

export function buildAutomationSchedule(draft: ScheduleDraft): AutomationSchedule {
  const { preset, timezone } = draft;
  const { iso, hour, minute, day } = readStart(draft);
  if (preset === 'once') {
    if (Date.parse(iso) <= Date.now()) throw new Error('单次运行时间必须晚于当前时间。');
    return { type: 'once', runAt: iso, timezone };
  }
  // Empty text, non-numbers and 0 become 1 before rounding; clamping comes last. So 2.6 gives 3,
  // 0.4 rounds to 0 and is raised to 1, and 1000 is lowered to the maximum.
  const every = `INTERVAL=${clamp(Math.round(Number(draft.interval) || 1), 1, MAX_INTERVAL)}`;
  const time = `BYHOUR=${hour};BYMINUTE=${minute}`;
  // Hour, minute and day are those of the start in the schedule's zone. A start on the 6th at
  // 15:37 gives BYMONTHDAY=6;BYHOUR=15;BYMINUTE=37 for monthly.
  const rules = {
    hourly: `FREQ=HOURLY;${every};BYMINUTE=${minute}`,
    daily: `FREQ=DAILY;${every};${time}`,
    weekly: `FREQ=WEEKLY;${every};BYDAY=${draft.weekday};${time}`,
    monthly: `FREQ=MONTHLY;${every};BYMONTHDAY=${day};${time}`,
    custom: draft.rrule.trim(),
  };
  return { type: 'rrule', startsAt: iso, rrule: rules[preset], timezone };
}

export function automationInput(draft: AutomationDraft, isPaused: boolean): AutomationInput {
  const { id, name, prompt, destination, permission, notify } = draft;
  // Sends only the chosen kind of target: an existing task clears the projects, and a new-task
  // automation carries no taskId.
  const target = destination === 'new-task' ? { projects: draft.projects } : { taskId: draft.taskId, projects: [] };
  // Throws on an invalid time or zone, in which case no input is produced.
  const schedule = buildAutomationSchedule(draft);
  return {
    id,
    name,
    prompt,
    status: isPaused ? 'paused' : 'active',
    destination,
    ...target,
    permission,
    schedule,
    notify,
  };
}
