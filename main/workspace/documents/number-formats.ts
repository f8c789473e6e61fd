// A workbook stores a date as a count of days and 92.3% as 0.923. Only the cell's number format tells what is meant.

import { attributesOf, firstElement, xmlAttribute } from './xml-scan.ts';

type Meaning = 'percentage' | 'date' | 'time' | 'date and time' | 'duration';

/** The text of a number in a cell of that style. */
export type ShowNumber = (raw: string, style: number) => string;

/** The ids of formats that no file spells out, from first to last. Those from 27 on are the Chinese ones. */
const BUILT_IN_FORMATS: [first: number, last: number, meaning: Meaning][] = [
  [9, 10, 'percentage'],
  [14, 17, 'date'],
  [18, 21, 'time'],
  [22, 22, 'date and time'],
  [27, 31, 'date'],
  [32, 35, 'time'],
  [36, 36, 'date'],
  [45, 45, 'time'],
  [46, 46, 'duration'],
  [47, 47, 'time'],
  [50, 54, 'date'],
  [55, 56, 'time'],
  [57, 58, 'date'],
];
/** What a format shows as it stands, and its colours, conditions and languages. "[h]" counts on beyond a day. */
const LITERALS = /"[^"]*"|[\\_*].|\[(?!(?:h+|m+|s+)\])[^\]]*\]/gi;

const EXCEL_DIGITS = 15;
const MS_PER_DAY = 86_400_000;
const MS_PER_HOUR = 3_600_000;
const DAYS_UNTIL_1904 = 1_462;
const DAYS_UNTIL_1970 = 25_569;
const DAYS_UNTIL_YEAR_10000 = 2_958_466;
const DATE_CHARS = 'YYYY-MM-DD'.length;
/** 29 February 1900, which only Excel knows. */
const FALSE_LEAP_DAY = 60;

function meaningOfCode(code: string): Meaning | undefined {
  const [pattern = ''] = code.replace(LITERALS, '').split(';');
  if (pattern.includes('%')) return 'percentage';
  if (pattern.includes('[')) return 'duration';
  const hasTime = /[hs]/i.test(pattern);
  // Beside hours or seconds, "m" stands for minutes.
  const hasDate = /[yd]|aaa/i.test(pattern) || (!hasTime && /m/i.test(pattern));
  if (hasDate) return hasTime ? 'date and time' : 'date';
  return hasTime ? 'time' : undefined;
}

function meaningsByStyle(styles: string): (Meaning | undefined)[] {
  const listed = (list: string, name: string) => attributesOf(firstElement(styles, list)?.content ?? '', name);
  const formatId = (attributes: string) => Number(xmlAttribute(attributes, 'numFmtId'));
  const custom = new Map(
    listed('numFmts', 'numFmt').map((format) => [
      formatId(format),
      meaningOfCode(xmlAttribute(format, 'formatCode') ?? ''),
    ]),
  );
  return listed('cellXfs', 'xf').map((style) => {
    const id = formatId(style);
    return custom.has(id) ? custom.get(id) : BUILT_IN_FORMATS.find(([first, last]) => first <= id && id <= last)?.[2];
  });
}

/** Files hold 8.3 as 8.3000000000000007; Excel calculates with 15 digits and shows no more. */
const withExcelDigits = (value: number) => String(Number(value.toPrecision(EXCEL_DIGITS)));

function percentageText(value: number): string {
  const text = String(100 * value);
  return `${text.length > EXCEL_DIGITS ? withExcelDigits(100 * value) : text}%`;
}

function durationText(days: number): string {
  const ms = Math.round(days * MS_PER_DAY);
  const withinHour = new Date(ms % MS_PER_HOUR).toISOString().slice('1970-01-01T00:'.length, -1);
  return `${Math.floor(ms / MS_PER_HOUR)}:${withinHour.replace('.000', '')}`;
}

/** Nothing for a date before the first day. */
function momentText(days: number, meaning: Meaning): string {
  const daysSince1970 = (days < FALSE_LEAP_DAY ? days + 1 : days) - DAYS_UNTIL_1970;
  const moment = new Date(Math.round(daysSince1970 * MS_PER_DAY)).toISOString();
  const date = moment.slice(0, DATE_CHARS);
  if (meaning === 'date') return days < 1 ? '' : date;
  const time = moment.slice(DATE_CHARS + 1, -1).replace(/(:00)?\.000$/, '');
  return meaning === 'time' || days < 1 ? time : `${date} ${time}`;
}

/** Dates, times and percentages are written as they are meant, all other numbers as they are stored. */
export function numberFormats(styles: string, workbook: string): ShowNumber {
  const meanings = meaningsByStyle(styles);
  const [properties = ''] = attributesOf(workbook, 'workbookPr');
  const firstDay = /^(?:1|true)$/.test(xmlAttribute(properties, 'date1904') ?? '') ? DAYS_UNTIL_1904 : 0;

  function textByMeaning(value: number, meaning: Meaning): string {
    if (meaning === 'percentage') return Number.isFinite(value) ? percentageText(value) : '';
    if (!(value >= 0 && value + firstDay < DAYS_UNTIL_YEAR_10000)) return '';
    return meaning === 'duration' ? durationText(value) : momentText(value + firstDay, meaning);
  }

  return (raw, style) => {
    const meaning = meanings[style];
    const text = meaning && raw && textByMeaning(Number(raw), meaning);
    return text || (/^-?\d*\.\d{14,}$/.test(raw) ? withExcelDigits(Number(raw)) : raw);
  };
}
