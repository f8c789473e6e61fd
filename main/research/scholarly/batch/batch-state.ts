import type { ResearchRecord, ResearchSearchResponse } from '../../../../contracts/research.ts';
import type { RetrievalProgress } from '../../../../contracts/retrieval.ts';
import { startStopwatch } from '../../stopwatch.ts';
import { deduplicateResearchRecords, type Merge, mergeRecord } from '../merging.ts';
import type { BatchPlan } from './batch-plan.ts';
import { CircuitBreakers } from './circuit-breakers.ts';

/** What one batch knows while it runs. The two lists are indexed by query and fill in any order. */
export interface BatchState {
  plan: BatchPlan;
  elapsedMs: () => number;
  breakers: CircuitBreakers;
  responses: (ResearchSearchResponse | undefined)[];
  latestProgress: (RetrievalProgress | undefined)[];
  activeQueries: Set<string>;
  finishedQueries: number;
  /** The distinct records of the finished queries. */
  pooled: ResearchRecord[];
}

export function createBatchState(plan: BatchPlan): BatchState {
  return {
    plan,
    elapsedMs: startStopwatch(),
    breakers: new CircuitBreakers(),
    responses: [],
    latestProgress: [],
    activeQueries: new Set(),
    finishedQueries: 0,
    pooled: [],
  };
}

export function finishedResponses({ responses }: BatchState): ResearchSearchResponse[] {
  return responses.filter((response) => response !== undefined);
}

/** Each query checks only a few records: a paper that one of them refuted must not be citable through another's copy. */
const mergeKeepingConflict: Merge = (target, incoming) => {
  const merged = mergeRecord(target, incoming);
  if (incoming.evidenceGrade !== 'conflict' || target.evidenceGrade === 'conflict') return merged;
  return {
    ...merged,
    evidenceGrade: 'conflict',
    claimable: false,
    officialVerification: incoming.officialVerification,
  };
};

export function recordResponse(state: BatchState, queryIndex: number, response: ResearchSearchResponse): void {
  state.responses[queryIndex] = response;
  state.breakers.record(response.sources);
  state.pooled = deduplicateResearchRecords(
    finishedResponses(state).flatMap(({ records }) => records),
    mergeKeepingConflict,
  );
}

export function sumOf<Item>(items: Item[], figure: (item: Item) => number | undefined): number {
  return items.reduce((sum, item) => sum + (figure(item) ?? 0), 0);
}
