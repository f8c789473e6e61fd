// The reports of all queries of a batch, as one.

import { isFormalRecord } from '../../../../contracts/research.ts';
import { type ResearchSource, sourceLabel, sourceQueryUrl } from '../../../../contracts/research-sources.ts';
import type {
  RetrievalProgress,
  RetrievalSourceProgress,
  RetrievalSourceStatus,
} from '../../../../contracts/retrieval.ts';
import { countOfGrade } from '../evidence-grade.ts';
import { withoutAbsent } from '../record-text.ts';
import { type BatchState, sumOf } from './batch-state.ts';

/**
 * The part of a report that the caller supplies. The figures are worked out from the batch state.
 */
export type BatchEvent = Pick<RetrievalProgress, 'phase' | 'message' | 'currentLabel' | 'currentUrl'>;

/**
 * Sums up one source over all queries. The order of the checks decides: a query still running
 * outweighs any result, and a success outweighs an open breaker.
 */
function aggregateStatus(entries: RetrievalSourceProgress[], isBroken: boolean): RetrievalSourceStatus {
  const has = (status: RetrievalSourceStatus) => entries.some((entry) => entry.status === status);
  if (has('running')) return 'running';
  // One success and one failure make "degraded"; a source counts as failed only if no query has
  // completed it.
  if (has('completed')) return has('failed') ? 'degraded' : 'completed';
  // Reached only without a success: an open breaker means that the source is now left out, which
  // says more than "failed" or "waiting".
  if (isBroken) return 'skipped';
  return has('failed') ? 'failed' : 'waiting';
}

function aggregateEntry(
  source: ResearchSource,
  reports: RetrievalProgress[],
  state: BatchState,
): RetrievalSourceProgress {
  // A query that was not allotted this source contributes no entry, so the list may be empty; the
  // status is then "waiting" unless the breaker is open.
  const entries = reports.flatMap(({ sources }) => sources.filter((entry) => entry.source === source));
  const failures = entries.filter(({ status }) => status === 'failed');
  // Last in the order of the queries, not of time, because the reports are stored by query index.
  const lastFailure = failures.at(-1);
  // The counts and durations are sums over queries. A work found by two queries is counted twice
  // here, while the pool holds unique records.
  return withoutAbsent({
    source,
    label: sourceLabel(source),
    status: aggregateStatus(entries, state.breakers.isOpen(source)),
    count: sumOf(entries, ({ count }) => count),
    durationMs: sumOf(entries, ({ durationMs }) => durationMs),
    error: lastFailure?.error,
    queryUrl: sourceQueryUrl(source, state.plan.objective),
    errorCategory: lastFailure?.errorCategory,
    advice: lastFailure?.advice,
    failureCount: failures.length,
  });
}

/**
 * Builds a complete snapshot from the state at each event, so nothing has to be carried over from
 * the report before. The number of completed sources can fall again, since a source goes back to
 * "running" when a later query asks it.
 */
export function batchProgress(state: BatchState, event: BatchEvent): RetrievalProgress {
  const { plan, pooled } = state;
  // Queries that have not reported yet leave gaps in the list.
  const reports = state.latestProgress.filter((report) => report !== undefined);
  const sources = plan.sources.map((source) => aggregateEntry(source, reports, state));
  // Until records are pooled, the number discovered is the sum of what the queries report,
  // duplicates included; after that it is the size of the pool. The active queries are copied, so
  // later changes to the set don't alter a report already sent.
  return {
    ...withoutAbsent(event),
    query: plan.objective,
    completedSources: sources.filter(({ status }) => status !== 'waiting' && status !== 'running').length,
    totalSources: sources.length,
    discovered: pooled.length || sumOf(reports, ({ discovered }) => discovered),
    verificationCompleted: sumOf(reports, ({ verificationCompleted }) => verificationCompleted),
    verificationTotal: sumOf(reports, ({ verificationTotal }) => verificationTotal),
    publisherVerified: countOfGrade(pooled, 'publisher-verified'),
    sources,
    strategy: plan.strategy,
    batch: {
      completedQueries: state.finishedQueries,
      totalQueries: plan.queries.length,
      targetRecords: plan.targetRecords,
      uniqueRecords: pooled.length,
      formalRecords: pooled.filter(isFormalRecord).length,
      activeQueries: [...state.activeQueries],
      elapsedMs: state.elapsedMs(),
    },
  };
}
