// The live progress of a search, as its engine reports it and as an activity row keeps it.

import type { ResearchSource } from './research-sources.ts';

export type RetrievalPhase = 'searching' | 'verifying' | 'reading' | 'completed';
export type RetrievalSourceStatus = 'waiting' | 'running' | 'completed' | 'failed' | 'degraded' | 'skipped';
export type RetrievalErrorCategory =
  'timeout' | 'rate-limit' | 'access' | 'unconfigured' | 'server' | 'network' | 'unknown';

/**
 * `source` is any string here, whereas ResearchStrategyItem accepts catalogue ids only; check with
 * `isResearchSource` before looking one up.
 */
export interface RetrievalSourceProgress {
  source: string;
  label: string;
  status: RetrievalSourceStatus;
  count?: number;
  durationMs?: number;
  error?: string;
  queryUrl?: string;
  errorCategory?: RetrievalErrorCategory;
  advice?: string;
  failureCount?: number;
}

export interface ResearchStrategyItem {
  source: ResearchSource;
  label: string;
  reason: string;
  access: string;
  queryUrl: string;
}

/**
 * Chosen and postponed sources share one item shape, so an item can move between the lists
 * unchanged.
 */
export interface ResearchStrategy {
  profile: string;
  coverage: 'focused' | 'systematic';
  scope: 'china' | 'both' | 'global';
  selected: ResearchStrategyItem[];
  deferred: ResearchStrategyItem[];
}

export interface RetrievalBatchProgress {
  completedQueries: number;
  totalQueries: number;
  targetRecords: number;
  uniqueRecords: number;
  formalRecords: number;
  activeQueries: string[];
  elapsedMs: number;
}

/**
 * The figures common to the live report and the stored activity row. A field added here reaches
 * both; the shape of `sources` differs and is therefore left to each.
 */
interface RetrievalFigures {
  phase: RetrievalPhase;
  query: string;
  completedSources: number;
  totalSources: number;
  discovered: number;
  verificationCompleted: number;
  verificationTotal: number;
  publisherVerified: number;
  currentLabel?: string;
  currentUrl?: string;
  strategy?: ResearchStrategy;
  batch?: RetrievalBatchProgress;
}

export interface RetrievalProgress extends RetrievalFigures {
  /** One sentence for the activity's detail line. */
  message: string;
  sources: RetrievalSourceProgress[];
}

/**
 * Renames two fields and keeps the rest: `source` 'pubmed' becomes `id` 'pubmed', and `queryUrl`
 * becomes `url`. A conversion has to move both values, as a plain copy would lack the required
 * `id`.
 */
export type ActivitySearchSource = Omit<RetrievalSourceProgress, 'source' | 'queryUrl'> & { id: string; url?: string };

/**
 * Has no `message`, but requires a `mode`, which the live report does not supply.
 */
export interface ActivitySearchProgress extends RetrievalFigures {
  mode: 'literature' | 'web' | 'terminology' | 'page';
  sources: ActivitySearchSource[];
}
