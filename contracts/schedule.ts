// The arithmetic of automation schedules, the same for the main process and the page.

import type { AutomationSchedule } from './automations.ts';
import { occurrences } from './schedule/occurrences.ts';
import { canonicalRuleText, type Frequency, parseRRule, type RecurrenceRule } from './schedule/recurrence-rule.ts';
import { iso, toZonedWallClock, validateTimeZone, validDate } from './schedule/wall-clock.ts';
import { asRecord } from './values.ts';

export { MAX_INTERVAL, parseRRule, type RecurrenceRule, WEEKDAY } from './schedule/recurrence-rule.ts';
export {
  iso,
  systemTimeZone,
  toZonedWallClock,
  unsupportedZoneError,
  validateTimeZone,
  zonedWallClockToInstant,
} from './schedule/wall-clock.ts';

const RUN_TIME = '运行时间';
const START_TIME = '计划开始时间';

const frequencyUnits: Record<Frequency, string> = {
  MINUTELY: '分钟',
  HOURLY: '小时',
  DAILY: '天',
  WEEKLY: '周',
  MONTHLY: '月',
};

/** By the number of the day in the week. */
const weekdayLabels = ['周日', '周一', '周二', '周三', '周四', '周五', '周六'];

/** The stored form. Schedules are compared as JSON text, so the order of the members is part of it. */
export function normalizeSchedule(value: unknown): AutomationSchedule {
  const given = asRecord(value);
  const timezone = validateTimeZone(given.timezone);
  if (given.type === 'once') return { type: 'once', runAt: iso(validDate(given.runAt, RUN_TIME, timezone)), timezone };
  parseRRule(given.rrule, timezone);
  const startsAt = iso(validDate(given.startsAt, START_TIME, timezone));
  return { type: 'rrule', startsAt, rrule: canonicalRuleText(given.rrule), timezone };
}

/** The first occurrence strictly later than `after`. COUNT counts from the start, whether or not an occurrence ran. */
export function nextAutomationOccurrence(
  schedule: AutomationSchedule,
  after: number | Date | string,
): string | undefined {
  const zone = validateTimeZone(schedule.timezone);
  const reference = typeof after === 'string' ? validDate(after, '基准时间', zone) : Number(after);
  if (schedule.type === 'once') {
    const runAt = validDate(schedule.runAt, RUN_TIME, zone);
    return runAt > reference ? iso(runAt) : undefined;
  }
  const rule = parseRRule(schedule.rrule, zone);
  const start = validDate(schedule.startsAt, START_TIME, zone);
  let remaining = rule.count ?? Number.POSITIVE_INFINITY;
  for (const instant of occurrences(rule, start, zone, rule.count ? start - 1 : reference)) {
    if (rule.until !== undefined && instant > rule.until) break;
    if (instant > reference) return iso(instant);
    if (--remaining === 0) break;
  }
  return undefined;
}

/** "每天", "每 2 周". */
export function rhythmLabel({ frequency, interval }: { frequency: Frequency; interval: number }): string {
  return interval === 1 ? `每${frequencyUnits[frequency]}` : `每 ${interval} ${frequencyUnits[frequency]}`;
}

export function clockLabel(hour: number, minute: number): string {
  return [hour, minute].map((part) => String(part).padStart(2, '0')).join(':');
}

export function describeAutomationSchedule(schedule: AutomationSchedule): string {
  const { timezone } = schedule;
  if (schedule.type === 'once') {
    return `单次 · ${new Date(schedule.runAt).toLocaleString('zh-CN', { timeZone: timezone, hourCycle: 'h23' })}`;
  }
  const start = new Date(`${toZonedWallClock(schedule.startsAt, timezone)}Z`);
  return [...ruleLabels(parseRRule(schedule.rrule, timezone), timezone, start), timezone].join(' · ');
}

/** "每周 · 周一、周三 · 08:00". Undefined for a text that is no rule. */
export function recurrenceLabel(rrule: string): string | undefined {
  try {
    return ruleLabels(parseRRule(rrule), 'UTC').join(' · ');
  } catch {
    return undefined;
  }
}

function ruleLabels(rule: RecurrenceRule, zone: string, start?: Date): string[] {
  const { byDay, byMonthDay } = start ? daysOf(rule, start) : rule;
  return [
    rhythmLabel(rule),
    byMonthDay.map((day) => `${day} 日`).join('、'),
    byDay.map((day) => weekdayLabels[day]).join('、'),
    timesLabel(rule, start),
    rule.count === undefined ? '' : `共 ${rule.count} 次`,
    rule.until === undefined ? '' : `到 ${toZonedWallClock(rule.until, zone).slice(0, 10)} 为止`,
  ].filter(Boolean);
}

/** The day that a weekly or monthly rule leaves open is that of its start. */
function daysOf({ frequency, byDay, byMonthDay }: RecurrenceRule, start: Date) {
  if (byDay.length > 0) return { byDay, byMonthDay };
  if (frequency === 'WEEKLY') return { byDay: [start.getUTCDay()], byMonthDay };
  const isOpen = frequency === 'MONTHLY' && byMonthDay.length === 0;
  return { byDay, byMonthDay: isOpen ? [start.getUTCDate()] : byMonthDay };
}

/** The hour that a rule leaves open is that of its start, or every one. */
function timesLabel({ frequency, byHour, byMinute }: RecurrenceRule, start?: Date): string {
  const isHourly = frequency === 'HOURLY' || frequency === 'MINUTELY';
  const hours = byHour.length > 0 || isHourly || !start ? byHour : [start.getUTCHours()];
  if (hours.length === 0) return byMinute.length > 0 ? `第 ${byMinute.join('、')} 分` : '';
  const minutes = byMinute.length > 0 ? byMinute : [start?.getUTCMinutes() ?? 0];
  return hours.flatMap((hour) => minutes.map((minute) => clockLabel(hour, minute))).join('、');
}
