/*
 * Answers a term query from a cache or from the service, and tells a listener how far it has come.
 * The input is normalized first, because both the search address and the cache key are built from
 * it. A search yields candidates, whose details are then requested side by side and turned into
 * records. Only lookups in which each detail request succeeded are cached, so partial and failed
 * ones are tried again next time.
 */
import { errorMessage } from '../../../contracts/errors.ts';
import { encodeQuery } from '../../../contracts/research-sources.ts';
import type { RetrievalProgress } from '../../../contracts/retrieval.ts';
import type { TerminologyResponse, TerminologySearchInput, TermLanguage } from '../../../contracts/terminology.ts';
import { ResponseCache } from '../response-cache.ts';
import { boundedCount } from '../bounded-count.ts';
import { singleSpaced } from '../single-spaced.ts';
import { startStopwatch } from '../stopwatch.ts';
import { type Fetch, successJson, timedRequest } from '../timed-request.ts';
import { LookupProgress } from './lookup-progress.ts';
import { type Candidate, readCandidates, readConcept } from './skosmos-answers.ts';

const DEFAULTS = { baseUrl: 'https://agrovoc.fao.org/browse/rest/v1', timeoutMs: 10_000, cacheMs: 86_400_000 };
const HEADERS = { accept: 'application/json', 'user-agent': 'Quillfen/0.5 terminology-client' };
const MAX_QUERY_CHARS = 120;
const DEFAULT_LIMIT = 12;
const MAX_LIMIT = 20;
const MAX_CACHED_LOOKUPS = 100;

export type TerminologyEngineOptions = Partial<typeof DEFAULTS & { fetch: Fetch }>;

/**
 * The length is checked after blanks are collapsed, so padding doesn't count towards the 120. Any
 * language but "en" becomes "zh".
 */
function readLookup(input: TerminologySearchInput): Required<TerminologySearchInput> {
  const query = singleSpaced(input.query);
  if (!query) throw new Error('请输入需要核对的专业术语。');
  if (query.length > MAX_QUERY_CHARS) throw new Error('术语检索词请控制在 120 个字符以内。');
  const language = input.language === 'en' ? 'en' : 'zh';
  return { query, language, limit: boundedCount(input.limit, DEFAULT_LIMIT, 1, MAX_LIMIT) };
}

/** Looks terms up in AGROVOC: one search for concepts, then one request for the details of each. */
export class TerminologyEngine {
  private readonly settings: Required<TerminologyEngineOptions>;
  private readonly cache: ResponseCache<TerminologyResponse>;

  constructor(options: TerminologyEngineOptions = {}) {
    this.settings = { ...DEFAULTS, fetch, ...options };
    // One trailing slash is dropped, as the paths added later begin with their own.
    this.settings.baseUrl = this.settings.baseUrl.replace(/\/$/, '');
    this.cache = new ResponseCache(MAX_CACHED_LOOKUPS, this.settings.cacheMs);
  }

  /** Rejects only for its input; a failure of the service stands in the response. */
  async search(
    input: TerminologySearchInput,
    onProgress?: (progress: RetrievalProgress) => void,
  ): Promise<TerminologyResponse> {
    const { query, language, limit } = readLookup(input);
    // The asterisks let the term match anywhere within a label; `readCandidates` then moves the
    // closest labels to the front.
    const address = `${this.settings.baseUrl}/search/?query=${encodeQuery(`*${query}*`)}&lang=${language}&vocab=agrovoc`;
    const progress = new LookupProgress(query, address, onProgress);
    // Letter case is kept, so "Soil" and "soil" are separate entries. The limit belongs in the key
    // because a lookup cut to 3 records can't answer a request for 12.
    const cacheKey = `${language}:${query}:${limit}`;
    const known = this.cache.get(cacheKey);
    if (known) {
      progress.restored(known.records.length);
      // The copy carries the new `cached` flag, while `durationMs` still tells how long the
      // original lookup took.
      return { ...known, cached: true };
    }

    const elapsedMs = startStopwatch();
    // The duration is read when this is called, so call it only once the outcome is known.
    const respond = (records: TerminologyResponse['records'], outcome: { ok: boolean; error?: string }) =>
      ({
        query,
        language,
        records,
        durationMs: elapsedMs(),
        cached: false,
        source: { name: 'AGROVOC', ...outcome },
      }) as const;
    progress.started();
    try {
      const details = await this.readDetails(
        readCandidates(await this.json(address), query, limit),
        language,
        progress,
      );
      const response = respond(
        details.map(({ record }) => record),
        { ok: true },
      );
      // An empty list passes `every`, so a term without any concepts is remembered too.
      if (details.every(({ isWhole }) => isWhole)) this.cache.set(cacheKey, response);
      progress.ended(response);
      return response;
    } catch (error) {
      const response = respond([], { ok: false, error: errorMessage(error) });
      progress.failed(response);
      return response;
    }
  }

  private readDetails(candidates: Candidate[], language: TermLanguage, progress: LookupProgress) {
    if (candidates.length) progress.foundCandidates(candidates.length);
    let read = 0;
    // All requests start at once, at most `limit` of them. `Promise.all` keeps the candidates'
    // order whichever answer comes first, whereas `read` counts in order of arrival and includes
    // those that failed.
    return Promise.all(
      candidates.map(async (candidate) => {
        const address = `${this.settings.baseUrl}/data/?uri=${encodeQuery(candidate.uri)}`;
        // A concept whose details can't be had is still worth listing by its label.
        const answer = await this.json(address).catch(() => undefined);
        const record = readConcept(answer, candidate, language);
        progress.readConcept(record.preferred[language] ?? candidate.label, record.uri, ++read, candidates.length);
        // An undefined answer marks a failed request; the record is still returned, but the whole
        // lookup stays out of the cache.
        return { record, isWhole: answer !== undefined };
      }),
    );
  }

  /**
   * Rejects on a time-out, an unsuccessful status or a body that isn't JSON. `search` turns that
   * into a failed response, `readDetails` into a record with the label alone.
   */
  private json(url: string): Promise<unknown> {
    return timedRequest(
      this.settings.fetch,
      url,
      { headers: HEADERS, timeoutMs: this.settings.timeoutMs },
      successJson,
    );
  }
}
