/*
 * Searches the live web and reads the leading pages. `readInput` turns the model's arguments into
 * a search input or throws, `searchWeb` calls the service and shapes the records while they are
 * still data, and the tool at the end turns that data into text. Keeping the last step apart lets
 * other code use `searchWeb` without parsing JSON.
 */
import { type JsonObject, oneOf } from '../../../../contracts/values.ts';
import { throwIfAborted } from '../../../base/time-limit.ts';
import { hasResearchSearchSubject } from '../../../research/research.ts';
import type { WebSearchInput, WebSearchRecord } from '../../../research/web-research.ts';
import { shownText } from '../../activity-card.ts';
import { stringArgument } from '../../arguments.ts';
import { defineTool, requireService, type ToolContext } from '../../define-tool.ts';
import { choice, integer, list, objectSchema, text } from '../../schema.ts';
import { boundedArgument, MAX_QUERY_CHARS, textsIn } from './search-arguments.ts';
import { noneAnswered, toolResult } from './search-result.ts';

const FRESHNESS = ['day', 'week', 'month', 'year', 'any'] as const;
const PAGE_BOUNDS = { minimum: 0, maximum: 3 };
const LIMIT_BOUNDS = { minimum: 1, maximum: 12 };
const DEFAULT_PAGES = 2;
const DEFAULT_LIMIT = 8;
const MAX_DOMAINS = 8;
/**
 * Matches anywhere in the query and ignores case. A match is no refusal by itself; it makes
 * `readInput` ask whether a real subject is left beside the word.
 */
const LITERATURE_WORD = /文献|论文|题录|paper|article|literature/i;
const NOTICE =
  '搜索摘要只是线索。只有 page.ok=true 的原页节选可用于支撑可变事实；关键结论应优先官方来源并尽量交叉核验。';

/**
 * `最新论文` holds a literature word but no subject and is refused, while `最新政策` holds no such word
 * and passes without the subject check.
 */
function readInput(args: JsonObject): WebSearchInput {
  const query = stringArgument(args, 'query');
  if (LITERATURE_WORD.test(query) && !hasResearchSearchSubject(query)) {
    throw new Error('网页检索对象缺失：不得把时间、数量或‘文献/论文’本身作为网页检索词；请先从完整对话恢复具体主题。');
  }
  // The figure in the message is written out, so it has to change together with `MAX_QUERY_CHARS`.
  if (query.length > MAX_QUERY_CHARS) throw new Error('网页检索式不能超过 500 个字符。');
  // The `domains` key is absent unless a list was given, and a list is cut to its first eight
  // texts. An unknown freshness falls back to `any`.
  return {
    query,
    freshness: oneOf(FRESHNESS, args.freshness, 'any'),
    ...(Array.isArray(args.domains) && { domains: textsIn(args.domains).slice(0, MAX_DOMAINS) }),
    fetchPages: boundedArgument(args, 'fetchPages', PAGE_BOUNDS) ?? DEFAULT_PAGES,
    limit: boundedArgument(args, 'limit', LIMIT_BOUNDS) ?? DEFAULT_LIMIT,
  };
}

/**
 * The date read from the page itself wins over the one in the search hit, which serves when the
 * page was not read or has no date.
 */
function webSearchEntry({ title, url, domain, sourceKind, publishedAt, snippet, providers, page }: WebSearchRecord) {
  return {
    title,
    url,
    domain,
    sourceKind,
    publishedAt: page?.publishedAt ?? publishedAt,
    snippet,
    discoveryProviders: providers,
    page,
  };
}

export async function searchWeb(args: JsonObject, { services, signal }: ToolContext) {
  const search = requireService(services.webSearch, '当前运行环境未启用实时网页检索服务。');
  const response = await search(readInput(args), signal, (progress) =>
    services.reportRetrievalProgress?.(progress, 'web'),
  );
  // The search may still return after the user has stopped the task, so the signal is checked
  // again before a result is built.
  throwIfAborted(signal);
  // Query and freshness are taken from the response, so the output tells what the service reports
  // having searched, not what the model asked for.
  const { query, queriedAt, freshness, records, sources } = response;
  return {
    output: { query, queriedAt, freshness, records: records.map(webSearchEntry), sources, notice: NOTICE },
    label: '完成实时信息检索',
    detail: `检索于 ${queriedAt} 执行；返回 ${records.length} 条，已读取 ${records.filter(({ page }) => page?.ok).length} 个原页。`,
    failed: noneAnswered(sources),
  };
}

export const webSearch = defineTool({
  name: 'web_search',
  description:
    '检索实时网页，并直接读取排名靠前的原页。用于最新、现行或实时的事实，如现行政策与标准、价格、天气、人事、版本和新闻。搜索摘要只是线索：关键结论必须依据已读取的原页，并优先采用官方或一手来源。',
  parameters: objectSchema(
    {
      query: text('精简的实时检索词'),
      freshness: choice(FRESHNESS, '时效范围；最新问题不要选 any'),
      domains: list(text(), '可选的官方或指定域名白名单', { maxItems: MAX_DOMAINS }),
      fetchPages: integer('直接读取排名最高的原页数，默认 2', PAGE_BOUNDS),
      limit: integer('返回条目数，默认 8', LIMIT_BOUNDS),
    },
    ['query'],
  ),
  card: (args) => ({ label: '检索并核验实时信息', kind: 'search', detail: `检索式：${shownText(args.query)}` }),
  run: async (args, context) => toolResult(await searchWeb(args, context)),
});
