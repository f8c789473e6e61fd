import type { AffiliationMappingStatus, ArticleAffiliation, AuthorDetail } from '../../../contracts/research.ts';
import type { WebFreshness } from '../../guards/grounding.ts';

/** What a scholarly page says about its article. It has a title, a DOI or a journal. */
export interface ScholarlyCitation {
  title?: string;
  authors: string[];
  authorDetails: AuthorDetail[];
  affiliations: ArticleAffiliation[];
  affiliationMappingStatus: AffiliationMappingStatus;
  affiliationMappingComplete: boolean;
  doi?: string;
  journal?: string;
  publishedAt?: string;
  issn?: string;
  volume?: string;
  issue?: string;
  firstPage?: string;
  lastPage?: string;
  pdfUrl?: string;
}

export interface PageContent {
  title?: string;
  description?: string;
  publishedAt?: string;
  citation?: ScholarlyCitation;
  text: string;
}

export interface WebPage extends PageContent {
  url: string;
  /** After redirects. */
  finalUrl: string;
  domain: string;
  fetchedAt: string;
  contentType: string;
  truncated: boolean;
}

export type WebSearchProviderId = 'duckduckgo' | 'bing-rss' | 'so360' | 'brave' | 'tavily';
export type WebSourceKind = 'official' | 'academic' | 'news' | 'general';

export interface WebSearchInput {
  query: string;
  limit?: number;
  /** How many of the top records have their pages read. */
  fetchPages?: number;
  freshness?: WebFreshness;
  domains?: string[];
}

/** The page of a search record: with `excerpt` when it was read, with `error` when it was not. */
export interface WebSearchPage extends Omit<PageContent, 'text'> {
  ok: boolean;
  fetchedAt: string;
  excerpt?: string;
  error?: string;
}

export interface WebSearchRecord {
  title: string;
  url: string;
  domain: string;
  snippet: string;
  publishedAt?: string;
  /** The one that found it first. */
  provider: WebSearchProviderId;
  providers: WebSearchProviderId[];
  sourceKind: WebSourceKind;
  score: number;
  page?: WebSearchPage;
}

export interface WebSearchSourceStatus {
  provider: WebSearchProviderId;
  ok: boolean;
  count: number;
  durationMs: number;
  error?: string;
}

export interface WebSearchResponse {
  query: string;
  freshness: WebFreshness;
  queriedAt: string;
  records: WebSearchRecord[];
  sources: WebSearchSourceStatus[];
  durationMs: number;
}
