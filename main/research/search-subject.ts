// Whether a query names something to search for: a request for "the latest ten papers" doesn't.

import { singleSpaced } from './single-spaced.ts';

const MAX_QUERY_CHARS = 300;
const MIN_SUBJECT_CHARS = 2;
const QUESTION_ABOUT_ABILITY = /^(?:你会|你能|能不能|会不会|可以吗)/;

export const MARKUP_TAG = /<[^>]+>/g;

/** Removed in this order: a count goes with its noun before the noun goes by itself. */
const FILLERS = [
  MARKUP_TAG,
  /\b\d{1,4}\s*(?:paper|article|reference|result|record)s?\b/gi,
  /\b(?:latest|recent|current|this year|papers?|articles?|literature|references?|results?|records?|search|find|retrieve|list|give me|show me)\b/gi,
  /请|帮我|麻烦|给我|查阅|检索|搜索|查找|搜集|收集|整理|列出|提供|获取|返回|导出/g,
  /今年|本年|当年|最新|近期|最近|近年|当前|现有/g,
  /\d{1,4}\s*[篇条项份]\s*(?:文献|论文|题录|记录|资料)?/g,
  /多少|若干|一批|全部|完整|篇|条|项|份|文献|论文|题录|记录|资料|清单|结果/g,
  /的|一下|相关|有关/g,
  /[\s\p{P}\p{S}]+/gu,
];

export function normalizedResearchSubject(query: string): string {
  return FILLERS.reduce((text, filler) => text.replace(filler, ' '), query.normalize('NFKC')).trim();
}

export function hasResearchSearchSubject(query: string): boolean {
  const text = query.normalize('NFKC').trim();
  return !QUESTION_ABOUT_ABILITY.test(text) && normalizedResearchSubject(text).length >= MIN_SUBJECT_CHARS;
}

/** A query in NFKC form, with single blanks. */
export function tidyQuery(query: string): string {
  return singleSpaced(query.normalize('NFKC'));
}

/** Of queries that differ only in letter case or spacing, the first stays. */
export function uniqueQueries(values: readonly (string | undefined)[], maximum = 6): string[] {
  const queries = new Map<string, string>();
  for (const value of values) {
    const query = tidyQuery(value ?? '').slice(0, MAX_QUERY_CHARS);
    if (query && !queries.has(query.toLowerCase())) queries.set(query.toLowerCase(), query);
  }
  return [...queries.values()].slice(0, maximum);
}
