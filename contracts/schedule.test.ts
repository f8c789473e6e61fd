/*
 * Checks recurrence rules, the search for the next run, the labels and the wall-clock conversion
 * against fixed expected values. Most cases build a normalized schedule with `recurring` and then
 * ask for the next occurrence, or expect the rule to be refused. Each search starts from an
 * instant given in the test, so the results do not depend on the day the tests run. The first
 * table compares times on the zone's own clock, while the clock-change cases compare UTC instants.
 */
import { expect, test } from 'vitest';
import type { AutomationSchedule } from './automations.ts';
import {
  describeAutomationSchedule,
  nextAutomationOccurrence,
  normalizeSchedule,
  recurrenceLabel,
  toZonedWallClock,
  zonedWallClockToInstant,
} from './schedule.ts';

const SHANGHAI = 'Asia/Shanghai';
const NEW_YORK = 'America/New_York';
const BERLIN = 'Europe/Berlin';

/**
 * A start without an offset is read on the zone's clock, so the default means 09:00 in Shanghai,
 * or 01:00 UTC. Passing undefined selects a default, which lets a case change the zone alone.
 */
const recurring = (rrule: string, startsAt = '2025-01-01T09:00', timezone = SHANGHAI) =>
  normalizeSchedule({ type: 'rrule', startsAt, rrule, timezone });

/** The first three occurrences on the zone's wall clock, without their year. */
function firstOccurrences(schedule: AutomationSchedule): string {
  const times: string[] = [];
  // Searching from 0, the epoch, puts every start used here in the future, so the first occurrence
  // is included. A rule that runs out ends the loop early, and one without occurrences gives an
  // empty string.
  for (let next = nextAutomationOccurrence(schedule, 0); next && times.length < 3; ) {
    // Cuts "2025-" off "2025-01-01T09:00". Later years look the same: the Friday 13th row means
    // June 2025, then February and March 2026.
    times.push(toZonedWallClock(next, schedule.timezone).slice(5));
    // Relies on the search being strictly later than the given instant; otherwise the same time
    // would be listed three times.
    next = nextAutomationOccurrence(schedule, next);
  }
  return times.join(' ');
}

// 1 January 2025 is a Wednesday.
test.each([
  ['FREQ=DAILY', '01-01T09:00 01-02T09:00 01-03T09:00'],
  ['FREQ=DAILY;BYHOUR=0;BYMINUTE=0', '01-02T00:00 01-03T00:00 01-04T00:00'],
  ['FREQ=DAILY;INTERVAL=10;BYHOUR=17,8,8', '01-01T17:00 01-11T08:00 01-11T17:00'],
  ['FREQ=DAILY;COUNT=2', '01-01T09:00 01-02T09:00'],
  ['FREQ=DAILY;UNTIL=20250102T010000Z', '01-01T09:00 01-02T09:00'],
  ['FREQ=DAILY;UNTIL=20250102', '01-01T09:00 01-02T09:00'],
  ['FREQ=DAILY;UNTIL=20250102T080000', '01-01T09:00'],
  ['FREQ=DAILY;BYDAY=SA,SU', '01-04T09:00 01-05T09:00 01-11T09:00'],
  ['FREQ=DAILY;BYMONTHDAY=15', '01-15T09:00 02-15T09:00 03-15T09:00'],
  ['FREQ=WEEKLY', '01-01T09:00 01-08T09:00 01-15T09:00'],
  ['FREQ=WEEKLY;INTERVAL=2;BYDAY=FR,MO', '01-03T09:00 01-13T09:00 01-17T09:00'],
  ['FREQ=WEEKLY;BYDAY=MO;BYMONTHDAY=1,2,3,4,5,6,7', '01-06T09:00 02-03T09:00 03-03T09:00'],
  ['FREQ=MONTHLY;BYMONTHDAY=31', '01-31T09:00 03-31T09:00 05-31T09:00'],
  ['FREQ=MONTHLY;INTERVAL=3', '01-01T09:00 04-01T09:00 07-01T09:00'],
  ['FREQ=MONTHLY;BYDAY=TU', '01-07T09:00 01-14T09:00 01-21T09:00'],
  ['FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13', '06-13T09:00 02-13T09:00 03-13T09:00'],
  ['FREQ=HOURLY;INTERVAL=12;BYDAY=FR,MO', '01-03T09:00 01-03T21:00 01-06T09:00'],
  ['FREQ=HOURLY;BYHOUR=10;BYMINUTE=15,45', '01-01T10:15 01-01T10:45 01-02T10:15'],
  ['FREQ=MINUTELY;INTERVAL=20;BYHOUR=8', '01-02T08:00 01-02T08:20 01-02T08:40'],
  ['FREQ=MINUTELY;BYMONTHDAY=31;BYHOUR=23;BYMINUTE=59', '01-31T23:59 03-31T23:59 05-31T23:59'],
  ['FREQ=MINUTELY;INTERVAL=60;BYMINUTE=30', ''],
])('%s', (rule, times) => {
  // The fortnightly row starts on Wednesday 1 January: Friday the 3rd is in the first week, the
  // week of the 6th is skipped, and the 13th and 17th follow. UNTIL is inclusive: 01:00 UTC is
  // 09:00 in Shanghai, so 2 January still runs, while 08:00 local time excludes it. A bare date
  // covers its whole day. Steps of 60 minutes from 09:00 never reach minute 30, hence the empty
  // result.
  expect(firstOccurrences(recurring(rule))).toBe(times);
});

test.each([
  [NEW_YORK, 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '2024-03-09T12:00:00Z', '2024-03-10T07:30:00.000Z'],
  [BERLIN, 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '2024-03-30T12:00:00Z', '2024-03-31T00:30:00.000Z'],
  [NEW_YORK, 'FREQ=DAILY;BYHOUR=1;BYMINUTE=30', '2024-11-02T12:00:00Z', '2024-11-03T05:30:00.000Z'],
  [BERLIN, 'FREQ=DAILY;BYHOUR=2;BYMINUTE=30', '2024-10-26T12:00:00Z', '2024-10-27T01:30:00.000Z'],
  [NEW_YORK, 'FREQ=HOURLY;BYMINUTE=30', '2024-11-03T05:30:00Z', '2024-11-03T07:30:00.000Z'],
  [NEW_YORK, 'FREQ=HOURLY;BYMINUTE=30', '2024-03-10T06:30:00Z', '2024-03-10T07:30:00.000Z'],
  [BERLIN, 'FREQ=DAILY', '2024-03-30T12:00:00Z', '2024-03-31T07:00:00.000Z'],
])('the clocks change in %s: %s after %s', (zone, rule, after, next) => {
  // New York's skipped 02:30 runs at 03:30 local time, Berlin's at 01:30. Of a repeated time, New
  // York takes the first pass and Berlin the second. The hourly rule goes from 05:30 to 07:30 UTC
  // in November, so the repeated 01:30 runs once. Berlin's daily 09:00 stays put locally and moves
  // to 07:00 UTC.
  expect(nextAutomationOccurrence(recurring(rule, '2024-01-01T09:00', zone), after)).toBe(next);
});

test('a start with milliseconds is no occurrence, and a day that never comes ends the search', () => {
  // The start is half a second past 09:00 in Shanghai, so that day's 09:00 lies before it and the
  // next day is first.
  expect(nextAutomationOccurrence(recurring('FREQ=DAILY', '2025-01-06T01:00:00.500Z'), 0)).toBe(
    '2025-01-07T01:00:00.000Z',
  );
  // 996 months are 83 years, so each step lands in February, which has no 30th. The search has to
  // give up instead of looping.
  expect(firstOccurrences(recurring('FREQ=MONTHLY;INTERVAL=996;BYMONTHDAY=30', '2025-02-01'))).toBe('');
});

test.each([
  ['', 'RRULE 不能为空或过长。'],
  ['FREQ=DAILY;', 'RRULE 片段无效：'],
  ['FREQ=DAILY;FREQ=DAILY', 'RRULE 字段重复：FREQ'],
  ['BYSETPOS=1', 'RRULE FREQ 仅支持'],
  ['FREQ=DAILY;BYSETPOS=1', '当前版本暂不支持 RRULE 字段：BYSETPOS'],
  ['FREQ=DAILY;INTERVAL=1.5', 'RRULE INTERVAL 应为 1–999 的整数。'],
  ['FREQ=WEEKLY;BYDAY=1MO', 'RRULE BYDAY 无效：1MO'],
  ['FREQ=DAILY;COUNT=1;UNTIL=20250103', 'RRULE COUNT 与 UNTIL 不能同时使用。'],
  ['FREQ=DAILY;BYHOUR=9,', 'RRULE BYHOUR包含无效值。'],
  ['FREQ=MONTHLY;BYMONTHDAY=-1', 'RRULE BYMONTHDAY包含无效值。'],
  ['FREQ=DAILY;UNTIL=20250230T000000Z', 'RRULE UNTIL不是有效日期时间。'],
])('refuses the rule "%s"', (rule, message) => {
  // `toThrow` with a string looks for a part of the message, so some rows give only its beginning.
  // The row with BYSETPOS alone shows that a missing FREQ is reported before an unsupported field.
  expect(() => recurring(rule)).toThrow(message);
});

test('the stored form and its description', () => {
  const schedule = recurring(' rrule:freq=weekly;interval=2;byhour=9 ', '2025-01-06T08:05:00+08:00', ` ${SHANGHAI} `);
  // Comparing the JSON text also fixes the order of the fields. The prefix, blanks and lower case
  // are gone, and 08:05 at +08:00 is stored as 00:05 UTC.
  expect(JSON.stringify(schedule)).toBe(
    '{"type":"rrule","startsAt":"2025-01-06T00:05:00.000Z","rrule":"FREQ=WEEKLY;INTERVAL=2;BYHOUR=9","timezone":"Asia/Shanghai"}',
  );
  // The rule gives only the hour 9; minute 05 and Monday are filled in from the start.
  expect(describeAutomationSchedule(schedule)).toBe('每 2 周 · 周一 · 09:05 · Asia/Shanghai');
  const monthly = recurring('FREQ=MONTHLY', '2025-01-06T08:05:00+08:00');
  expect(describeAutomationSchedule(monthly)).toBe('每月 · 6 日 · 08:05 · Asia/Shanghai');
  expect(recurrenceLabel('FREQ=WEEKLY;BYDAY=MO,FR;BYHOUR=8,14;BYMINUTE=30')).toBe('每周 · 周一、周五 · 08:30、14:30');
  expect(recurrenceLabel('FREQ=MONTHLY;BYMONTHDAY=1;UNTIL=20270301')).toBe('每月 · 1 日 · 到 2027-03-01 为止');
  expect(recurrenceLabel('FREQ=HOURLY;BYMINUTE=5;COUNT=3')).toBe('每小时 · 第 5 分 · 共 3 次');
  expect(recurrenceLabel('每周一')).toBeUndefined();
  const once = normalizeSchedule({ type: 'once', runAt: '2025-01-06 00:30', timezone: SHANGHAI });
  expect(describeAutomationSchedule(once)).toBe('单次 · 2025/1/6 00:30:00');
  // The run time 00:30 in Shanghai is exactly this instant, and an occurrence has to be later, so
  // nothing is left.
  expect(nextAutomationOccurrence(once, '2025-01-05T16:30:00Z')).toBeUndefined();
  expect(() => recurring('FREQ=DAILY', '明天')).toThrow('计划开始时间不是有效日期时间。');
  expect(() => recurring('FREQ=DAILY', undefined, 'Mars/Base')).toThrow('不支持的 IANA 时区：Mars/Base');
});

test('a typed time may be one that the zone repeats, but not one that it skips', () => {
  // 02:30 happens twice that night, at 00:30 and 01:30 UTC; the later one is expected.
  expect(zonedWallClockToInstant('2024-10-27T02:30', BERLIN).iso).toBe('2024-10-27T01:30:00.000Z');
  // Covers an offset that is not a whole hour: 10:30 ahead of UTC puts 09:00 at 22:30 the day
  // before.
  expect(zonedWallClockToInstant('2024-05-01T09:00', 'Australia/Lord_Howe').iso).toBe('2024-04-30T22:30:00.000Z');
  // A typed time in the gap is refused, whereas a recurring rule moves its run to a time that
  // exists.
  expect(() => zonedWallClockToInstant('2024-03-10T02:30', NEW_YORK)).toThrow('夏令时跳变空档');
  expect(() => zonedWallClockToInstant('', BERLIN)).toThrow('请选择有效的运行时间。');
});
