/*
 * Answers searches from a cache of recent responses or by running them. The input is first turned
 * into a plan, which serves both as the cache key and as the instructions for the run. Batches
 * pass their queries through the same search method, so these use the same cache and settings.
 */
import type {
  ResearchBatchInput,
  ResearchBatchResponse,
  ResearchSearchInput,
  ResearchSearchResponse,
} from '../../../contracts/research.ts';
import { ResponseCache } from '../response-cache.ts';
import { planBatch } from './batch/batch-plan.ts';
import { runBatch } from './batch/batch-search.ts';
import { type EngineSettings, type ResearchEngineOptions, withDefaults } from './engine-options.ts';
import { runSearch } from './search.ts';
import { planSearch } from './search-plan.ts';
import { cachedProgress, type ProgressListener, SearchProgress } from './search-progress.ts';

const MAX_CACHED_SEARCHES = 50;

/** Searches the scholarly sources. It keeps nothing but recent answers, and any number of runs may use it at once. */
export class ResearchEngine {
  private readonly settings: EngineSettings;
  private readonly cache: ResponseCache<ResearchSearchResponse>;

  constructor(options: ResearchEngineOptions = {}) {
    this.settings = withDefaults(options);
    this.cache = new ResponseCache(MAX_CACHED_SEARCHES, this.settings.cacheMs);
  }

  /** Rejects only for its input. After an abort it answers with what it has, so callers test their signal. */
  async search(
    input: ResearchSearchInput,
    signal?: AbortSignal,
    onProgress?: ProgressListener,
  ): Promise<ResearchSearchResponse> {
    // The method is async, so an error thrown for bad input reaches the caller as a rejection.
    const plan = planSearch(input, this.settings);
    // The key is the plan and not the input, so inputs that differ only in spacing or in defaults
    // spelled out can meet in one entry.
    const cacheKey = JSON.stringify(plan);
    const known = this.cache.get(cacheKey);
    if (known) {
      onProgress?.(cachedProgress(known));
      // The marks go on copies, so the remembered response and its statuses are not changed here.
      return { ...known, cached: true, sources: known.sources.map((status) => ({ ...status, cached: true })) };
    }
    const response = await runSearch(plan, { settings: this.settings, signal }, new SearchProgress(plan, onProgress));
    // An aborted run may be partial, and one in which no source succeeded may fail only for the
    // moment. Remembering either would repeat it to later callers.
    if (!signal?.aborted && response.completeness.sourcesSucceeded > 0) this.cache.set(cacheKey, response);
    return response;
  }

  async searchBatch(
    input: ResearchBatchInput,
    signal?: AbortSignal,
    onProgress?: ProgressListener,
  ): Promise<ResearchBatchResponse> {
    const plan = planBatch(input, this.settings);
    return runBatch(plan, (query, onQueryProgress) => this.search(query, signal, onQueryProgress), signal, onProgress);
  }
}
