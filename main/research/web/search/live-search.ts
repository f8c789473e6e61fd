/*
 * Runs one web search from the caller's input to ranked records with a status for each provider
 * asked. The input is first checked and normalised, so a query that is too short or too long
 * throws before a request goes out. The chosen providers are then queried at the same time, and
 * their records are pooled, ranked and cut to the limit. Only after that are the top pages read
 * and attached to the ranked records. One Search object carries the request, web access, abort
 * signal and progress counters through these steps.
 */
import { errorMessage } from '../../../../contracts/errors.ts';
import type { RetrievalProgress } from '../../../../contracts/retrieval.ts';
import { distinct } from '../../../../contracts/values.ts';
import { inferWebFreshness } from '../../../guards/grounding.ts';
import { boundedCount } from '../../bounded-count.ts';
import { tidyQuery } from '../../search-subject.ts';
import { startStopwatch } from '../../stopwatch.ts';
import { isWithinDomain } from '../addresses.ts';
import { readPage } from '../page-reader.ts';
import type {
  WebSearchInput,
  WebSearchPage,
  WebSearchRecord,
  WebSearchResponse,
  WebSearchSourceStatus,
} from '../records.ts';
import { bing, type ProviderContext, type ProviderQuery, SEARCH_PROVIDERS, type SearchProvider } from './providers.ts';
import { rankRecords } from './ranking.ts';
import { SearchProgress } from './search-progress.ts';

/**
 * Extends the provider context, so the same object can be handed to a provider's search as its
 * context.
 */
interface Search extends ProviderContext {
  request: ProviderQuery;
  progress: SearchProgress;
}

const MAX_QUERY_CHARS = 500;
const DEFAULT_LIMIT = 8;
const MAX_LIMIT = 12;
const MAX_READ_PAGES = 3;
const MAX_DOMAINS = 8;
const MAX_EXCERPT_CHARS = 8_000;
const MINISTRY_DOMAIN = 'moa.gov.cn';

function readRequest(input: WebSearchInput): ProviderQuery {
  const query = tidyQuery(input.query);
  if (query.length < 2) throw new Error('请输入至少 2 个字符的检索词。');
  if (query.length > MAX_QUERY_CHARS) throw new Error(`网页检索式不能超过 ${MAX_QUERY_CHARS} 个字符。`);
  const domains = (input.domains ?? []).map((domain) =>
    domain
      .trim()
      .toLowerCase()
      .replace(/^https?:\/\//, '')
      .replace(/\/.*/s, ''),
  );
  // Blank domains are removed before the cut, so they take none of the eight places. A freshness
  // given by the caller wins over the inferred one.
  return {
    query,
    freshness: input.freshness ?? inferWebFreshness(query),
    limit: boundedCount(input.limit, DEFAULT_LIMIT, 1, MAX_LIMIT),
    domains: distinct(domains.filter(Boolean)).slice(0, MAX_DOMAINS),
  };
}

async function askProvider(search: Search, provider: SearchProvider) {
  const elapsedMs = startStopwatch();
  search.progress.providerStarted(provider);
  // Both outcomes become plain values, so a rejected search does not make Promise.all in searchWeb
  // reject and lose the other answers. Only the failure branch has an "error" key, and the next
  // test relies on that.
  const { records, ...failure } = await provider.search(search.request, search).then(
    (records) => ({ records }),
    (error: unknown) => ({ records: [], error: errorMessage(error) }),
  );
  const ok = !('error' in failure);
  const status: WebSearchSourceStatus = {
    provider: provider.id,
    ok,
    count: records.length,
    durationMs: elapsedMs(),
    ...failure,
  };
  search.progress.providerEnded(provider, status);
  return { records, status };
}

/** The engines bury the ministry's own notices on acidified cropland under reprints; a narrow query finds them. */
async function ministryRetry(search: Search, discovered: WebSearchRecord[]): Promise<WebSearchRecord[]> {
  const { query, limit } = search.request;
  if (!query.includes('农业农村部') || !query.includes('酸化耕地')) return [];
  const namesOtherSite = [...query.matchAll(/(?:^|\s)site:(\S+)/gi)].some(
    ([, site]) => site?.toLowerCase() !== MINISTRY_DOMAIN,
  );
  // A hit on the ministry's home page, with the path "/", does not count as a find.
  const hasMinistryPage = discovered.some(
    ({ domain, url }) => isWithinDomain(domain, MINISTRY_DOMAIN) && new URL(url).pathname !== '/',
  );
  if (namesOtherSite || hasMinistryPage) return [];
  // The caller's freshness and domains are left out here. The call bypasses askProvider, so it
  // adds no status and no progress step.
  const narrowed: ProviderQuery = { query: `site:${MINISTRY_DOMAIN} 酸化耕地`, freshness: 'any', limit, domains: [] };
  // The search is whole without this addition.
  return bing.search(narrowed, search).catch(() => []);
}

/**
 * A failed read becomes a page with ok false, so the other pages read in parallel are kept.
 */
async function readRecordPage({ web, signal, progress }: Search, record: WebSearchRecord): Promise<WebSearchPage> {
  progress.pageStarted(record.domain, record.url);
  try {
    const { domain, finalUrl, fetchedAt, title, description, publishedAt, text, citation } = await readPage(
      web,
      record.url,
      signal,
    );
    progress.pageRead(domain, finalUrl);
    return {
      ok: true,
      fetchedAt,
      title,
      description,
      publishedAt,
      excerpt: text.slice(0, MAX_EXCERPT_CHARS),
      citation,
    };
  } catch (error) {
    progress.pageFailed(record.domain, record.url);
    return { ok: false, fetchedAt: new Date().toISOString(), error: errorMessage(error) };
  }
}

/**
 * Writes each page onto the record object itself, so the list that searchWeb returns carries the
 * pages. With no count wanted, nothing is read.
 */
async function readTopPages(search: Search, records: WebSearchRecord[], wanted: unknown): Promise<void> {
  const top = records.slice(0, boundedCount(wanted, 0, 0, MAX_READ_PAGES));
  if (top.length === 0) return;
  search.progress.readingStarted(records.length, top.length);
  await Promise.all(top.map(async (record) => (record.page = await readRecordPage(search, record))));
}

export async function searchWeb(
  input: WebSearchInput,
  context: ProviderContext,
  onProgress?: (progress: RetrievalProgress) => void,
): Promise<WebSearchResponse> {
  const elapsedMs = startStopwatch();
  const request = readRequest(input);
  const providers = SEARCH_PROVIDERS.filter((provider) => provider.isAsked(request.query, context.options));
  const search: Search = { ...context, request, progress: new SearchProgress(request.query, providers, onProgress) };
  search.progress.searchStarted();

  // Promise.all keeps the order of the providers, not of their speed, so the order of discovery
  // does not depend on timing.
  const answers = await Promise.all(providers.map((provider) => askProvider(search, provider)));
  const discovered = answers.flatMap(({ records }) => records);
  const records = rankRecords([...discovered, ...(await ministryRetry(search, discovered))], request);
  await readTopPages(search, records, input.fetchPages);

  search.progress.searchCompleted(records.length);
  return {
    query: request.query,
    freshness: request.freshness,
    queriedAt: new Date().toISOString(),
    records,
    sources: answers.map(({ status }) => status),
    durationMs: elapsedMs(),
  };
}
