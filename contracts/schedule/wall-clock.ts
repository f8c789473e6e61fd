// Between instants and a zone's wall clock. A "wall time" is the wall clock read as if it were UTC, in milliseconds:
// calendar steps on it are plain additions that no change of the clocks disturbs.

import { trimmedText } from '../values.ts';

export const MINUTE_MS = 60_000;
export const HOUR_MS = 3_600_000;
export const DAY_MS = 86_400_000;

const FALLBACK_TIME_ZONE = 'Asia/Shanghai';
const MAX_ZONE_NAME_LENGTH = 100;
const MAX_CORRECTIONS = 5;
const DATE_TIME = /^(\d{4})-?(\d\d)-?(\d\d)(?:[T ](\d\d):?(\d\d)(?::?(\d\d)(\.\d+)?)?\s?(Z|[+-]\d\d(?::?\d\d)?)?)?$/i;

/** Building a formatter costs as much as dozens of look-ups, and a search stays in one zone. */
let lastFormat: { zone: string; format: Intl.DateTimeFormat } | undefined;

/** Fails with the platform's `RangeError` for a zone that it doesn't know. */
function formatOf(zone: string): Intl.DateTimeFormat {
  if (lastFormat?.zone !== zone) {
    const date = { year: 'numeric', month: 'numeric', day: 'numeric' } as const;
    const time = { hour: 'numeric', minute: 'numeric', second: 'numeric', hourCycle: 'h23' } as const;
    lastFormat = { zone, format: new Intl.DateTimeFormat('en-US', { timeZone: zone, ...date, ...time }) };
  }
  return lastFormat.format;
}

export function iso(instant: number): string {
  return new Date(instant).toISOString();
}

export function systemTimeZone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone || FALLBACK_TIME_ZONE;
}

export function unsupportedZoneError(zone: string): Error {
  return new Error(`不支持的 IANA 时区：${zone}`);
}

export function validateTimeZone(value: unknown): string {
  const zone = trimmedText(value);
  if (!zone || zone.length > MAX_ZONE_NAME_LENGTH) throw new Error('时区不能为空。');
  try {
    formatOf(zone);
  } catch {
    throw unsupportedZoneError(zone);
  }
  return zone;
}

/** Milliseconds are dropped. */
export function wallTimeOf(instant: number, zone: string): number {
  const [month = 1, day, year = 0, ...time] = formatOf(zone).format(instant).split(/\D+/).map(Number);
  return Date.UTC(year, month - 1, day, ...time);
}

/** A wall time that the zone repeats or skips gives whatever instant the corrections reach. */
export function zonedDateTimeToUtc(wallTime: number, zone: string): number {
  let guess = wallTime;
  for (let step = 0; step < MAX_CORRECTIONS; step++) {
    const difference = wallTime - wallTimeOf(guess, zone);
    if (difference === 0) break;
    guess += difference;
  }
  return guess;
}

export function startOfDay(wallTime: number): number {
  return Math.floor(wallTime / DAY_MS) * DAY_MS;
}

/** `zonedDateTimeToUtc` for many wall times in a row: away from a change of the clocks, a day has one offset. */
export function wallTimeConverter(zone: string): (wallTime: number) => number {
  const offsetAt = (instant: number) => wallTimeOf(instant, zone) - instant;
  let known: { day: number; offset?: number } | undefined;
  return (wallTime) => {
    const day = startOfDay(wallTime);
    if (known?.day !== day) {
      const offset = offsetAt(day - DAY_MS);
      known = { day, offset: offset === offsetAt(day + 2 * DAY_MS) ? offset : undefined };
    }
    return known.offset === undefined ? zonedDateTimeToUtc(wallTime, zone) : wallTime - known.offset;
  };
}

function designatedOffset(designator: string): number {
  const digits = designator.replace(/\D/g, '').padEnd(4, '0');
  const offset = Number(digits.slice(0, 2)) * HOUR_MS + Number(digits.slice(2)) * MINUTE_MS;
  return designator.startsWith('-') ? -offset : offset;
}

/** Reads ISO 8601 text. Without a zone designator, as models write it, the time is that of `zone`. */
export function validDate(value: unknown, label: string, zone: string): number {
  const [, year, month, day, hour = '00', minute = '00', second = '00', fraction = '0', designator] =
    DATE_TIME.exec(trimmedText(value)) ?? [];
  const text = `${year}-${month}-${day}T${hour}:${minute}:${second}.000Z`;
  const wallTime = Date.parse(text);
  // The platform would read 30 February as a day in March.
  if (Number.isNaN(wallTime) || iso(wallTime) !== text) throw new Error(`${label}不是有效日期时间。`);
  const instant = designator ? wallTime - designatedOffset(designator) : zonedDateTimeToUtc(wallTime, zone);
  return instant + Math.round(Number(fraction) * 1000);
}

/** YYYY-MM-DDTHH:MM, the value of a date-and-time field. */
export function toZonedWallClock(instant: Date | string | number, zone = systemTimeZone()): string {
  return iso(wallTimeOf(new Date(instant).getTime(), zone)).slice(0, 16);
}

/** The reverse of `toZonedWallClock`. Refuses a time that the zone skips. */
export function zonedWallClockToInstant(text: string, zone: string) {
  const wall = new Date(/^\d{4}-\d\d-\d\dT\d\d:\d\d$/.test(text) ? `${text}:00Z` : Number.NaN);
  if (Number.isNaN(wall.getTime())) throw new Error('请选择有效的运行时间。');
  const instant = zonedDateTimeToUtc(wall.getTime(), zone);
  if (toZonedWallClock(instant, zone) !== text) throw new Error('所选当地时间处于夏令时跳变空档，请选择其他时刻。');
  return { iso: iso(instant), hour: wall.getUTCHours(), minute: wall.getUTCMinutes(), day: wall.getUTCDate() };
}
