// The search providers, one record each.

import type { WebFreshness } from '../../../guards/grounding.ts';
import { domainOf, withParameters } from '../addresses.ts';
import { discardBody, type GuardedFetch, type RequestFunction, type RequestSettings } from '../guarded-fetch.ts';
import type { WebSearchProviderId, WebSearchRecord } from '../records.ts';
import {
  parseBingRss,
  parseBraveJson,
  parseDuckDuckGoHtml,
  parseSo360Html,
  parseTavilyJson,
} from './result-parsers.ts';

/**
 * A base URL replaces the whole endpoint with its path, not just the host. Each one left out falls
 * back to the address in its provider's search method.
 */
export interface ProviderOptions {
  bingBaseUrl?: string;
  duckDuckGoBaseUrl?: string;
  so360BaseUrl?: string;
  braveBaseUrl?: string;
  tavilyBaseUrl?: string;
  braveApiKey?: string;
  tavilyApiKey?: string;
}

export interface ProviderQuery {
  query: string;
  freshness: WebFreshness;
  limit: number;
  domains: string[];
}

export interface ProviderContext {
  web: GuardedFetch;
  options: ProviderOptions;
  signal?: AbortSignal;
}

export interface SearchProvider {
  id: WebSearchProviderId;
  label: string;
  /** Where a person sees the same search. */
  resultPage(encodedQuery: string): string;
  isAsked(query: string, options: ProviderOptions): boolean;
  search(query: ProviderQuery, context: ProviderContext): Promise<WebSearchRecord[]>;
}

/**
 * Partial because some engines lack a period for some freshness values; a lookup then gives
 * undefined, which callers must allow for.
 */
type ByFreshness<Value> = Partial<Record<WebFreshness, Value>>;

export const DAY_MS = 86_400_000;
const USER_AGENT = 'Quillfen/0.37 evidence-search';
const HTML_TYPES = 'text/html,application/xhtml+xml';
const PERIOD_LETTERS: ByFreshness<string> = { day: 'd', week: 'w', month: 'm', year: 'y' };
const TAVILY_DAYS: ByFreshness<number> = { day: 1, week: 7, month: 31 };

/** Where an engine sends those whom it takes for a robot. */
const BOT_CHECKS = new Map([['qcaptcha.so.com', '360 搜索要求人机验证，未返回结果。']]);

/**
 * The "g" flag makes match return every Han character, so the length is a count; no match gives
 * null and so 0.
 */
const hanCount = (text: string) => text.match(/\p{Script=Han}/gu)?.length ?? 0;
/**
 * An empty option falls through to the environment because of "||". The result is a string in each
 * case, and isAsked takes '' to mean that there is no key.
 */
const braveKey = (options: ProviderOptions) => options.braveApiKey || process.env.QUILLFEN_BRAVE_SEARCH_API_KEY || '';
const tavilyKey = (options: ProviderOptions) => options.tavilyApiKey || process.env.QUILLFEN_TAVILY_API_KEY || '';

/**
 * The query "soil" with the domains a.org and b.org becomes "soil (site:a.org OR site:b.org)".
 * Without domains the query stays as it is.
 */
function withSiteFilter({ query, domains }: ProviderQuery): string {
  return domains.length > 0 ? `${query} (${domains.map((domain) => `site:${domain}`).join(' OR ')})` : query;
}

async function answerText(
  { web, signal }: ProviderContext,
  url: URL,
  settings: RequestSettings,
  client?: RequestFunction,
) {
  // The address after redirects is tested as well as the status, since a robot check can answer
  // with a success status and would otherwise be parsed as an empty result page.
  const { response, url: finalAddress } = await web.fetchResponse(url.href, settings, signal, 0, client);
  const botCheck = BOT_CHECKS.get(domainOf(finalAddress));
  if (response.ok && !botCheck) return web.bodyText(response, signal);
  // Nobody reads the body on this path, so it is given up before the error is thrown.
  discardBody(response);
  throw new Error(botCheck ?? `HTTP ${response.status}`);
}

/** Bing has no period for a year: it takes a range of days since 1970. */
function bingFilter(freshness: WebFreshness): string | undefined {
  // Whole days since 1970. On day 20000 a year's filter is ex1:"ez5_19635_20000"; for "any" there
  // is no period, and the function returns undefined.
  const today = Math.floor(Date.now() / DAY_MS);
  const periods: ByFreshness<string> = { day: 'ez1', week: 'ez2', month: 'ez3', year: `ez5_${today - 365}_${today}` };
  return periods[freshness] && `ex1:"${periods[freshness]}"`;
}

const duckDuckGo: SearchProvider = {
  id: 'duckduckgo',
  label: 'DuckDuckGo',
  resultPage: (query) => `https://duckduckgo.com/?q=${query}`,
  // The complement of the test in so360: a query without Han characters comes here, one with at
  // least one goes there, so just one of the two is asked.
  isAsked: (query) => hanCount(query) === 0,
  async search(query, context) {
    const url = withParameters(context.options.duckDuckGoBaseUrl ?? 'https://html.duckduckgo.com/html/', {
      q: withSiteFilter(query),
      df: PERIOD_LETTERS[query.freshness],
    });
    const headers = { accept: HTML_TYPES, 'user-agent': `Mozilla/5.0 (Windows NT 10.0; Win64; x64) ${USER_AGENT}` };
    // The request carries no result count, so the limit is applied while parsing.
    return parseDuckDuckGoHtml(await answerText(context, url, { headers }), query.limit);
  },
};

export const bing: SearchProvider = {
  id: 'bing-rss',
  label: 'Bing',
  resultPage: (query) => `https://www.bing.com/search?q=${query}`,
  isAsked: () => true,
  async search(query, context) {
    // Runs of two or more Latin letters count as words, and the Chinese market needs at least two
    // Han characters for each. "酸化耕地 pH" has 4 against 1 and gets zh-CN; "酸化 soil pH test" has 2
    // against 3 and gets en-US. A query with neither gets zh-CN.
    const latinWordCount = query.query.match(/[a-z]{2,}/gi)?.length ?? 0;
    // Asks for more than the limit, because merging and ranking drop records later: a limit of 8
    // asks for 24, a limit of 12 for the maximum of 30.
    const url = withParameters(context.options.bingBaseUrl ?? 'https://www.bing.com/search', {
      q: withSiteFilter(query),
      format: 'rss',
      count: Math.min(30, 3 * query.limit),
      mkt: hanCount(query.query) >= 2 * latinWordCount ? 'zh-CN' : 'en-US',
      filters: bingFilter(query.freshness),
    });
    const settings = { headers: { accept: 'application/rss+xml, application/xml;q=0.9', 'user-agent': USER_AGENT } };
    const records = parseBingRss(await answerText(context, url, settings));
    const { fallback } = context.web;
    // Only an empty feed leads to the second try. An error in the first request has already
    // rejected by now, and an aborted search must not start another request.
    if (records.length > 0 || !fallback || context.signal?.aborted) return records;
    // The feed is sometimes empty for one client only. The first answer stands when the second try fails.
    return answerText(context, url, settings, fallback).then(parseBingRss, () => []);
  },
};

const so360: SearchProvider = {
  id: 'so360',
  label: '360 搜索',
  resultPage: (query) => `https://www.so.com/s?q=${query}`,
  isAsked: (query) => hanCount(query) > 0,
  async search(query, context) {
    const url = withParameters(context.options.so360BaseUrl ?? 'https://www.so.com/s', { q: withSiteFilter(query) });
    const headers = {
      accept: HTML_TYPES,
      'accept-language': 'zh-CN,zh;q=0.9,en;q=0.6',
      'user-agent':
        'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/138.0 Safari/537.36',
    };
    // Trimming makes a page of mere white space count as empty, so it triggers the second visit
    // too.
    const visit = async () => (await answerText(context, url, { headers })).trim();
    // The first visit may do no more than set the cookie that the next one needs.
    const page = (await visit()) || (await visit());
    // Two empty answers are a failure, not a search with zero results, so the source is reported
    // as failed.
    if (!page) throw new Error('360 搜索没有返回内容。');
    return parseSo360Html(page, query.limit);
  },
};

const brave: SearchProvider = {
  id: 'brave',
  label: 'Brave Search',
  resultPage: (query) => `https://search.brave.com/search?q=${query}`,
  isAsked: (_, options) => braveKey(options) !== '',
  async search(query, context) {
    // "week" becomes "pw"; "any" has no letter, so the parameter stays undefined.
    const period = PERIOD_LETTERS[query.freshness];
    const url = withParameters(context.options.braveBaseUrl ?? 'https://api.search.brave.com/res/v1/web/search', {
      q: withSiteFilter(query),
      count: Math.min(20, 2 * query.limit),
      search_lang: 'zh-hans',
      freshness: period && `p${period}`,
    });
    const headers = {
      accept: 'application/json',
      'x-subscription-token': braveKey(context.options),
      'user-agent': USER_AGENT,
    };
    return parseBraveJson(await answerText(context, url, { headers }));
  },
};

const tavily: SearchProvider = {
  id: 'tavily',
  label: 'Tavily',
  resultPage: () => 'https://tavily.com/',
  isAsked: (_, options) => tavilyKey(options) !== '',
  // Domains travel in their own field here, so the query goes out without the site filter that the
  // other providers add.
  async search({ query, freshness, limit, domains }, context) {
    const key = tavilyKey(context.options);
    // JSON.stringify leaves out undefined properties, so "year" and "any" send no days and an
    // empty domain list sends no include_domains. "month" sends 31 days under the general topic.
    const body = JSON.stringify({
      api_key: key,
      query,
      max_results: Math.min(20, 2 * limit),
      search_depth: 'advanced',
      topic: freshness === 'day' || freshness === 'week' ? 'news' : 'general',
      days: TAVILY_DAYS[freshness],
      include_domains: domains.length > 0 ? domains : undefined,
      include_answer: false,
      include_raw_content: false,
    });
    const headers = {
      'content-type': 'application/json',
      accept: 'application/json',
      'user-agent': USER_AGENT,
      authorization: `Bearer ${key}`,
    };
    const url = new URL(context.options.tavilyBaseUrl ?? 'https://api.tavily.com/search');
    return parseTavilyJson(await answerText(context, url, { method: 'POST', headers, body }));
  },
};

/**
 * The order matters: it is the order of discovery, which decides between equal scores and which
 * record a merge starts from.
 */
export const SEARCH_PROVIDERS = [duckDuckGo, bing, so360, brave, tavily];
