// The escalation of an attempt's strategy while it runs.

import {
  COGNITIVE_STRATEGIES,
  type CognitiveControlSelection,
  type CognitiveStrategy,
  HIGH_COMPLEXITY_SCORE,
} from './cognitive-control.ts';
import { higherRung, nextRevision, reasonWithSource } from './escalation.ts';

/**
 * A new type also needs an entry in SIGNALS and a zero in the initial counts; the Record types
 * make the compiler insist on both.
 */
export type CognitiveSignalType =
  | 'tool-failure'
  | 'plan-invalidated'
  | 'verification-debt'
  | 'evidence-conflict'
  | 'audit-rejected'
  | 'untrusted-instruction'
  | 'repeated-action';

export interface CognitiveSignal {
  type: CognitiveSignalType;
  source?: string;
}

interface Budgets {
  evidenceAuditBudget: number;
  executionAuditBudget: number;
  scientificClaimAuditBudget: number;
  candidateBranches: number;
}

/** The part of the state that the engine acts on. */
interface Controls extends Budgets {
  strategy: CognitiveStrategy;
  requiresExecutionPlan: boolean;
  forceConvergence: boolean;
}

export interface AdaptiveCognitiveState extends Controls {
  initialStrategy: CognitiveStrategy;
  /** The number of signals that changed the controls. */
  revision: number;
  /**
   * Counts every signal received, including those that changed nothing, so a total here can exceed
   * `revision`.
   */
  signalCounts: Record<CognitiveSignalType, number>;
  transitionReasons: string[];
}

export interface CognitiveTransition {
  changed: boolean;
  previousStrategy: CognitiveStrategy;
  reason: string;
  state: AdaptiveCognitiveState;
}

/** The least that a signal demands. */
type Demand = Partial<Pick<Controls, 'strategy' | 'requiresExecutionPlan' | 'forceConvergence'>>;

const MAX_SOURCE_LENGTH = 80;
/**
 * Shared by several signals: evaluate the work, and do it under a plan.
 */
const PLANNED_EVALUATION: Demand = { strategy: 'evaluator-optimizer', requiresExecutionPlan: true };

/**
 * `first` applies to the first signal of a type and `later` to those after it. Without `later`, a
 * repeat demands the same again, which changes nothing if the controls already meet it.
 */
const SIGNALS: Record<CognitiveSignalType, { reason: string; first: Demand; later?: Demand }> = {
  'tool-failure': { reason: '真实工具执行失败', first: { strategy: 'plan-execute' }, later: PLANNED_EVALUATION },
  'plan-invalidated': { reason: '计划动作失败并使当前修订失效', first: PLANNED_EVALUATION },
  'verification-debt': { reason: '检测到尚未逐成果验收的变更', first: PLANNED_EVALUATION },
  'evidence-conflict': { reason: '检测到证据冲突、来源非独立或反证缺口', first: { strategy: 'branch-and-verify' } },
  'audit-rejected': {
    reason: '宿主规则审计拒绝最终草稿',
    first: { strategy: 'evaluator-optimizer' },
    later: { strategy: 'branch-and-verify' },
  },
  'untrusted-instruction': { reason: '不受信数据包含疑似越权指令并已被宿主隔离', first: PLANNED_EVALUATION },
  'repeated-action': { reason: '检测到无新增信息的重复动作', first: { forceConvergence: true } },
};

const budgets = (evidence: number, execution: number, claims: number, branches: number): Budgets => ({
  evidenceAuditBudget: evidence,
  executionAuditBudget: execution,
  scientificClaimAuditBudget: claims,
  candidateBranches: branches,
});

/**
 * What each strategy needs at the least. Moving to evaluator-optimizer, for example, lifts an
 * evidence budget of 0 to 2.
 */
const BUDGET_FLOORS: Record<CognitiveStrategy, Budgets> = {
  direct: budgets(0, 1, 1, 1),
  'plan-execute': budgets(0, 1, 1, 1),
  'evaluator-optimizer': budgets(2, 2, 1, 1),
  'branch-and-verify': budgets(3, 3, 2, 3),
};
/**
 * Equal to the floors of branch-and-verify, so no floor exceeds its cap. Raising a floor above
 * these numbers would have no effect.
 */
const BUDGET_CAPS = budgets(3, 3, 2, 3);

/**
 * The starting budgets follow the selection and are not yet held to the floors or caps; that
 * happens at the first signal, which may therefore count as a change even if the strategy stays.
 */
export function createAdaptiveCognitiveState(selection: CognitiveControlSelection): AdaptiveCognitiveState {
  return {
    initialStrategy: selection.strategy,
    strategy: selection.strategy,
    revision: 0,
    requiresExecutionPlan: selection.requiresExecutionPlan,
    evidenceAuditBudget: selection.maximumEvidenceAudits,
    executionAuditBudget: selection.complexityScore >= HIGH_COMPLEXITY_SCORE ? 2 : 1,
    scientificClaimAuditBudget: selection.strategy === 'branch-and-verify' ? 2 : 1,
    candidateBranches: selection.candidateBranches,
    forceConvergence: false,
    signalCounts: {
      'tool-failure': 0,
      'plan-invalidated': 0,
      'verification-debt': 0,
      'evidence-conflict': 0,
      'audit-rejected': 0,
      'untrusted-instruction': 0,
      'repeated-action': 0,
    },
    transitionReasons: [],
  };
}

/**
 * Returns a new state and leaves the given one as it was, so the caller must keep `state` from the
 * result or the count is lost. Two tool failures in a row show the path: the first demands
 * plan-execute, the second evaluator-optimizer with a plan.
 */
export function evolveAdaptiveCognitiveState(
  state: AdaptiveCognitiveState,
  signal: CognitiveSignal,
): CognitiveTransition {
  const count = state.signalCounts[signal.type] + 1;
  const { first, later = first } = SIGNALS[signal.type];
  // The count already includes this signal, so 1 means the first of its type.
  const controls = raisedControls(state, count === 1 ? first : later);
  const before = new Map(Object.entries(state));
  // The controls are strings, numbers and booleans, so plain inequality is enough to detect a
  // change.
  const changed = Object.entries(controls).some(([name, value]) => before.get(name) !== value);
  const reason = signalReason(signal);
  return {
    changed,
    previousStrategy: state.strategy,
    reason,
    state: {
      ...state,
      ...controls,
      ...(changed && nextRevision(state, reason)),
      signalCounts: { ...state.signalCounts, [signal.type]: count },
    },
  };
}

/**
 * Empty until a signal has changed something. Forced convergence comes before all else and leaves
 * out strategy and budgets, since advice on further steps would contradict the order to stop.
 */
export function adaptiveCognitiveInstruction(state: AdaptiveCognitiveState): string {
  if (state.revision === 0) return '';
  const head = `宿主动态认知控制 r${state.revision}：`;
  const latest = state.transitionReasons.at(-1) ?? '';
  if (state.forceConvergence)
    return `${head}${latest}。停止产生无新增信息的候选或工具调用；基于现有证据安全收敛，未完成项必须如实披露。`;
  const execution = state.requiresExecutionPlan
    ? '从现在起，写入文件、运行命令或代码、更改自动化、调用外部 MCP 工具和委派都必须列在当前有效的 plan_execution 里；没有有效计划时先规划。'
    : '是否需要 plan_execution，仍按前述规则。';
  const branch =
    state.strategy === 'branch-and-verify'
      ? `对关键争议最多保留 ${state.candidateBranches} 条实质不同的候选，只用外部证据或可执行验证淘汰，不能用模型互相投票。`
      : '每个后续动作必须消费上一项真实观察，不得机械重试。';
  return `${head}策略已从初始 ${state.initialStrategy} 提升到 ${state.strategy}；触发原因：${latest}。${execution}${branch} 当前验证预算：证据 ${state.evidenceAuditBudget}、执行 ${state.executionAuditBudget}、高风险声明 ${state.scientificClaimAuditBudget}。`;
}

function raisedControls(current: Controls, demand: Demand): Controls {
  const strategy = higherRung(COGNITIVE_STRATEGIES, current.strategy, demand.strategy ?? current.strategy);
  // The larger of current value and floor, held to the cap: 1 with a floor of 2 gives 2, while 5
  // with a cap of 3 comes down to 3.
  const raised = (name: keyof Budgets) =>
    Math.min(BUDGET_CAPS[name], Math.max(current[name], BUDGET_FLOORS[strategy][name]));
  return {
    strategy,
    requiresExecutionPlan: demand.requiresExecutionPlan ?? current.requiresExecutionPlan,
    forceConvergence: demand.forceConvergence ?? current.forceConvergence,
    evidenceAuditBudget: raised('evidenceAuditBudget'),
    executionAuditBudget: raised('executionAuditBudget'),
    scientificClaimAuditBudget: raised('scientificClaimAuditBudget'),
    candidateBranches: raised('candidateBranches'),
  };
}

function signalReason({ type, source }: CognitiveSignal): string {
  return reasonWithSource(SIGNALS[type].reason, source, MAX_SOURCE_LENGTH);
}
