// Scholarly records and the searches that return them. A member without a value is absent, never empty or null.

import type { ResearchStrategy, RetrievalErrorCategory } from './retrieval.ts';

export const OPEN_SOURCES = [
  'pubmed',
  'crossref',
  'arxiv',
  'openalex',
  'europe-pmc',
  'semantic-scholar',
  'doaj',
] as const;
export const LICENSED_SOURCES = [
  'web-of-science',
  'scopus',
  'science-direct',
  'dimensions',
  'lens',
  'cabi',
  'proquest',
  'ebsco',
] as const;
export const PUBLIC_PORTAL_SOURCES = [
  'cnki',
  'wanfang',
  'google-scholar',
  'agris',
  'agricola',
  'core',
  'base',
  'vip',
  'springer-link',
  'wiley',
  'taylor-francis',
  'sage',
  'jstor',
] as const;
export const ALL_SOURCES = [...OPEN_SOURCES, ...LICENSED_SOURCES, ...PUBLIC_PORTAL_SOURCES] as const;
export type ResearchSource = (typeof ALL_SOURCES)[number];

export type SourceAccess =
  'open-official-api' | 'scholarly-index' | 'licensed-api' | 'authorized-connector' | 'institutional-session';

export type EvidenceGrade =
  'publisher-verified' | 'database-cross-checked' | 'authoritative-database-verified' | 'candidate' | 'conflict';

export type ResearchSort = 'relevance' | 'recent' | 'cited';
export type AffiliationMappingStatus = 'explicit' | 'paired-meta' | 'article-only' | 'missing';

export interface AuthorDetail {
  name: string;
  affiliationIds: string[];
  affiliations: string[];
  orcid?: string;
}

export interface ArticleAffiliation {
  id: string;
  label: string;
  name: string;
}

/** The outcome of checking a record against its publisher's page. */
export interface OfficialVerification {
  status: 'verified' | 'partial' | 'failed' | 'not-applicable';
  publisherUrl?: string;
  publisherDomain?: string;
  verifiedAt: string;
  doiMatched?: boolean;
  titleMatchScore?: number;
  publisherTitle?: string;
  publisherAuthors?: string[];
  publisherAuthorDetails?: AuthorDetail[];
  publisherAffiliations?: ArticleAffiliation[];
  affiliationMappingStatus?: AffiliationMappingStatus;
  affiliationMappingComplete?: boolean;
  publisherJournal?: string;
  publisherPublishedAt?: string;
  volume?: string;
  issue?: string;
  firstPage?: string;
  lastPage?: string;
  conflicts: string[];
  error?: string;
}

/** One scholarly work, as one or more sources describe it. */
export interface ResearchRecord {
  id: string;
  title: string;
  authors: string[];
  year?: number;
  publishedAt?: string;
  journal?: string;
  doi?: string;
  pmid?: string;
  pmcid?: string;
  abstract?: string;
  citedByCount?: number;
  type?: string;
  url?: string;
  openAccess?: boolean;
  sources: ResearchSource[];
  sourceIds: Partial<Record<ResearchSource, string>>;
  score?: number;
  evidenceGrade?: EvidenceGrade;
  claimable?: boolean;
  officialVerification?: OfficialVerification;
  authorDetails?: AuthorDetail[];
  affiliations?: ArticleAffiliation[];
  affiliationMappingStatus?: AffiliationMappingStatus;
  affiliationMappingComplete?: boolean;
}

export interface ResearchSearchInput {
  query: string;
  queryVariants?: string[];
  yearFrom?: number;
  yearTo?: number;
  limit?: number;
  sources?: string[];
  sort?: ResearchSort;
  verifyOfficial?: boolean;
  verificationLimit?: number;
  /** A search for a person or an institution, which gathers the hits of several variants. */
  deepInstitutional?: boolean;
  coverage?: ResearchStrategy['coverage'];
  scope?: ResearchStrategy['scope'];
  discipline?: string;
}

export interface ResearchSourceStatus {
  source: ResearchSource;
  /** The source answered, possibly without records. */
  ok: boolean;
  count: number;
  durationMs: number;
  configured: boolean;
  access: SourceAccess;
  warning?: string;
  totalAvailable?: number;
  queryUrl?: string;
  exhausted: boolean;
  resultLimit: number;
  attemptedQueries: string[];
  error?: string;
  errorCategory?: RetrievalErrorCategory;
  advice?: string;
  cached?: boolean;
  circuitOpen?: boolean;
}

export interface ResearchCompleteness {
  status: 'complete' | 'partial' | 'unknown';
  returned: number;
  discovered: number;
  available?: number;
  sourcesAttempted: number;
  sourcesSucceeded: number;
  reasons: string[];
}

export interface ResearchVerificationSummary {
  attempted: number;
  publisherVerified: number;
  databaseCrossChecked: number;
  databaseVerified: number;
  candidates: number;
  conflicts: number;
}

export interface ResearchSearchResponse {
  query: string;
  sort: ResearchSort;
  queriedAt: string;
  records: ResearchRecord[];
  sources: ResearchSourceStatus[];
  durationMs: number;
  cached: boolean;
  completeness: ResearchCompleteness;
  verification: ResearchVerificationSummary;
  strategy: ResearchStrategy;
}
