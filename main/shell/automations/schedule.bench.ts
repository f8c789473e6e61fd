/*
 * Measures how long the search for the next occurrence takes on rules that make it work hard, each
 * with an aim of 50 ms.
 */
import { test } from 'vitest';
import { nextAutomationOccurrence } from '../../../contracts/schedule.ts';
import { medianMs, reportFigure } from '../../testing/bench.ts';

/**
 * `join` puts commas between the numbers by default: `range(0, 3)` gives "0,1,2,3".
 */
const range = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, step) => first + step).join();
const everyMinute = `BYHOUR=${range(0, 23)};BYMINUTE=${range(0, 59)}`;

// The last two can't match: hourly steps from 08:00 stay at minute 0, and weekly steps from a
// Saturday never meet a Monday.
test.each([
  ['every minute of a month, listed', `FREQ=MONTHLY;COUNT=1000;BYMONTHDAY=${range(1, 31)};${everyMinute}`],
  ['1,000 weeks', 'FREQ=WEEKLY;COUNT=1000;BYDAY=MO'],
  ['1,000 rare minutes', 'FREQ=MINUTELY;COUNT=1000;BYDAY=MO;BYHOUR=23;BYMINUTE=59'],
  ['a minute that never comes', 'FREQ=MINUTELY;INTERVAL=60;BYMINUTE=30'],
  ['a day that never comes', 'FREQ=DAILY;INTERVAL=7;BYDAY=MO'],
])('schedule: %s', async (name, rrule) => {
  const schedule = { type: 'rrule', startsAt: '2025-03-01T08:00:00.000Z', rrule, timezone: 'Europe/Berlin' } as const;
  // A thousand weeks from March 2025 end in 2044, so from 2050 the search has to pass the whole
  // series.
  const measured = await medianMs(() => nextAutomationOccurrence(schedule, '2050-01-01'));
  reportFigure({ name: `schedule: ${name}`, measured, aim: 50 });
});
