/*
 * Turns raw search input into a complete plan or throws a message for the user. The query is
 * checked first, because the choice of strategy depends on it, and the sources are then taken from
 * that strategy. Contradictory years and an empty choice of sources are refused, while an
 * unreadable year or an unknown sort is replaced by a default.
 */
import { RESEARCH_SORTS, type ResearchSearchInput } from '../../../contracts/research.ts';
import { isResearchSource, type ResearchSource } from '../../../contracts/research-sources.ts';
import type { ResearchStrategy } from '../../../contracts/retrieval.ts';
import { asList, asText, distinct, oneOf } from '../../../contracts/values.ts';
import { boundedCount } from '../bounded-count.ts';
import { singleSpaced } from '../single-spaced.ts';
import { hasResearchSearchSubject, uniqueQueries } from '../search-subject.ts';
import type { SourceQuery } from './adapters/adapter.ts';
import type { ResearchEngineOptions } from './engine-options.ts';
import { parseYear } from './record-text.ts';
import { researchStrategy, withChosenSources } from './strategy.ts';

const MIN_QUERY_CHARS = 2;
const MAX_QUERY_CHARS = 500;
const DEFAULT_LIMIT = 20;
const MAX_LIMIT = 50;
/**
 * The default number of checks is twice the limit but at least this: a limit of 5 gives 12, and a
 * limit of 10 gives 20.
 */
const MIN_DEFAULT_CHECKS = 12;
const MAX_CHECKS = 24;
/**
 * The cap covers the whole list, which starts with the query itself, so 2 leaves room for one more
 * wording and 8 for seven.
 */
const MAX_VARIANTS = 2;
const MAX_DEEP_VARIANTS = 8;

/** A search with its input checked and every default filled in. Equal plans give equal answers. */
export interface SearchPlan extends SourceQuery {
  /** The query comes first. */
  queryVariants: string[];
  /**
   * The names from strategy.selected, in the same order.
   */
  sources: ResearchSource[];
  verifyOfficial: boolean;
  verificationLimit: number;
  strategy: ResearchStrategy;
}

function readQuery(value: unknown): string {
  const query = singleSpaced(value);
  // Measured after the spaces are collapsed, so padding can't make a query long enough.
  if (query.length < MIN_QUERY_CHARS) throw new Error('请输入至少 2 个字符的检索词。');
  if (query.length > MAX_QUERY_CHARS) throw new Error('检索词过长，请控制在 500 个字符以内。');
  if (hasResearchSearchSubject(query)) return query;
  throw new Error(
    '检索对象缺失：不能把时间、数量或‘文献/论文’本身当作检索词。请先从完整对话恢复研究主题；仍无法确定时先向用户澄清，不得向数据库发送无主题查询。',
  );
}

function readStrategy(input: ResearchSearchInput, query: string, options: ResearchEngineOptions): ResearchStrategy {
  const base = researchStrategy({ ...input, query }, options);
  const named = asList(input.sources);
  // The test is on the list as given, before unknown names are dropped. A list of nothing but
  // unknown names thus passes on an empty choice, and the default sources don't step in silently.
  return named.length ? withChosenSources(base, distinct(named.filter(isResearchSource)), query) : base;
}

export function planSearch(input: ResearchSearchInput, options: ResearchEngineOptions): SearchPlan {
  const query = readQuery(input.query);
  // A year that can't be read becomes undefined, which leaves that side open.
  const [yearFrom, yearTo] = [parseYear(input.yearFrom), parseYear(input.yearTo)];
  // Equal years are allowed and mean a single year.
  if (yearFrom && yearTo && yearFrom > yearTo) throw new Error('起始年份不能晚于结束年份。');
  const strategy = readStrategy(input, query, options);
  if (!strategy.selected.length) throw new Error('请至少选择一个检索来源。');
  const limit = boundedCount(input.limit, DEFAULT_LIMIT, 1, MAX_LIMIT);
  // Only a literal true counts, so a text such as "true" doesn't raise the number of variants.
  const deepInstitutional = input.deepInstitutional === true;
  const variants = [query, ...asList(input.queryVariants).map(asText)];
  return {
    query,
    queryVariants: uniqueQueries(variants, deepInstitutional ? MAX_DEEP_VARIANTS : MAX_VARIANTS),
    yearFrom,
    yearTo,
    limit,
    sources: strategy.selected.map(({ source }) => source),
    sort: oneOf(RESEARCH_SORTS, input.sort, 'relevance'),
    verifyOfficial: input.verifyOfficial !== false,
    verificationLimit: boundedCount(input.verificationLimit, Math.max(MIN_DEFAULT_CHECKS, 2 * limit), 1, MAX_CHECKS),
    deepInstitutional,
    strategy,
  };
}
