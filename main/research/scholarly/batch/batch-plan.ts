/*
 * Turns the input of a batch search into a fixed plan and divides the sources among its queries.
 * Planning cleans the objective and the queries, refuses a batch without a real subject, and
 * derives limits for each query from the target and the checking budget. The strategy is chosen
 * once, from the objective, and its sources serve the whole batch. Allotment then works from the
 * plan and a query's index alone, so it gives the same answer each time.
 */
import {
  RESEARCH_SORTS,
  type ResearchBatchInput,
  type ResearchSearchInput,
  type ResearchSort,
} from '../../../../contracts/research.ts';
import type { ResearchSource } from '../../../../contracts/research-sources.ts';
import type { ResearchStrategy } from '../../../../contracts/retrieval.ts';
import { oneOf } from '../../../../contracts/values.ts';
import { boundedCount } from '../../bounded-count.ts';
import { singleSpaced } from '../../single-spaced.ts';
import { hasResearchSearchSubject, uniqueQueries } from '../../search-subject.ts';
import type { ResearchEngineOptions } from '../engine-options.ts';
import { researchStrategy } from '../strategy.ts';

export const MAX_BATCH_QUERIES = 12;
const DEFAULT_TARGET = 100;
const MAX_TARGET = 500;
const MAX_CHECK_BUDGET = 60;
/** Every strategy selects these two, and every query of a batch asks them. */
export const FOUNDATION_SOURCES: ResearchSource[] = ['crossref', 'openalex'];

const CHINESE_SOURCES: ResearchSource[] = ['cnki', 'wanfang', 'vip'];

export interface BatchPlan {
  objective: string;
  queries: string[];
  targetRecords: number;
  strategy: ResearchStrategy;
  sources: ResearchSource[];
  /** What the searches of all queries have in common. */
  searchInput: Omit<ResearchSearchInput, 'query'> & { sort: ResearchSort };
}

export function planBatch(input: ResearchBatchInput, options: ResearchEngineOptions): BatchPlan {
  const objective = singleSpaced(input.objective);
  if (!hasResearchSearchSubject(objective)) throw new Error('批量检索缺少明确研究对象。');
  // Queries without a subject are dropped one by one; the batch fails only when none remains.
  const queries = uniqueQueries(input.queries, MAX_BATCH_QUERIES).filter(hasResearchSearchSubject);
  if (!queries.length) throw new Error('批量检索至少需要 1 条含真实对象的检索式。');

  const { yearFrom, yearTo, scope = 'both', discipline = 'auto' } = input;
  const targetRecords = boundedCount(input.targetRecords, DEFAULT_TARGET, 1, MAX_TARGET);
  // One check for eight records, kept between 8 and 24: a target of 100 gives 13, 40 gives 8 and
  // 500 gives 24.
  const defaultBudget = Math.min(24, Math.max(8, Math.ceil(targetRecords / 8)));
  const budget = boundedCount(input.verificationBudget, defaultBudget, 0, MAX_CHECK_BUDGET);
  // The default limit for each query overshoots its share, as queries find the same works: 100
  // records over 5 queries gives 24 each. The check limit is rounded up, so a budget of 13 over 5
  // queries allows 3 each, 15 in all.
  const searchInput = {
    yearFrom,
    yearTo,
    sort: oneOf(RESEARCH_SORTS, input.sort, 'relevance'),
    limit: boundedCount(input.limitPerQuery, Math.max(12, Math.ceil(targetRecords / queries.length) + 4), 4, 50),
    verifyOfficial: input.verifyOfficial !== false,
    verificationLimit: Math.max(1, Math.ceil(budget / queries.length)),
    coverage: 'systematic',
    scope,
    discipline,
  } as const;
  const strategy = researchStrategy({ ...searchInput, query: objective }, options);
  return {
    objective,
    queries,
    targetRecords,
    strategy,
    sources: strategy.selected.map(({ source }) => source),
    searchInput,
  };
}

/**
 * One Han character is enough, so a query in mixed script counts as Chinese.
 */
const isChinese = (query: string) => /\p{Script=Han}/u.test(query);

/**
 * The other sources are dealt out in slices, so that each is tried once and no query waits for all of them. In a plan
 * with queries in two languages, each source gets one that it understands.
 */
export function allottedSources({ sources, queries }: BatchPlan, queryIndex: number): ResearchSource[] {
  const query = queries[queryIndex] ?? '';
  const peers = queries.filter((other) => isChinese(other) === isChinese(query));
  // If all queries are in one language group, they share all the extensions. Otherwise the Chinese
  // sources go to the Chinese queries and the rest to the others.
  const extensions = sources.filter(
    (source) =>
      !FOUNDATION_SOURCES.includes(source) &&
      (peers.length === queries.length || CHINESE_SOURCES.includes(source) === isChinese(query)),
  );
  // Rounding up leaves no source over: 7 extensions for 3 queries give slices of 3, 3 and 1. With
  // more queries than extensions, the last ones get the foundation sources alone.
  const span = Math.ceil(extensions.length / peers.length);
  // The place is found by the query's text, so the queries must be distinct; a repeated one would
  // get the same slice as the first.
  const start = peers.indexOf(query) * span;
  return [...FOUNDATION_SOURCES, ...extensions.slice(start, start + span)];
}
