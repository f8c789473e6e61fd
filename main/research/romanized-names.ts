// The spellings of a Chinese name in international databases.

import { createRequire } from 'node:module';
import { uniqueQueries } from './search-subject.ts';

export function isChineseName(text: string): boolean {
  return /^[\p{Script=Han}·]{2,5}$/u.test(text);
}

function pinyinSyllables(name: string): string[] {
  // Loaded at the first name: its dictionary would otherwise delay every start of the application.
  const { pinyin }: typeof import('pinyin-pro') = createRequire(import.meta.url)('pinyin-pro');
  return pinyin(name, { toneType: 'none', type: 'array', surname: 'head' }).filter(Boolean);
}

function capitalized(word: string): string {
  return word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();
}

export function romanizedPersonNames(person: string): string[] {
  if (!isChineseName(person)) return [];
  const [family, ...given] = pinyinSyllables(person.replaceAll('·', '')).map(capitalized);
  if (!given.length) return [];
  const joined = capitalized(given.join(''));
  const spaced = given.join(' ');
  const initials = given.map((syllable) => syllable.charAt(0)).join(' ');
  return uniqueQueries([
    `${family} ${joined}`,
    `${joined} ${family}`,
    `${family} ${spaced}`,
    `${spaced} ${family}`,
    `${initials} ${family}`,
    `${family} ${initials}`,
  ]);
}
