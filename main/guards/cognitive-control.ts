// How hard the agent must work for a prompt, decided once before an attempt's first request.

import type { InteractionMode, ReasoningEffort } from '../../contracts/task.ts';

/** A ladder: escalation only climbs it. */
export const COGNITIVE_STRATEGIES = ['direct', 'plan-execute', 'evaluator-optimizer', 'branch-and-verify'] as const;
export type CognitiveStrategy = (typeof COGNITIVE_STRATEGIES)[number];

export interface CognitiveControlInput {
  prompt: string;
  /** Only the number of earlier messages counts. */
  history: readonly unknown[];
  researchRequired: boolean;
  reasoningEffort: ReasoningEffort;
  interactionMode: InteractionMode;
  hasAttachments: boolean;
}

/**
 * `candidateBranches` is at least 1 and `reasons` is never empty, so both can go into a sentence
 * as they are.
 */
export interface CognitiveControlSelection {
  strategy: CognitiveStrategy;
  complexityScore: number;
  requiresExecutionPlan: boolean;
  requiresRetrievalPlan: boolean;
  maximumEvidenceAudits: number;
  candidateBranches: number;
  reasons: string[];
}

/**
 * From this score on an execution plan is required outside plan mode, research gets a second
 * audit, and high effort leads to branching.
 */
export const HIGH_COMPLEXITY_SCORE = 6;
const MAX_COMPLEXITY_SCORE = 10;
const HIGH_EFFORTS: readonly ReasoningEffort[] = ['high', 'xhigh', 'max'];

/** "深度" is also that of a soil sample, a "系统" one for watering, and "长期" the name of many trials. */
const THOROUGHNESS =
  /(?:深度|系统|长期)[地性化的]?(?:分析|研究|梳理|评估|整理|综述|比较|总结|解读|调研|规划|跟踪)|全面|完整|复杂|端到端|体系|架构|最先进|state[ -]of[ -]the[ -]art|systematic|comprehensive/i;
/** Words of order stand at the start of a clause: "最后一行" and "第一年" are none. */
const STAGES =
  /(?:分析|比较|规划|设计|构建|实现|验证|审计|优化|诊断).{0,24}(?:并|再|然后|同时|以及|包括)|(?:^|[,。;!?\s])(?:第一[步,:、]|首先|其次|最后(?!一))|[分按]步骤/;
/** What follows a number of records. Ten recommendations or three copies are none. */
export const RECORD_UNIT = '(?:篇|[条项份](?=[^,。;!?\\d]{0,12}(?:文献|论文|题录|记录|资料|研究)))';
/**
 * The number needs two digits in a row before the unit: "20 篇" and "120 篇" count as bulk, "5 篇"
 * does not.
 */
const BULK_EVIDENCE = new RegExp(`\\d{2}\\s*${RECORD_UNIT}|多源|交叉核验|去重|系统综述|文献计量|meta\\s*分析`, 'i');
const BACK_REFERENCE = /这个|上述|前面|刚才|继续|再找|今年的|这些|它们/;
/**
 * Only the first count in the prompt is read, and unlike `RECORD_UNIT` it needs no word for
 * literature after the unit.
 */
const REQUESTED_COUNT = /(\d{1,4})\s*[篇条项份]/;

/**
 * The criteria are independent and add up to 11, one more than the cap. Their order is that of the
 * reasons in the instruction. The patterns expect a prompt that is already normalised.
 */
const CRITERIA: { points: number; reason: string; holds: (input: CognitiveControlInput) => boolean }[] = [
  { points: 2, reason: '用户要求系统性或高完整度', holds: ({ prompt }) => THOROUGHNESS.test(prompt) },
  { points: 2, reason: '任务包含多个相互依赖阶段', holds: ({ prompt }) => STAGES.test(prompt) },
  { points: 2, reason: '任务包含批量证据或跨来源约束', holds: ({ prompt }) => BULK_EVIDENCE.test(prompt) },
  {
    points: 1,
    reason: '当前请求依赖跨轮次指代消解',
    holds: ({ prompt, history }) => history.length >= 2 && BACK_REFERENCE.test(prompt),
  },
  { points: 1, reason: '任务包含需要真实读取的附件', holds: (input) => input.hasAttachments },
  { points: 2, reason: '结论依赖外部学术或实时证据', holds: (input) => input.researchRequired },
  { points: 1, reason: '用户选择了高推理强度', holds: (input) => HIGH_EFFORTS.includes(input.reasoningEffort) },
];

/**
 * Each entry takes the number of branches so that they can be called alike; only
 * `branch-and-verify` uses it.
 */
const STRATEGY_SENTENCES: Record<CognitiveStrategy, (candidateBranches: number) => string> = {
  direct: () => '直接解决明确、稳定的单一问题；不要为展示思考而制造多余计划或工具调用。',
  'plan-execute': () =>
    '先确认目标、约束、依赖和验收标准，再按最短可验证路径执行；每次行动都必须消费上一动作的真实结果。',
  'evaluator-optimizer': () =>
    '采用“计划—取证—草稿—外部证据审计—修订”闭环；草稿不是完成，只有通过证据和完成度门禁后才可输出。',
  'branch-and-verify': (branches) =>
    `对关键不确定点最多探索 ${branches} 条实质不同的候选路径，使用工具或可执行验证淘汰错误路径，再合并最优结果；不得把平行猜测当成共识。`,
};

export function selectCognitiveControl(given: CognitiveControlInput): CognitiveControlSelection {
  // The patterns are written with half-width commas, semicolons and digits. NFKC turns "，" into
  // "," and "２０" into "20", so Chinese typing matches them as well.
  const input = { ...given, prompt: given.prompt.normalize('NFKC') };
  const met = CRITERIA.filter((criterion) => criterion.holds(input));
  const points = met.reduce((sum, criterion) => sum + criterion.points, 0);
  const score = Math.min(MAX_COMPLEXITY_SCORE, points);
  // Chosen before the result is built, since the number of branches depends on it.
  const strategy = chooseStrategy(input, score);
  return {
    strategy,
    complexityScore: score,
    requiresExecutionPlan: input.interactionMode !== 'plan' && score >= HIGH_COMPLEXITY_SCORE,
    requiresRetrievalPlan: input.researchRequired,
    maximumEvidenceAudits: evidenceAudits(input, score),
    candidateBranches: candidateBranches(strategy, score),
    reasons: met.length > 0 ? met.map((criterion) => criterion.reason) : ['任务目标单一且不依赖外部证据'],
  };
}

export function cognitiveStrategyInstruction(selection: CognitiveControlSelection): string {
  const { strategy, complexityScore, reasons } = selection;
  const sentence = STRATEGY_SENTENCES[strategy](selection.candidateBranches);
  return `本轮认知策略：${strategy}（复杂度 ${complexityScore}/10；依据：${reasons.join('；')}）。 ${sentence}`;
}

/**
 * The order of the tests sets the priority. Plan mode wins over everything, and research wins over
 * high effort, so a research task with effort `max` and score 10 still gets `evaluator-optimizer`.
 */
function chooseStrategy(input: CognitiveControlInput, score: number): CognitiveStrategy {
  if (input.interactionMode === 'plan') return 'plan-execute';
  if (input.researchRequired) return 'evaluator-optimizer';
  if (score >= HIGH_COMPLEXITY_SCORE && HIGH_EFFORTS.includes(input.reasoningEffort)) return 'branch-and-verify';
  // One two-point criterion alone stays `direct`; it takes a further point to reach
  // `plan-execute`.
  return score >= 3 ? 'plan-execute' : 'direct';
}

/**
 * Without research there is no audit, however high the score. With it, "找 20 篇" scores 4 and gets
 * one audit, while 21 or more records get two at the same score.
 */
function evidenceAudits(input: CognitiveControlInput, score: number): number {
  if (!input.researchRequired) return 0;
  const requestedCount = Number(REQUESTED_COUNT.exec(input.prompt)?.[1] ?? 0);
  return requestedCount > 20 || score >= HIGH_COMPLEXITY_SCORE ? 2 : 1;
}

/**
 * An `evaluator-optimizer` task gets its second branch at 7, one point above the high-complexity
 * mark; at 6 it still has one.
 */
function candidateBranches(strategy: CognitiveStrategy, score: number): number {
  if (strategy === 'branch-and-verify') return 3;
  return strategy === 'evaluator-optimizer' && score >= 7 ? 2 : 1;
}
