import type { RetrievalProgress } from '../../../contracts/retrieval.ts';
import { GuardedFetch, type GuardedFetchOptions } from './guarded-fetch.ts';
import { readPage } from './page-reader.ts';
import type { WebPage, WebSearchInput, WebSearchResponse } from './records.ts';
import { searchWeb } from './search/live-search.ts';
import type { ProviderOptions } from './search/providers.ts';

export type WebResearchOptions = GuardedFetchOptions & ProviderOptions;

/** Holds its options and nothing else: no cache, because what it reads is asked for as it stands now. */
export class WebResearchEngine {
  private readonly web: GuardedFetch;

  constructor(private readonly options: WebResearchOptions = {}) {
    this.web = new GuardedFetch(options);
  }

  /** Fails only for a query of the wrong length; providers and pages report their failures inside the response. */
  search(
    input: WebSearchInput,
    signal?: AbortSignal,
    onProgress?: (progress: RetrievalProgress) => void,
  ): Promise<WebSearchResponse> {
    return searchWeb(input, { web: this.web, options: this.options, signal }, onProgress);
  }

  readPage(url: string, signal?: AbortSignal): Promise<WebPage> {
    return readPage(this.web, url, signal);
  }
}
