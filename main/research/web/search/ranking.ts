/*
 * Turns the pooled records of all providers into the final list. Records of the same page are
 * merged first, so that each page is scored once with all the providers that found it. Then
 * records that fit the query too poorly are dropped, and the rest are scored, sorted and cut to
 * the limit.
 */
import { distinct } from '../../../../contracts/values.ts';
import type { WebFreshness } from '../../../guards/grounding.ts';
import { folded, longer, sharedCount, tokenSet } from '../../text-keys.ts';
import type { WebSearchRecord, WebSourceKind } from '../records.ts';
import { DAY_MS, type ProviderQuery } from './providers.ts';

/**
 * The weights add up to 1 and each factor lies between 0 and 1, so a score does too. Keep both
 * when changing them.
 */
const WEIGHTS = { relevance: 0.65, authority: 0.15, recency: 0.15, corroboration: 0.05 };
const AUTHORITY: Record<WebSourceKind, number> = { official: 1, academic: 0.9, news: 0.72, general: 0.45 };
const HORIZON_DAYS: Record<WebFreshness, number> = { day: 3, week: 21, month: 120, year: 1_095, any: 1_095 };
const MIN_RELEVANCE = 0.18;
/** A shorter query says too little to drop anything. */
const MIN_FILTERING_TOKENS = 4;

/** The names that the user put in quotation marks. */
function exactPersonAnchors(value: string): string[] {
  return [...folded(value).matchAll(/["'“”]([\p{Script=Han}·]{2,5})["'“”]/gu)].flatMap(([, name]) => name ?? []);
}

/**
 * The share of the left set found in the right one, so the order of arguments matters. An empty
 * left set gives 0 instead of a division by zero.
 */
function overlap(left: Set<string>, right: Set<string>): number {
  return left.size && sharedCount(left, right) / left.size;
}

function mergeRecords(records: WebSearchRecord[]): WebSearchRecord[] {
  const byPage = new Map<string, WebSearchRecord>();
  for (const record of records) {
    // Addresses that differ only in case or one final slash count as the same page. The first
    // record found keeps its own url, domain and place in the order.
    const key = record.url.replace(/\/$/, '').toLowerCase();
    const earlier = byPage.get(key) ?? record;
    byPage.set(key, {
      ...earlier,
      title: longer(earlier.title, record.title),
      snippet: longer(earlier.snippet, record.snippet),
      publishedAt: earlier.publishedAt ?? record.publishedAt,
      providers: distinct([...earlier.providers, ...record.providers]),
    });
  }
  return [...byPage.values()];
}

function score(
  { sourceKind, publishedAt, providers }: WebSearchRecord,
  relevance: number,
  freshness: WebFreshness,
  now: number,
): number {
  // An undated record gets no recency, and a future date counts as age 0. Example for "month":
  // relevance 0.5, a general site, 30 days old, two providers give 0.325 + 0.0675 + 0.1125 + 0.025
  // = 0.53.
  const ageDays = publishedAt ? Math.max(0, now - Date.parse(publishedAt)) / DAY_MS : Number.POSITIVE_INFINITY;
  const sum =
    WEIGHTS.relevance * relevance +
    WEIGHTS.authority * AUTHORITY[sourceKind] +
    WEIGHTS.recency * Math.max(0, 1 - ageDays / HORIZON_DAYS[freshness]) +
    WEIGHTS.corroboration * Math.min(1, (providers.length - 1) / 2);
  return Number(sum.toFixed(5));
}

/** One record a page, the best first; equal scores stay in the order of discovery. */
export function rankRecords(
  discovered: WebSearchRecord[],
  { query, freshness, limit }: ProviderQuery,
  now = Date.now(),
): WebSearchRecord[] {
  const queryTokens = tokenSet(query);
  const anchors = exactPersonAnchors(query);
  const retained = mergeRecords(discovered).flatMap((record) => {
    const text = folded(`${record.title} ${record.snippet}`);
    const relevance = overlap(queryTokens, tokenSet(text));
    // A quoted name replaces the relevance test: a record stays if it contains one of the names,
    // however low its overlap.
    const isRetained =
      anchors.length > 0
        ? anchors.some((anchor) => text.includes(anchor))
        : queryTokens.size < MIN_FILTERING_TOKENS || relevance >= MIN_RELEVANCE;
    return isRetained ? [{ ...record, score: score(record, relevance, freshness, now) }] : [];
  });
  return retained.sort((a, b) => b.score - a.score).slice(0, limit);
}
