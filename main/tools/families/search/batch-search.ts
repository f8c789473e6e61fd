/*
 * Runs several literature queries as one batch on the host and condenses the response for a model.
 * The run validates the arguments, awaits the service while passing progress on, and shapes the
 * response into formal records, capped candidates, source states and totals per query. Abstracts
 * are then dropped if the JSON is too long, and only after that is the output handed to
 * toolResult. A batch without a usable objective or query throws before the service is called.
 */
import { RESEARCH_SORTS, type ResearchBatchInput, type ResearchBatchResponse } from '../../../../contracts/research.ts';
import { distinct, type JsonObject, oneOf } from '../../../../contracts/values.ts';
import { throwIfAborted } from '../../../base/time-limit.ts';
import { hasResearchSearchSubject, MAX_BATCH_QUERIES } from '../../../research/research.ts';
import { shownCount, shownText } from '../../activity-card.ts';
import { stringArgument } from '../../arguments.ts';
import { defineTool, requireService } from '../../define-tool.ts';
import { choice, flag, integer, list, objectSchema, text } from '../../schema.ts';
import { candidateEntries, formalEntries } from './record-entries.ts';
import { boundedArgument, literatureOptions, textsIn, YEAR_BOUNDS } from './search-arguments.ts';
import { answeredCount, toolResult } from './search-result.ts';

const PER_QUERY_BOUNDS = { minimum: 4, maximum: 50 };
const TARGET_BOUNDS = { minimum: 1, maximum: 500 };
const BUDGET_BOUNDS = { minimum: 0, maximum: 60 };
const SCOPES = ['auto', 'global', 'china', 'both'] as const;
const DISCIPLINES = ['auto', 'agriculture', 'biomedicine', 'environment', 'general'] as const;
const MAX_CANDIDATES = 30;
/**
 * Measured as string length of the JSON text, so in UTF-16 units and not in bytes or tokens.
 */
const MAX_OUTPUT_CHARS = 300_000;
const NOTICE =
  '这些是宿主并行执行、跨查询去重并对失败来源熔断后的批量题录。authoritative-database-verified 可进入标明等级的工作清单，但不能代替全文，也不能证明检索已穷尽；publisher-verified 与 database-cross-checked 可支撑更强的题录陈述。来源失败必须按其 errorCategory 和 advice 说明；circuitOpen 表示为节省时间已停止重复等待该来源。';
const ABSTRACTS_DROPPED_NOTICE =
  '输出过长，已从最后一条起省略部分题录的摘要；缺少 abstract 不代表原文没有摘要，陈述其结论前须读取原页。';

function readInput(args: JsonObject): ResearchBatchInput {
  const objective = stringArgument(args, 'objective');
  if (!hasResearchSearchSubject(objective)) throw new Error('批量检索对象缺失：请从完整对话恢复具体主题和交付目标。');
  // Queries without a subject and duplicates go before the cut, so neither takes a place that a
  // usable query could fill.
  const queries = distinct(textsIn(args.queries).filter(hasResearchSearchSubject)).slice(0, MAX_BATCH_QUERIES);
  if (!queries.length) throw new Error('批量检索至少需要 1 条含真实对象的检索式。');
  return {
    objective,
    queries,
    ...literatureOptions(args),
    limitPerQuery: boundedArgument(args, 'limitPerQuery', PER_QUERY_BOUNDS),
    targetRecords: boundedArgument(args, 'targetRecords', TARGET_BOUNDS),
    scope: oneOf(SCOPES, args.scope, 'auto'),
    discipline: oneOf(DISCIPLINES, args.discipline, 'auto'),
    verificationBudget: boundedArgument(args, 'verificationBudget', BUDGET_BOUNDS),
  };
}

/**
 * Formal records pass through without a cap, while candidates stop at 30. The cut comes after
 * candidateEntries, so it counts candidates and not records of both kinds. Each query's response
 * shrinks to its totals.
 */
function outputOf(response: ResearchBatchResponse) {
  const { objective, queriedAt, durationMs, completeness, verification, records, sources } = response;
  return {
    objective,
    queriedAt,
    durationMs,
    completeness,
    verification,
    formalRecords: formalEntries(records),
    candidateRecordsNotForCitation: candidateEntries(records, '尚未达到正式题录阈值').slice(0, MAX_CANDIDATES),
    sources,
    querySummaries: response.queryResponses.map(({ query, completeness, durationMs }) => ({
      query,
      returned: completeness.returned,
      discovered: completeness.discovered,
      sourcesSucceeded: completeness.sourcesSucceeded,
      durationMs,
    })),
    notice: NOTICE,
  };
}

/** Every record stays; the lowest-ranked give up their abstracts until the output fits a model's context. */
function dropSurplusAbstracts(output: ReturnType<typeof outputOf>): void {
  let surplus = JSON.stringify(output).length - MAX_OUTPUT_CHARS;
  // The filter copies the array but not the records, so clearing an abstract below changes the
  // output itself.
  const withAbstract = output.formalRecords.filter(({ abstract }) => abstract);
  // Nothing is announced when the output fits or when there is no abstract to give up. The limit
  // binds abstracts only: other fields are never shortened, even if the output stays above it.
  if (surplus <= 0 || !withAbstract.length) return;
  output.notice += ABSTRACTS_DROPPED_NOTICE;
  // The notice lengthens the output too. An output of 300,500 characters starts with a surplus of
  // 500, and the notice's length comes on top before the first abstract is dropped.
  surplus += ABSTRACTS_DROPPED_NOTICE.length;
  // Only the filtered copy is reversed; formalRecords keeps its ranking, and the abstracts go from
  // its end.
  for (const record of withAbstract.reverse()) {
    if (surplus <= 0) return;
    // This is the exact text that leaves the JSON, since JSON.stringify omits a property that is
    // undefined: comma, key, colon and escaped value. An abstract "ab" frees 1 + 10 + 1 + 4 = 16
    // characters. It must be measured before the abstract is cleared.
    surplus -= `,"abstract":${JSON.stringify(record.abstract)}`.length;
    record.abstract = undefined;
  }
}

/**
 * A batch fails when no query completed, or when it has no records and every source reports an
 * error. One source that is not ok but gives no error is enough to make an empty batch count as a
 * miss and not as a failure. With no sources and no records, the second test holds as well.
 */
function hasFailedWhole({ completeness, records, sources }: ResearchBatchResponse): boolean {
  return !completeness.queriesCompleted || (!records.length && sources.every(({ ok, error }) => !ok && error));
}

/**
 * The middle label is for records that exist but did not reach the formal grade.
 */
function labelOf(formalCount: number, recordCount: number): string {
  if (formalCount) return '完成批量专业文献检索';
  return recordCount ? '完成批量检索，题录待核验' : '完成批量检索，本轮未命中';
}

export const researchSearchBatch = defineTool({
  name: 'research_search_batch',
  description:
    '在一次调用中并行执行多条已规划的互补文献检索式，由宿主完成跨查询去重、来源轮换、时间预算和重复失败后的熔断。系统综述、大批量参考文献、目标超过 30 条或计划含 3 条及以上检索式时优先使用，不要串行调用 research_search。默认覆盖国际综合库、学科库、开放仓储和中文数据库；订阅库仅在已配置合法连接器时调用，否则只保留入口，不计作检索失败。',
  parameters: objectSchema(
    {
      objective: text('从完整对话消解出的研究对象和交付目标，不得只写数量或‘文献’'),
      queries: list(text(), 'plan_retrieval 中 research 通道的互补检索式；应包含必要反证查询', {
        minItems: 1,
        maxItems: MAX_BATCH_QUERIES,
      }),
      yearFrom: integer(undefined, YEAR_BOUNDS),
      yearTo: integer(undefined, YEAR_BOUNDS),
      sort: choice(RESEARCH_SORTS),
      limitPerQuery: integer('每组最多保留的题录数，默认根据总目标自动分配', PER_QUERY_BOUNDS),
      targetRecords: integer('跨查询去重后的目标题录数', TARGET_BOUNDS),
      scope: choice(SCOPES, '地域覆盖；中文科研任务通常选择 both'),
      discipline: choice(DISCIPLINES),
      verifyOfficial: flag('是否用有界总预算回查 DOI/出版社原页，默认 true'),
      verificationBudget: integer('整个批次共享的原页核验预算，不再每条查询重复核验 20 次', BUDGET_BOUNDS),
    },
    ['objective', 'queries'],
  ),
  card: ({ objective, queries }) => ({
    label: '批量检索专业文献',
    kind: 'search',
    detail: `${shownText(objective)}；检索式 ${shownCount(queries)} 条。`,
  }),
  async run(args, { services, signal }) {
    const search = requireService(services.researchBatchSearch, '当前运行环境未启用批量专业文献检索服务。');
    // Progress is optional: without a reporter among the services the callback does nothing and
    // the search runs on.
    const response = await search(readInput(args), signal, (progress) =>
      services.reportRetrievalProgress?.(progress, 'literature'),
    );
    // The service may still answer after the run was cancelled; this check keeps such a late
    // answer from being shaped into a result.
    throwIfAborted(signal);
    const output = outputOf(response);
    dropSurplusAbstracts(output);

    // Trimming removes abstracts and never records, so the counts taken here match the response.
    // The candidate count is the one after the cap.
    const { completeness, sources, formalRecords, candidateRecordsNotForCitation: candidates } = output;
    const answered = answeredCount(sources);
    // With 7 of 9 sources answering, the detail ends by naming 2 degraded ones; when all answer,
    // the phrase is left out.
    const degraded = answered < sources.length ? `，${sources.length - answered} 个来源降级或熔断` : '';
    return toolResult({
      output,
      label: labelOf(formalRecords.length, response.records.length),
      detail: `${completeness.queriesCompleted}/${completeness.queriesAttempted} 组检索完成；正式题录 ${formalRecords.length} 条，候选 ${candidates.length} 条；${answered} 个来源提供结果${degraded}。`,
      failed: hasFailedWhole(response),
    });
  },
});
