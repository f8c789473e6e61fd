// Many phrasings of one objective, three at a time, with their records pooled.

import type {
  ResearchBatchResponse,
  ResearchSearchInput,
  ResearchSearchResponse,
} from '../../../../contracts/research.ts';
import type { ResearchSource } from '../../../../contracts/research-sources.ts';
import { throwIfAborted } from '../../../base/time-limit.ts';
import type { ProgressListener } from '../search-progress.ts';
import { forEachInPool } from '../../../base/worker-pool.ts';
import { allottedSources, type BatchPlan, FOUNDATION_SOURCES } from './batch-plan.ts';
import { type BatchEvent, batchProgress } from './batch-progress.ts';
import { batchResponse } from './batch-response.ts';
import { type BatchState, createBatchState, recordResponse } from './batch-state.ts';

const PARALLEL_QUERIES = 3;

type Search = (input: ResearchSearchInput, onProgress: ProgressListener) => Promise<ResearchSearchResponse>;
type Report = (event: BatchEvent) => void;

/**
 * Called when a query starts, so breakers opened by earlier queries already count.
 */
function sourcesToAsk({ plan, breakers }: BatchState, queryIndex: number): ResearchSource[] {
  const working = allottedSources(plan, queryIndex).filter((source) => !breakers.isOpen(source));
  // With every allotted source broken, the foundation sources are asked all the same, so a query
  // never goes out with an empty list.
  return working.length ? working : FOUNDATION_SOURCES;
}

async function runQuery(
  state: BatchState,
  query: string,
  index: number,
  search: Search,
  report: Report,
): Promise<void> {
  const { queries, searchInput } = state.plan;
  const place = `第 ${index + 1}/${queries.length} 组`;
  const queryLabel = `检索：${query}`;
  // Passes on a single search's progress as progress of the batch. The report is stored first
  // because the batch snapshot is computed from the stored reports.
  const forward: ProgressListener = (progress) => {
    state.latestProgress[index] = progress;
    const { phase, currentLabel = queryLabel, currentUrl, message } = progress;
    report({ phase, currentLabel, currentUrl, message: `${place}：${message}` });
  };

  // Added before the report, so that the snapshot already shows this query as active.
  state.activeQueries.add(query);
  report({
    phase: 'searching',
    currentLabel: queryLabel,
    message: `正在并行处理${place}；已完成 ${state.finishedQueries} 组，累计结果持续去重。`,
  });
  try {
    // The response must be recorded before the `finally` block runs, as the message there gives
    // the size of the pool.
    recordResponse(state, index, await search({ ...searchInput, query, sources: sourcesToAsk(state, index) }, forward));
  } finally {
    state.activeQueries.delete(query);
    // Counts failed queries too, since this block runs either way. It doesn't swallow the error,
    // which goes on to the pool.
    state.finishedQueries++;
    report({
      phase: 'searching',
      message: `已完成 ${state.finishedQueries}/${queries.length} 组；${state.pooled.length} 条唯一题录，失败源不会阻塞其余来源。`,
    });
  }
}

/**
 * Runs a plan to its end: creates the shared state, lets the pool work through the queries, and
 * then builds one response from what they left in the state.
 */
export async function runBatch(
  plan: BatchPlan,
  search: Search,
  signal?: AbortSignal,
  onProgress?: ProgressListener,
): Promise<ResearchBatchResponse> {
  const state = createBatchState(plan);
  // Without a listener the optional call skips its argument too, so no snapshot is computed.
  const report: Report = (event) => onProgress?.(batchProgress(state, event));
  const { strategy, queries, targetRecords } = plan;
  report({
    phase: 'searching',
    message: `已制定 ${strategy.profile} 来源策略；准备并行执行 ${queries.length} 组检索，目标累计 ${targetRecords} 条去重题录。`,
  });
  await forEachInPool(queries, PARALLEL_QUERIES, async (query, index) => {
    // The signal is checked before each query starts. It isn't handed to `search` here, so a
    // caller that wants running searches to stop must build that into the function it passes.
    throwIfAborted(signal);
    await runQuery(state, query, index, search, report);
  });

  // The response is built after the pool has finished, since ranking and source totals need the
  // records of all queries.
  const response = await batchResponse(state);
  const { queriesCompleted, returned, sourcesSucceeded } = response.completeness;
  report({
    phase: 'completed',
    message: `批量检索完成：${queriesCompleted}/${queries.length} 组已返回，累计 ${returned} 条唯一题录；${sourcesSucceeded} 个来源提供结果。`,
  });
  return response;
}
