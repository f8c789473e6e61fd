// A Word document stores the rules of its lists, not their numbers, so the items are counted here.

import { clamp } from '../../../contracts/values.ts';
import { attributesOf, elements, xmlAttribute } from './xml-scan.ts';

/** Where a paragraph stands in which list, as written. */
export interface ListPlace {
  listId?: string;
  level?: string;
}

/** The mark before the next item, with the blank behind it. Every item of the document must be asked for, in order. */
export type ListMarks = (place: ListPlace) => string;

interface ListLevel {
  format: string;
  /** Such as "%1.%2", where %2 is the number on the second level. */
  pattern: string;
  start: number;
}

interface List {
  levels: Map<number, ListLevel>;
  /** By level, and shared with all lists of the same outline: they run on from one another. */
  counts: number[];
  /** Where the list begins its own count all the same. */
  restarts: Map<number, number>;
}

const BULLET = '- ';
const NO_LIST = '0';
const MAX_LEVEL = 8;
const LETTER_COUNT = 26;
const CHINESE_DIGITS = '一二三四五六七八九';

function letter(number: number, first: string): string {
  const isLetter = number >= 1 && number <= LETTER_COUNT;
  return isLetter ? String.fromCharCode(first.charCodeAt(0) + number - 1) : String(number);
}

function chineseNumber(number: number): string {
  const [tens, ones] = [Math.floor(number / 10), number % 10];
  if (number < 1 || tens > 9) return String(number);
  return `${tens > 1 ? CHINESE_DIGITS[tens - 1] : ''}${tens > 0 ? '十' : ''}${CHINESE_DIGITS[ones - 1] ?? ''}`;
}

/** All other numbers are written in digits. */
const numberFormats: Record<string, (number: number) => string> = {
  lowerLetter: (number) => letter(number, 'a'),
  upperLetter: (number) => letter(number, 'A'),
  chineseCounting: chineseNumber,
  chineseCountingThousand: chineseNumber,
  japaneseCounting: chineseNumber,
};

const valueOf = (xml: string, name: string) => xmlAttribute(attributesOf(xml, name)[0] ?? '', 'w:val');

function listLevel(value = ''): number {
  return clamp(Math.trunc(Number(value)) || 0, 0, MAX_LEVEL);
}

function readLevels(xml: string): [number, ListLevel][] {
  return Array.from(elements(xml, 'w:lvl'), ({ attributes, content }) => [
    listLevel(xmlAttribute(attributes, 'w:ilvl')),
    {
      format: valueOf(content, 'w:numFmt') ?? 'decimal',
      pattern: valueOf(content, 'w:lvlText') ?? '',
      start: Number(valueOf(content, 'w:start') ?? 1),
    },
  ]);
}

function readRestarts(xml: string): [number, number][] {
  return Array.from(elements(xml, 'w:lvlOverride')).flatMap(({ attributes, content }) => {
    const start = valueOf(content, 'w:startOverride');
    return start ? [[listLevel(xmlAttribute(attributes, 'w:ilvl')), Number(start)]] : [];
  });
}

function readLists(numberingXml: string): Map<string, List> {
  const outlines = new Map<string, Pick<List, 'levels' | 'counts'>>();
  for (const { attributes, content } of elements(numberingXml, 'w:abstractNum')) {
    const id = xmlAttribute(attributes, 'w:abstractNumId') ?? '';
    outlines.set(id, { levels: new Map(readLevels(content)), counts: [] });
  }
  const lists = new Map<string, List>();
  for (const { attributes, content } of elements(numberingXml, 'w:num')) {
    const outline = outlines.get(valueOf(content, 'w:abstractNumId') ?? '');
    if (!outline) continue;
    lists.set(xmlAttribute(attributes, 'w:numId') ?? '', {
      levels: new Map([...outline.levels, ...readLevels(content)]),
      counts: outline.counts,
      restarts: new Map(readRestarts(content)),
    });
  }
  return lists;
}

export function listMarks(numberingXml: string): ListMarks {
  const lists = readLists(numberingXml);
  return ({ listId = '', level: writtenLevel }) => {
    const level = listLevel(writtenLevel);
    if (listId === NO_LIST) return '';
    const { levels, counts, restarts } = lists.get(listId) ?? {};
    const own = levels?.get(level);
    if (!levels || !counts || !restarts || !own || own.format === 'bullet') return BULLET;

    const start = restarts.get(level);
    restarts.delete(level);
    counts[level] = start ?? (counts[level] ?? own.start - 1) + 1;
    counts.length = level + 1;
    const mark = own.pattern.replace(/%(\d)/g, (_, place: string) => {
      const { format = '', start: first = 1 } = levels.get(Number(place) - 1) ?? {};
      const number = counts[Number(place) - 1] ?? first;
      return numberFormats[format]?.(number) ?? String(number);
    });
    return mark && `${mark} `;
  };
}
