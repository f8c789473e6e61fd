// The supported subset of the RRULE grammar of RFC 5545.

import { distinct, isOneOf, trimmedText } from '../values.ts';
import { validDate } from './wall-clock.ts';

/**
 * Serves both as the source of the Frequency type and as the list that parseRRule checks at run
 * time. The tables keyed by Frequency in schedule.ts and occurrences.ts stop compiling until a
 * value added here has an entry there.
 */
export const FREQUENCIES = ['MINUTELY', 'HOURLY', 'DAILY', 'WEEKLY', 'MONTHLY'] as const;
export type Frequency = (typeof FREQUENCIES)[number];

/** By the number of the day in the week. */
export const WEEKDAY: readonly string[] = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];
export const MAX_INTERVAL = 999;

const MAX_COUNT = 1000;
const MAX_RULE_LENGTH = 500;
const KEYS = ['FREQ', 'INTERVAL', 'BYDAY', 'BYHOUR', 'BYMINUTE', 'BYMONTHDAY', 'COUNT', 'UNTIL'];

/** A list is empty when its key is absent. */
export interface RecurrenceRule {
  frequency: Frequency;
  interval: number;
  byDay: number[];
  byHour: number[];
  byMinute: number[];
  byMonthDay: number[];
  count?: number;
  until?: number;
}

/**
 * The prefix goes before the upper-casing, hence the case-insensitive pattern: "rrule:freq=daily"
 * becomes "FREQ=DAILY". Fields keep their written order, so two equal rules with differently
 * ordered fields remain different texts.
 */
export function canonicalRuleText(value: unknown): string {
  return trimmedText(value)
    .replace(/^RRULE:/i, '')
    .toUpperCase();
}

/**
 * Refuses empty keys and values, so a field that is present has text, and parseRRule can test
 * COUNT and UNTIL by truthiness. A trailing semicolon leaves an empty segment and is refused too.
 */
function readFields(text: string): Map<string, string> {
  if (!text || text.length > MAX_RULE_LENGTH) throw new Error('RRULE 不能为空或过长。');
  const fields = new Map<string, string>();
  for (const segment of text.split(';')) {
    const equals = segment.indexOf('=');
    if (equals <= 0 || equals === segment.length - 1) throw new Error(`RRULE 片段无效：${segment}`);
    const key = segment.slice(0, equals);
    if (fields.has(key)) throw new Error(`RRULE 字段重复：${key}`);
    fields.set(key, segment.slice(equals + 1));
  }
  return fields;
}

function wholeNumber(text: string, minimum: number, maximum: number, refusal: string): number {
  // Number('') is 0, so without the blank test "BYHOUR=8," would quietly add midnight.
  const value = text.trim() ? Number(text) : Number.NaN;
  if (!Number.isInteger(value) || value < minimum || value > maximum) throw new Error(refusal);
  return value;
}

/**
 * The ascending order matters: the search in occurrences.ts takes the first later hour or minute
 * it finds. "BYHOUR=18,8,8" gives [8, 18].
 */
function numberList(fields: Map<string, string>, key: string, minimum: number, maximum: number): number[] {
  const items = fields.get(key)?.split(',') ?? [];
  const numbers = items.map((item) => wholeNumber(item, minimum, maximum, `RRULE ${key}包含无效值。`));
  return distinct(numbers).sort((a, b) => a - b);
}

/**
 * The position equals what getUTCDay returns, with Sunday as 0. A code with an ordinal, such as
 * "1MO", isn't in the list and is refused.
 */
function weekdayNumber(code: string): number {
  if (!WEEKDAY.includes(code)) throw new Error(`RRULE BYDAY 无效：${code}`);
  return WEEKDAY.indexOf(code);
}

/** A bare date includes that whole day. */
function parseUntil(text: string, zone: string): number {
  // "20250131" becomes "20250131T23:59:59" on the clock of `zone`; a text with a time holds a "T"
  // and passes unchanged.
  return validDate(/^[\d-]+$/.test(text) ? `${text}T23:59:59` : text, 'RRULE UNTIL', zone);
}

/** `zone` is that of an UNTIL that names none. */
export function parseRRule(text: unknown, zone = 'UTC'): RecurrenceRule {
  const fields = readFields(canonicalRuleText(text));
  const frequency = fields.get('FREQ');
  if (!isOneOf(FREQUENCIES, frequency)) {
    throw new Error('RRULE FREQ 仅支持 MINUTELY、HOURLY、DAILY、WEEKLY 或 MONTHLY。');
  }
  // An unknown field fails the whole rule, since leaving it out would change when the rule occurs.
  const unsupported = [...fields.keys()].find((key) => !KEYS.includes(key));
  if (unsupported) throw new Error(`当前版本暂不支持 RRULE 字段：${unsupported}`);

  const interval = wholeNumber(fields.get('INTERVAL') ?? '1', 1, MAX_INTERVAL, 'RRULE INTERVAL 应为 1–999 的整数。');
  // Days keep their written order, which recurrenceLabel shows; the walk through a week sorts the
  // dates itself.
  const byDay = distinct(fields.get('BYDAY')?.split(',').map(weekdayNumber) ?? []);
  const [countText, untilText] = [fields.get('COUNT'), fields.get('UNTIL')];
  // "0" is a non-empty text, so COUNT=0 reaches the range check and fails. A count that is set is
  // therefore at least 1.
  const count = countText ? wholeNumber(countText, 1, MAX_COUNT, 'RRULE COUNT 应为 1–1000 的整数。') : undefined;
  if (countText && untilText) throw new Error('RRULE COUNT 与 UNTIL 不能同时使用。');
  return {
    frequency,
    interval,
    byDay,
    byHour: numberList(fields, 'BYHOUR', 0, 23),
    byMinute: numberList(fields, 'BYMINUTE', 0, 59),
    byMonthDay: numberList(fields, 'BYMONTHDAY', 1, 31),
    count,
    until: untilText ? parseUntil(untilText, zone) : undefined,
  };
}
