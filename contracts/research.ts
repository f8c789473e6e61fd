// Scholarly records and the searches that return them. A member without a value is absent, never empty or null.

import type { ResearchSource, SourceAccess } from './research-sources.ts';
import type { ResearchStrategy, RetrievalErrorCategory } from './retrieval.ts';
import type { Task } from './task.ts';
import { isOneOf } from './values.ts';

/** The grades that allow a record to be cited. */
const FORMAL_GRADES = ['publisher-verified', 'database-cross-checked', 'authoritative-database-verified'] as const;
export const EVIDENCE_GRADES = [...FORMAL_GRADES, 'candidate', 'conflict'] as const;
export type EvidenceGrade = (typeof EVIDENCE_GRADES)[number];

export const RESEARCH_SORTS = ['relevance', 'recent', 'cited'] as const;
export type ResearchSort = (typeof RESEARCH_SORTS)[number];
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
  scope?: ResearchStrategy['scope'] | 'auto';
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

export interface ResearchBatchInput
  extends Pick<ResearchSearchInput, 'yearFrom' | 'yearTo' | 'sort' | 'scope' | 'discipline' | 'verifyOfficial'> {
  objective: string;
  queries: string[];
  limitPerQuery?: number;
  targetRecords?: number;
  /** Publisher checks over the whole batch. */
  verificationBudget?: number;
}

/** How a source fared over all queries of a batch. */
export interface ResearchBatchSourceStatus
  extends Omit<ResearchSourceStatus, 'warning' | 'totalAvailable' | 'resultLimit' | 'attemptedQueries' | 'cached'> {
  /** It failed so often, or so finally, that later queries left it out. */
  circuitOpen: boolean;
}

export interface ResearchBatchResponse {
  objective: string;
  queriedAt: string;
  durationMs: number;
  records: ResearchRecord[];
  queryResponses: ResearchSearchResponse[];
  sources: ResearchBatchSourceStatus[];
  strategy: ResearchStrategy;
  completeness: ResearchCompleteness & { queriesAttempted: number; queriesCompleted: number };
  verification: ResearchVerificationSummary;
}

export const REFERENCE_FORMATS = ['ris', 'bibtex'] as const;
export type ReferenceFormat = (typeof REFERENCE_FORMATS)[number];

export interface ReferenceExportInput {
  records: ResearchRecord[];
  format: ReferenceFormat;
  taskId?: string;
}

export interface ReferenceExport {
  path: string;
  bytes: number;
  relativePath: string;
  /** The task that now lists the file among its deliverables. */
  task?: Task;
}

export function isFormalRecord({ evidenceGrade }: Pick<ResearchRecord, 'evidenceGrade'>): boolean {
  return isOneOf(FORMAL_GRADES, evidenceGrade);
}

export const DOI_RESOLVER_PREFIX = /^https?:\/\/(?:dx\.)?doi\.org\//i;

export function doiLink(doi: string): string {
  return `https://doi.org/${doi.replace(/[#?]/g, encodeURIComponent)}`;
}
