import {
  DEDUPLICATION_KEYS,
  type DeduplicationKey,
  RETRIEVAL_CHANNELS,
  RETRIEVAL_MODES,
  RETRIEVAL_STANCES,
  type RetrievalChannel,
  type RetrievalPlan,
} from '../../../../contracts/plans.ts';
import { distinct, isFiniteNumber, type JsonObject } from '../../../../contracts/values.ts';
import { retrievalRequiresFalsification } from '../../../guards/retrieval-falsification.ts';
import { shownCount } from '../../activity-card.ts';
import { choiceValue, integerArgument, listValue, stringArgument } from '../../arguments.ts';
import { defineTool } from '../../define-tool.ts';
import { choice, integer, list, objectSchema, text } from '../../schema.ts';
import { MAX_CONTEXT_RESOLUTION_CHARS, readStatements, readUncertainties } from './plan-statements.ts';
import { MAX_QUERIES, readQueries } from './retrieval-queries.ts';

const MAX_OBJECTIVE_CHARS = 2_000;
const MAX_TARGET_COUNT = 1_000;
const MAX_SINGLE_QUERY_TARGET = 20;
const MAX_COMPLETION_CRITERIA = 8;
const MAX_UNCERTAINTIES = 8;
const SHOWN_QUERIES = 4;
const CHANNEL_WORDS: Record<RetrievalChannel, string> = { research: '文献库', web: '网页', either: '网页/文献库' };

function readDeduplicationKeys(value: unknown): DeduplicationKey[] {
  const entries = listValue(value, 1, DEDUPLICATION_KEYS.length, '检索计划必须声明 1–4 个去重键。');
  return distinct(entries.map((entry) => choiceValue(DEDUPLICATION_KEYS, entry, '检索计划包含无效去重键。')));
}

function readRetrievalPlan(args: JsonObject): RetrievalPlan {
  const objective = stringArgument(args, 'objective');
  const contextResolution = stringArgument(args, 'contextResolution');
  if (objective.length > MAX_OBJECTIVE_CHARS) throw new Error('检索目标不能超过 2000 个字符。');
  if (contextResolution.length > MAX_CONTEXT_RESOLUTION_CHARS) throw new Error('指代消解说明不能超过 2000 个字符。');
  const mode = choiceValue(RETRIEVAL_MODES, args.mode, '检索计划 mode 无效。');
  const queries = readQueries(args.queries, { objective, mode });
  const targetCount = integerArgument(args, 'targetCount', 1, MAX_TARGET_COUNT);
  if (queries.length === 1 && (mode === 'systematic' || (targetCount ?? 0) > MAX_SINGLE_QUERY_TARGET)) {
    throw new Error('系统检索或超过 20 条的目标必须使用至少 2 条互补检索式，不能把数量塞进单一查询。');
  }
  return {
    objective,
    contextResolution,
    mode,
    queries,
    targetCount,
    deduplicateBy: readDeduplicationKeys(args.deduplicateBy),
    completionCriteria: readStatements(
      listValue(args.completionCriteria, 1, MAX_COMPLETION_CRITERIA, '检索计划必须声明 1–8 条完成标准。'),
      '完成标准',
    ),
    uncertainties: readUncertainties(args.uncertainties, MAX_UNCERTAINTIES),
  };
}

function challengeCount({ queries }: RetrievalPlan): number {
  return queries.filter(({ stance }) => stance === 'challenge').length;
}

function assertSearchesBothSides(plan: RetrievalPlan): void {
  const challenges = challengeCount(plan);
  if (!challenges) {
    throw new Error('高风险或系统检索必须包含至少 1 条 challenge 查询，主动寻找反证、零效应、未复现、局限或替代解释。');
  }
  if (challenges === plan.queries.length) {
    throw new Error(
      '可证伪检索不能只有 challenge 查询；还必须保留至少 1 条 neutral 或 support 查询以避免反向确认偏误。',
    );
  }
}

function describePlan(plan: RetrievalPlan): string {
  const { objective, queries, deduplicateBy } = plan;
  const shown = queries
    .slice(0, SHOWN_QUERIES)
    .map(({ purpose, channel, query }, index) => `${index + 1}. ${purpose}（${CHANNEL_WORDS[channel]}：${query}）`);
  const more = queries.length > SHOWN_QUERIES ? `；另有 ${queries.length - SHOWN_QUERIES} 个方向` : '';
  const challenges = challengeCount(plan);
  const challenge = challenges ? `，其中 ${challenges} 个方向专门核查反例或同名误判` : '';
  return `目标：${objective.replace(/[。！？!?]+$/, '')}。计划：${shown.join('；')}${more}。下一步：按计划执行并用 ${deduplicateBy.join('、')} 去重${challenge}。`;
}

const querySchema = objectSchema(
  {
    query: text('将原样发送给检索工具的检索式，必须包含研究对象'),
    channel: choice(RETRIEVAL_CHANNELS, 'research 为文献库，web 为网页，either 为两者均可'),
    stance: choice(
      RETRIEVAL_STANCES,
      'neutral 为开放发现，support 寻找支持证据，challenge 寻找反证、零效应、未复现、局限或替代解释',
    ),
    purpose: text('该检索式覆盖的主题、同义词、方法、地区、时段或核验缺口'),
  },
  ['query', 'channel', 'stance', 'purpose'],
);

export const planRetrieval = defineTool({
  name: 'plan_retrieval',
  description:
    '在任何 research_search 或 web_search 之前，把真实目标、指代消解、互补检索式及各自的证据立场、目标数量、去重规则和完成标准固定为可审计的检索计划。每条检索式都必须包含具体对象：“今年”“100 篇”或“文献/论文”本身不是主题。简单的事实核验可以只计划一条检索式；系统综述、大批量参考文献或开放探索必须计划多条互补检索式。系统检索以及涉及因果、效应、机制、比较、风险或建议的问题，必须包含至少一条 challenge 检索式，主动寻找反证、零效应、未复现、局限或替代解释。本工具只校验并返回计划，不访问网络。',
  parameters: objectSchema(
    {
      objective: text('结合完整对话消解后的具体目标，应能脱离上下文独立理解'),
      contextResolution: text('当前句中“这个/上述/今年的/继续/这些”等词分别指什么；无需消解时填写“无指代”'),
      mode: choice(RETRIEVAL_MODES, '依次为事实核验、文献检索、系统检索和开放探索'),
      queries: list(querySchema, '彼此互补的检索式', { minItems: 1, maxItems: MAX_QUERIES }),
      targetCount: integer('用户明确要求的记录数量；没有要求时省略', { minimum: 1, maximum: MAX_TARGET_COUNT }),
      deduplicateBy: list(choice(DEDUPLICATION_KEYS), '跨批次去重键；文献任务优先使用 doi、pmid 和 title-author-year', {
        minItems: 1,
        maxItems: DEDUPLICATION_KEYS.length,
      }),
      completionCriteria: list(text(), '可验证的停止与完成条件，包括证据等级、覆盖范围以及未完成时如何表述', {
        minItems: 1,
        maxItems: MAX_COMPLETION_CRITERIA,
      }),
      uncertainties: list(text(), '需要通过检索解决、但不妨碍安全开始的未决问题', { maxItems: MAX_UNCERTAINTIES }),
    },
    ['objective', 'contextResolution', 'mode', 'queries', 'deduplicateBy', 'completionCriteria'],
  ),
  card({ queries, targetCount }) {
    const target = isFiniteNumber(targetCount) ? `，目标 ${targetCount} 条` : '';
    return {
      label: '准备检索计划',
      kind: 'verify',
      detail: `正在把问题拆成可核验的网页、题录和反向检查；计划 ${shownCount(queries, '待定')} 个检索方向${target}。`,
    };
  },
  run(args) {
    const plan = readRetrievalPlan(args);
    if (retrievalRequiresFalsification(plan)) assertSearchesBothSides(plan);
    return { output: JSON.stringify(plan), label: '完成证据检索计划', detail: describePlan(plan), kind: 'verify' };
  },
});
