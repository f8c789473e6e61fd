// One query over many sources at once: ask, merge, rank, check with the publishers, grade.

import type {
  ResearchCompleteness,
  ResearchRecord,
  ResearchSearchResponse,
  ResearchSourceStatus,
} from '../../../contracts/research.ts';
import { startStopwatch } from '../stopwatch.ts';
import type { RequestContext } from './adapters/adapter.ts';
import { countOfGrade, verificationSummary } from './evidence-grade.ts';
import { deduplicateResearchRecords } from './merging.ts';
import { identityAliases } from './person-identity.ts';
import { verifyRecords } from './publisher-check.ts';
import { rankRecords, weighByGrade } from './ranking.ts';
import type { SearchPlan } from './search-plan.ts';
import type { SearchProgress } from './search-progress.ts';
import { runSource, type SourceRun } from './source-run.ts';

/**
 * The name aliases and the client start side by side, and both must be ready before a source is
 * asked. An error from either rejects the whole search, unlike a failing source, which `runSource`
 * turns into a status.
 */
async function askSources(plan: SearchPlan, context: RequestContext, progress: SearchProgress): Promise<SourceRun[]> {
  const [aliases] = await Promise.all([
    plan.deepInstitutional ? identityAliases(plan.query) : [],
    context.settings.startClient?.(context.signal),
  ]);
  // The runs come back in the order of `plan.sources`, whichever source answers first. Every
  // source is announced before any answer arrives, because each callback runs up to its first
  // await at once.
  return Promise.all(
    plan.sources.map(async (source) => {
      progress.sourceStarted(source);
      const run = await runSource(source, plan, aliases, context);
      progress.sourceEnded(run.status);
      return run;
    }),
  );
}

function completenessOf(
  statuses: ResearchSourceStatus[],
  records: ResearchRecord[],
  discovered: number,
): ResearchCompleteness {
  const failed = statuses.filter(({ ok }) => !ok).length;
  const isExhausted = statuses.every(({ exhausted }) => exhausted);
  const isCut = discovered > records.length;
  const conflicts = countOfGrade(records, 'conflict');
  const totals = statuses.flatMap(({ totalAvailable }) => totalAvailable ?? []);
  // Conditions that don't hold yield `false` or 0, and the `flatMap` at the end drops them.
  const reasons = [
    failed && `${failed} 个来源未成功返回`,
    !isExhausted && '一个或多个来源只读取了结果页或受返回上限约束',
    isCut && `去重后发现 ${discovered} 条，本轮界面仅返回前 ${records.length} 条`,
    statuses.some(({ totalAvailable = 0, count }) => totalAvailable > count) && '来源报告的总命中量大于本轮已读取量',
    conflicts && `${conflicts} 条题录存在字段冲突`,
  ].flatMap((reason) => reason || []);
  // Failed sources need no test of their own, because `runSource` reports them as not exhausted.
  const isComplete = isExhausted && !isCut && !conflicts;
  // `available` takes the largest total, not the sum, since sources overlap: totals of 120 and 45
  // give 120. With no records at all the status is "unknown", unless the sources were exhausted.
  return {
    status: isComplete ? 'complete' : records.length ? 'partial' : 'unknown',
    returned: records.length,
    discovered,
    ...(totals.length > 0 && { available: Math.max(...totals) }),
    sourcesAttempted: statuses.length,
    sourcesSucceeded: statuses.length - failed,
    reasons: reasons.length ? reasons : ['所有选定来源均已穷尽，且未发现字段冲突'],
  };
}

export async function runSearch(
  plan: SearchPlan,
  context: RequestContext,
  progress: SearchProgress,
): Promise<ResearchSearchResponse> {
  const elapsedMs = startStopwatch();
  const { query, sort, strategy } = plan;
  progress.started();
  const runs = await askSources(plan, context, progress);
  // Merging comes first, so that a work found by several sources is ranked once, as one record.
  const discovered = await rankRecords(deduplicateResearchRecords(runs.flatMap((run) => run.records)), query, sort);

  // Only records with a DOI can be checked, and they are taken in rank order. With a limit of 2
  // and no DOI on the second record, the first and third are checked.
  const toCheck = plan.verifyOfficial ? discovered.filter(({ doi }) => doi).slice(0, plan.verificationLimit) : [];
  progress.merged(discovered.length, toCheck.length);
  const checked = await verifyRecords(discovered, toCheck, context, (record) => progress.recordChecked(record));

  // The cut waits until the grades are known, so they can still influence which records make the
  // list. `discovered` keeps its full length, from which `completenessOf` sees whether anything
  // was cut.
  const records = weighByGrade(checked).slice(0, plan.limit);
  const sources = runs.map(({ status }) => status);
  const response = {
    query,
    sort,
    queriedAt: new Date().toISOString(),
    records,
    sources,
    durationMs: elapsedMs(),
    cached: false,
    completeness: completenessOf(sources, records, discovered.length),
    verification: verificationSummary(records),
    strategy,
  };
  progress.ended(response);
  return response;
}
