/*
 * Checks that stored rules survive being opened and saved, and that unusable input is corrected or
 * refused. Each rule goes through scheduleDraft and back through buildAutomationSchedule, and the
 * resulting run times are compared with the original ones.
 */
import { expect, test } from 'vitest';
import type { AutomationSchedule } from '../../../contracts/automations.ts';
import { nextAutomationOccurrence } from '../../../contracts/schedule.ts';
import { scheduleSummaryLabel } from '../../kit/schedule-labels.ts';
import { buildAutomationSchedule, scheduleDraft } from './automation-draft.ts';

/** Starts on Monday 6 January 2025 at 15:37. */
const stored = (rrule: string): AutomationSchedule => {
  // 07:37 UTC is 15:37 in this zone, so BYHOUR=15 and BYMINUTE=37 agree with the start and
  // BYHOUR=9 does not.
  return { type: 'rrule', startsAt: '2025-01-06T07:37:00.000Z', rrule, timezone: 'Asia/Shanghai' };
};

function firstTimes(schedule: AutomationSchedule): (string | undefined)[] {
  let after: string | undefined = '2025-01-01';
  // Each result is the starting point for the next search. Once there is none, the remaining
  // entries stay undefined, so a rule that ends early is compared with its end included.
  return Array.from({ length: 8 }, () => (after &&= nextAutomationOccurrence(schedule, after)));
}

test.each([
  ['FREQ=HOURLY;INTERVAL=3;BYMINUTE=37', 'hourly', '每 3 小时'],
  ['FREQ=HOURLY;BYHOUR=15', 'custom', '每小时 · 15:00'],
  ['FREQ=HOURLY;BYDAY=MO', 'custom', '每小时'],
  ['FREQ=DAILY', 'daily', '每天'],
  ['FREQ=DAILY;BYHOUR=9;BYMINUTE=0', 'custom', '每天 · 09:00'],
  ['FREQ=DAILY;BYHOUR=15,17;BYMINUTE=37', 'custom', '每天 · 15:37'],
  ['FREQ=DAILY;COUNT=5', 'custom', '每天'],
  ['FREQ=WEEKLY;INTERVAL=2;BYDAY=FR;BYHOUR=15;BYMINUTE=37', 'weekly', '每 2 周 · 15:37'],
  ['FREQ=WEEKLY;BYDAY=MO,WE', 'custom', '每周'],
  ['FREQ=MONTHLY;BYMONTHDAY=6', 'monthly', '每月'],
  ['FREQ=MONTHLY;BYMONTHDAY=1', 'custom', '每月'],
  ['FREQ=MINUTELY;INTERVAL=30', 'custom', '每 30 分钟'],
])('%s opens as %s, and saving it moves no run', (rule, preset, summary) => {
  const draft = scheduleDraft(stored(rule));
  expect(draft.preset).toBe(preset);
  // Compares times instead of rule text, since saving spells rules out: FREQ=DAILY becomes
  // FREQ=DAILY;INTERVAL=1;BYHOUR=15;BYMINUTE=37.
  expect(firstTimes(buildAutomationSchedule(draft))).toEqual(firstTimes(stored(rule)));
  expect(scheduleSummaryLabel(stored(rule))).toBe(summary);
});

test('intervals are brought into range, and impossible times are refused', () => {
  const draft = scheduleDraft(stored('FREQ=DAILY'));
  const intervalOf = (interval: string) => scheduleDraft(buildAutomationSchedule({ ...draft, interval })).interval;
  expect(['', '0', '2.6', '1000'].map(intervalOf)).toEqual(['1', '1', '3', '999']);
  // The draft starts in January 2025, which is already past.
  expect(() => buildAutomationSchedule({ ...draft, preset: 'once' })).toThrow('单次运行时间必须晚于当前时间。');
  expect(() => buildAutomationSchedule({ ...draft, timezone: '' })).toThrow('不支持的 IANA 时区：');
});
