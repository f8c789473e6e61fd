// Walks through a rule's periods on the wall clock and lists the instants at which it occurs.

import type { Frequency, RecurrenceRule } from './recurrence-rule.ts';
import { DAY_MS, HOUR_MS, MINUTE_MS, startOfDay, wallTimeConverter, wallTimeOf } from './wall-clock.ts';

/** So many periods in a row without an occurrence end the search. */
const MAX_PERIODS = 20_000;
/** Stored times are compared as texts, which holds only for years of four digits. */
const END_OF_CALENDAR = Date.UTC(9999, 11, 1);
const WEEK_MS = 7 * DAY_MS;
const EVERY_MONTH_DAY = Array.from({ length: 31 }, (_, index) => index + 1);

/** A rule's periods, numbered from 0 at its start. All times are wall times. */
interface Periods {
  indexAt(wallTime: number): number;
  beginning(index: number): number;
  /** A list for each day, so that a month of minutes is worked through only as far as needed. */
  candidates(beginning: number): Iterable<number[]>;
  /** The next period that can hold an occurrence, where that is not simply the following one. */
  following?(index: number): number;
}

const weekdayOf = (wallTime: number) => new Date(wallTime).getUTCDay();
const daysAfterMonday = (weekday: number) => (weekday + 6) % 7;
const floorTo = (wallTime: number, unit: number) => Math.floor(wallTime / unit) * unit;
const ascending = (a: number, b: number) => a - b;
const admits = (list: number[], value: number) => list.length === 0 || list.includes(value);
const orElse = (list: number[], fallback: number) => (list.length > 0 ? list : [fallback]);

function monthNumber(wallTime: number): number {
  const date = new Date(wallTime);
  return date.getUTCFullYear() * 12 + date.getUTCMonth();
}

function firstOfMonth(month: number): number {
  return Date.UTC(Math.floor(month / 12), month % 12);
}

function evenPeriods(origin: number, length: number): Pick<Periods, 'indexAt' | 'beginning'> {
  return {
    indexAt: (wallTime) => Math.floor((wallTime - origin) / length),
    beginning: (index) => origin + index * length,
  };
}

/** Days before `firstDay` are left out. */
function periodsOf(rule: RecurrenceRule, start: number, firstDay: number): Periods {
  const { interval, byDay, byMonthDay, byHour, byMinute } = rule;
  const startDate = new Date(start);
  const withinHour = orElse(byMinute, startDate.getUTCMinutes()).map(
    (minute) => minute * MINUTE_MS + startDate.getUTCSeconds() * 1000,
  );
  const withinDay = orElse(byHour, startDate.getUTCHours()).flatMap((hour) =>
    withinHour.map((time) => hour * HOUR_MS + time),
  );
  const isWantedDay = (time: number) =>
    admits(byDay, weekdayOf(time)) && admits(byMonthDay, new Date(time).getUTCDate());

  function* timesOfDays(days: number[]): Generator<number[]> {
    for (const day of days.sort(ascending)) {
      if (day >= firstDay && isWantedDay(day)) yield withinDay.map((time) => day + time);
    }
  }

  /** `time` itself, or the end of the excluded day, hours or minutes in which it lies. */
  function earliestWanted(time: number, minutes: number[]): number {
    const [day, hourStart] = [startOfDay(time), floorTo(time, HOUR_MS)];
    const [hour, minute] = [(hourStart - day) / HOUR_MS, Math.floor((time - hourStart) / MINUTE_MS)];
    if (!isWantedDay(day)) return day + DAY_MS;
    if (!admits(byHour, hour)) return day + (byHour.find((later) => later > hour) ?? 24) * HOUR_MS;
    if (!admits(minutes, minute)) return hourStart + (minutes.find((later) => later > minute) ?? 60) * MINUTE_MS;
    return time;
  }

  /** Periods shorter than a day pass over what is excluded in one step. */
  function shortPeriods(unit: number, minutes: number[], timesOf: (beginning: number) => number[]): Periods {
    const length = interval * unit;
    const periods = evenPeriods(start, length);
    return {
      ...periods,
      candidates: (time) => (earliestWanted(time, minutes) === time ? [timesOf(time)] : []),
      following: (index) => Math.ceil((earliestWanted(periods.beginning(index + 1), minutes) - start) / length),
    };
  }

  function daysOfMonth(first: number): number[] {
    const days = byMonthDay.length > 0 ? byMonthDay : byDay.length > 0 ? EVERY_MONTH_DAY : [startDate.getUTCDate()];
    const end = firstOfMonth(monthNumber(first) + 1);
    return days.map((day) => first + (day - 1) * DAY_MS).filter((day) => day < end);
  }

  const byFrequency: Record<Frequency, Periods> = {
    MINUTELY: shortPeriods(MINUTE_MS, byMinute, (time) => [time]),
    HOURLY: shortPeriods(HOUR_MS, [], (time) => withinHour.map((offset) => floorTo(time, HOUR_MS) + offset)),
    DAILY: { ...evenPeriods(startOfDay(start), interval * DAY_MS), candidates: (day) => timesOfDays([day]) },
    WEEKLY: {
      ...evenPeriods(startOfDay(start) - daysAfterMonday(weekdayOf(start)) * DAY_MS, interval * WEEK_MS),
      candidates: (monday) =>
        timesOfDays(orElse(byDay, weekdayOf(start)).map((weekday) => monday + daysAfterMonday(weekday) * DAY_MS)),
    },
    MONTHLY: {
      indexAt: (wallTime) => Math.floor((monthNumber(wallTime) - monthNumber(start)) / interval),
      beginning: (index) => firstOfMonth(monthNumber(start) + index * interval),
      candidates: (first) => timesOfDays(daysOfMonth(first)),
    },
  };
  return byFrequency[rule.frequency];
}

/** The rule's instants later than `after`, ascending. COUNT and UNTIL are the caller's business. */
export function* occurrences(rule: RecurrenceRule, start: number, zone: string, after: number): Generator<number> {
  let latest = Math.max(after, start - 1);
  const from = wallTimeOf(latest, zone);
  // A skipped time of the evening before may come out as an instant of this day.
  const periods = periodsOf(rule, wallTimeOf(start, zone), startOfDay(from) - DAY_MS);
  const toInstant = wallTimeConverter(zone);
  let index = Math.max(0, periods.indexAt(from));
  for (let fruitless = 0; fruitless < MAX_PERIODS && periods.beginning(index) < END_OF_CALENDAR; fruitless++) {
    for (const wallTimes of periods.candidates(periods.beginning(index))) {
      // Around a change of the clocks, instants don't follow the order of their wall times.
      for (const instant of wallTimes.map(toInstant).sort(ascending)) {
        if (instant <= latest) continue;
        latest = instant;
        fruitless = -1;
        yield instant;
      }
    }
    index = periods.following?.(index) ?? index + 1;
  }
}
