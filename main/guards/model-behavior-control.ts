// Narrows a model whose own actions keep being refused. A failing environment never counts against it.

import { REFUSAL_MARKS } from '../../contracts/refusals.ts';
import { isRecord, parseJson } from '../../contracts/values.ts';
import { higherRung, nextRevision, reasonWithSource } from './escalation.ts';

/**
 * Ordered from loosest to tightest. higherRung receives this list as its ladder, so the order
 * carries meaning.
 */
const LEVELS = ['standard', 'guided', 'constrained'] as const;
export type ModelBehaviorLevel = (typeof LEVELS)[number];

/**
 * These add up in demandedLevel, whatever their mix. A repeated action is left out because it
 * demands the top level by itself, and a success because it demands nothing.
 */
const MODEL_FAILURES = [
  'premature-final',
  'schema-rejection',
  'plan-noncompliance',
  'grounding-rejection',
  'audit-rejection',
] as const;
export type ModelBehaviorSignalType = (typeof MODEL_FAILURES)[number] | 'repeated-action' | 'grounded-success';
/**
 * The signals that can be read from a refusal's text. The classifier never yields
 * 'premature-final' or 'audit-rejection', so those have to be signalled by other means.
 */
export type ModelActionRejection =
  'repeated-action' | 'plan-noncompliance' | 'grounding-rejection' | 'schema-rejection';

export interface ModelBehaviorSignal {
  type: ModelBehaviorSignalType;
  source?: string;
}

export interface ModelBehaviorControlState {
  level: ModelBehaviorLevel;
  /** The number of signals that changed the level. */
  revision: number;
  /**
   * Counts every signal, including those that leave the level as it was, whereas `revision` moves
   * only with the level.
   */
  signalCounts: Record<ModelBehaviorSignalType, number>;
  /**
   * Repeats the 'grounded-success' count above; evolveModelBehaviorControl writes both together to
   * keep them equal.
   */
  groundedSuccesses: number;
  /**
   * The last entry is shown to the model as the trigger of its current level.
   */
  transitionReasons: string[];
}

/**
 * `reason` describes the signal even when `changed` is false; in that case it is not added to the
 * state's transition reasons.
 */
export interface ModelBehaviorTransition {
  changed: boolean;
  previousLevel: ModelBehaviorLevel;
  reason: string;
  state: ModelBehaviorControlState;
}

const MAX_SOURCE_LENGTH = 100;
/**
 * Guided keeps the standard limit and differs only by its instruction; constrained also cuts the
 * limit to one.
 */
const ACTION_LIMITS: Record<ModelBehaviorLevel, number> = { standard: 8, guided: 8, constrained: 1 };

const REASONS: Record<ModelBehaviorSignalType, string> = {
  'premature-final': '模型在必需行动或核验前尝试结束',
  'schema-rejection': '模型动作的名称、JSON 或参数结构未通过宿主校验',
  'plan-noncompliance': '模型动作未遵守当前计划、顺序或结果契约',
  'grounding-rejection': '模型动作未绑定已授权对象、检索式或来源',
  'audit-rejection': '模型草稿未通过宿主证据或完成度审计',
  'repeated-action': '模型重复了没有新增信息的相同动作',
  'grounded-success': '模型动作已取得宿主可验证成功结果',
};

const GUIDANCE = {
  guided:
    '先读取最近一项宿主真实结果，再只选择能推进当前目标的下一动作。工具名和字段必须逐字来自当前 schema；计划存在时严格消费下一项，目标或参数变化先更新计划。不得机械重复失败动作，也不得在必需工具、证据或验收尚未完成时提交最终答复。',
  constrained:
    '进入约束执行：每轮只提出一个最必要动作；逐字段核对工具 schema、当前计划、授权对象和上一轮实际观察。收到结果后先判断它改变了什么可观察状态，再决定下一动作。禁止相同参数重试、跳过计划、把动作调用当成功，或用文字声称完成尚未验收的目标。确实无法继续时如实列出已证实、未完成与阻塞原因。',
};

/** Tried in order. */
const REJECTIONS: { type: ModelActionRejection; marks: string[]; words: RegExp }[] = [
  {
    type: 'repeated-action',
    marks: [REFUSAL_MARKS.identicalCall],
    words: /(?:identical|repeated).{0,200}(?:call|action)/i,
  },
  {
    type: 'plan-noncompliance',
    marks: [
      REFUSAL_MARKS.executionPlanMissing,
      REFUSAL_MARKS.executionPlanExhausted,
      REFUSAL_MARKS.executionPlanOrder,
      REFUSAL_MARKS.retrievalPlanMissing,
      REFUSAL_MARKS.queryNotPlanned,
      REFUSAL_MARKS.plannedCallContract,
    ],
    words:
      /未通过执行计划|必须先(?:调用|更新)\s*plan_(?:execution|retrieval)|plan[- _]?(?:noncompliance|order|contract)/i,
  },
  {
    type: 'grounding-rejection',
    marks: [REFUSAL_MARKS.pageNotAuthorized],
    words: /来源门禁|未绑定已授权|unauthori[sz]ed (?:url|source|object)|grounding (?:failed|rejected)/i,
  },
  {
    type: 'schema-rejection',
    marks: [REFUSAL_MARKS.unknownTool, REFUSAL_MARKS.argumentsNotObject],
    words:
      /参数结构|schema|validation failed|invalid (?:json|argument|parameter)|missing required|required (?:field|property)|unknown tool/i,
  },
];

/**
 * Builds new objects on each call, so runs do not share counts. Every signal type has to start at
 * 0, because adding 1 to a missing count would give NaN.
 */
export function createModelBehaviorControlState(): ModelBehaviorControlState {
  return {
    level: 'standard',
    revision: 0,
    signalCounts: {
      'premature-final': 0,
      'schema-rejection': 0,
      'plan-noncompliance': 0,
      'grounding-rejection': 0,
      'audit-rejection': 0,
      'repeated-action': 0,
      'grounded-success': 0,
    },
    groundedSuccesses: 0,
    transitionReasons: [],
  };
}

/**
 * Leaves the given state untouched and returns a new one, which the caller has to carry into the
 * next call for counts to accumulate.
 */
export function evolveModelBehaviorControl(
  state: ModelBehaviorControlState,
  signal: ModelBehaviorSignal,
): ModelBehaviorTransition {
  // Counted before the level is chosen, so the present signal weighs in: with one earlier failure,
  // a second makes the sum 2 and demands constrained.
  const signalCounts = { ...state.signalCounts, [signal.type]: state.signalCounts[signal.type] + 1 };
  // A success demands only 'standard', and the higher of the two levels is kept, so good results
  // do not lower a level already reached.
  const level = higherRung(LEVELS, state.level, demandedLevel(signal.type, signalCounts));
  const changed = level !== state.level;
  const reason = signalReason(signal);
  return {
    changed,
    previousLevel: state.level,
    reason,
    state: {
      ...state,
      ...(changed && nextRevision(state, reason)),
      level,
      signalCounts,
      groundedSuccesses: signalCounts['grounded-success'],
    },
  };
}

/**
 * Only the host's own words count. A tool's JSON record holds what a command or a server printed, and what follows a
 * refusal's colon quotes queries, paths and earlier output.
 */
export function classifyModelActionRejection(message: string): ModelActionRejection | undefined {
  if (isRecord(parseJson(message))) return undefined;
  // The cut has to come before normalising: NFKC turns the full-width colon into an ASCII one,
  // which this split would no longer find, and quoted text would then be classified too.
  const [opening = ''] = message.trim().split(/[：\n]/, 1);
  const text = opening.normalize('NFKC');
  // An entry's marks and words are both tried before the next entry, so a loose word match in an
  // earlier entry beats an exact mark in a later one.
  return REJECTIONS.find(({ marks, words }) => marks.some((mark) => text.includes(mark)) || words.test(text))?.type;
}

/**
 * Empty at the standard level, so there is nothing to add to the prompt. The trigger named is the
 * reason for the last change of level, not the latest signal.
 */
export function modelBehaviorInstruction(state: ModelBehaviorControlState): string {
  if (state.level === 'standard') return '';
  return [
    `<model-behavior-control level="${state.level}" revision="${state.revision}">`,
    `触发：${state.transitionReasons.at(-1) ?? ''}。`,
    GUIDANCE[state.level],
    '</model-behavior-control>',
  ].join('\n');
}

export function modelToolActionLimit(state: ModelBehaviorControlState): number {
  return ACTION_LIMITS[state.level];
}

function demandedLevel(
  type: ModelBehaviorSignalType,
  counts: ModelBehaviorControlState['signalCounts'],
): ModelBehaviorLevel {
  if (type === 'grounded-success') return 'standard';
  // Failures of different kinds add up: a 'premature-final' gives 1 and guided, and a later
  // 'audit-rejection' gives 2 and constrained. A success in between does not reset the sum.
  const failures = MODEL_FAILURES.reduce((sum, failure) => sum + counts[failure], 0);
  return type === 'repeated-action' || failures >= 2 ? 'constrained' : 'guided';
}

function signalReason({ type, source }: ModelBehaviorSignal): string {
  return reasonWithSource(REASONS[type], source, MAX_SOURCE_LENGTH);
}
