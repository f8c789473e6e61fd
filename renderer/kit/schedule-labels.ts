/*
 * Supplies what the interface says about an automation's schedule: the weekday codes with their
 * labels, a first run time one hour ahead, and a one-line summary.
 */
import type { AutomationSchedule } from '../../contracts/automations.ts';
import { clockLabel, parseRRule, rhythmLabel, toZonedWallClock } from '../../contracts/schedule.ts';

const HOUR_MS = 3_600_000;

export const weekdayCodes = [
  { code: 'MO', label: '周一' },
  { code: 'TU', label: '周二' },
  { code: 'WE', label: '周三' },
  { code: 'TH', label: '周四' },
  { code: 'FR', label: '周五' },
  { code: 'SA', label: '周六' },
  { code: 'SU', label: '周日' },
] as const;

/** Where a new automation's draft starts. */
export function defaultNextRunTime(): string {
  return toZonedWallClock(Date.now() + HOUR_MS);
}

export function scheduleSummaryLabel(schedule: AutomationSchedule): string {
  if (schedule.type === 'once') {
    const format = {
      timeZone: schedule.timezone,
      month: 'numeric',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    } as const;
    // The run time is told in the schedule's own time zone, which may differ from the computer's.
    return `单次 · ${new Date(schedule.runAt).toLocaleString('zh-CN', format)}`;
  }
  const rule = parseRRule(schedule.rrule, schedule.timezone);
  const [hour] = rule.byHour;
  // Hour 0 is midnight and must not count as missing, hence the comparison with undefined. Only
  // the first hour and minute are shown.
  return hour === undefined ? rhythmLabel(rule) : `${rhythmLabel(rule)} · ${clockLabel(hour, rule.byMinute[0] ?? 0)}`;
}
