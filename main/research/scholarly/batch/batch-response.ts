/*
 * Builds the final answer of a batch from its state once the queries have run. The pooled records
 * are ranked against the objective and cut to the target, and the outcomes of each planned source
 * are merged over all recorded responses. The completeness section sets what was planned against
 * what was asked and answered. The verification summary covers the returned records, not the whole
 * pool.
 */
import type { ResearchBatchResponse, ResearchBatchSourceStatus } from '../../../../contracts/research.ts';
import {
  RESEARCH_SOURCES,
  type ResearchSource,
  sourceLabel,
  sourceQueryUrl,
} from '../../../../contracts/research-sources.ts';
import { verificationSummary } from '../evidence-grade.ts';
import { rankRecords } from '../ranking.ts';
import { withoutAbsent } from '../record-text.ts';
import { type BatchState, finishedResponses, sumOf } from './batch-state.ts';

/**
 * One success is enough for `ok`, yet the last error is reported as well, so a source can be ok
 * and carry an error.
 */
function batchStatus(source: ResearchSource, state: BatchState): ResearchBatchSourceStatus {
  const statuses = finishedResponses(state).flatMap(({ sources }) =>
    sources.filter((status) => status.source === source),
  );
  // Last in the order of the responses; error, category and advice all come from this one failure
  // and therefore fit together.
  const lastFailure = statuses.findLast(({ ok }) => !ok);
  return withoutAbsent({
    source,
    ok: statuses.some(({ ok }) => ok),
    count: sumOf(statuses, ({ count }) => count),
    durationMs: sumOf(statuses, ({ durationMs }) => durationMs),
    configured: statuses.some(({ configured }) => configured),
    access: RESEARCH_SOURCES[source].access,
    queryUrl: sourceQueryUrl(source, state.plan.objective),
    exhausted: false,
    error: lastFailure?.error,
    errorCategory: lastFailure?.errorCategory,
    advice: lastFailure?.advice,
    circuitOpen: state.breakers.isOpen(source),
  });
}

export async function batchResponse(state: BatchState): Promise<ResearchBatchResponse> {
  const { objective, queries, targetRecords, strategy, searchInput } = state.plan;
  const queryResponses = finishedResponses(state);
  // Ranking has to come before the cut, or the target would keep whichever records were pooled
  // first.
  const records = (await rankRecords(state.pooled, objective, searchInput.sort)).slice(0, targetRecords);
  const sources = state.plan.sources.map((source) => batchStatus(source, state));
  // Planned sources may never have been asked, for instance behind an open breaker. The attempts
  // are therefore counted from the responses and not from the plan.
  const asked = new Set(queryResponses.flatMap((response) => response.sources.map(({ source }) => source)));
  // The status never claims completeness: with records it is "partial", without any it is
  // "unknown".
  return {
    objective,
    queriedAt: new Date().toISOString(),
    durationMs: state.elapsedMs(),
    records,
    queryResponses,
    sources,
    strategy,
    completeness: {
      status: records.length ? 'partial' : 'unknown',
      returned: records.length,
      discovered: state.pooled.length,
      sourcesAttempted: asked.size,
      sourcesSucceeded: sources.filter(({ ok }) => ok).length,
      queriesAttempted: queries.length,
      queriesCompleted: queryResponses.length,
      reasons: [
        `${queryResponses.length}/${queries.length} 条计划检索式已执行`,
        `${sources.length} 个来源按核心+轮换扩展策略覆盖`,
        ...sources
          .filter(({ circuitOpen }) => circuitOpen)
          .map(({ source }) => `${sourceLabel(source)} 因重复失败已熔断`),
        '系统检索仍受数据库返回上限、机构授权与原页访问条件约束',
      ],
    },
    verification: verificationSummary(records),
  };
}
