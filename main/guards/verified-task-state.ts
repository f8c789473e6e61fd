// Stands between the agent and the task's goal and plan: nothing is completed without evidence of the work.

import type {
  TaskControl,
  TaskControlInput,
  TaskControlVerification,
  TaskGoalInput,
  TaskPlan,
  TaskPlanStep,
  TaskPlanStepInput,
} from '../../contracts/task.ts';
import { distinct } from '../../contracts/values.ts';
import { type ExecutionEvidenceLedger, type ExecutionOutcome, hasUnverifiedMutation } from './execution-control.ts';

/** By step id, or by title for a step that has none yet: the ledger version at which the step went into progress. */
type Baselines = Map<string, number>;

export interface VerifiedTaskTransitionState {
  /**
   * The baselines that the store has confirmed. Preparing a request reads them but never changes
   * them.
   */
  stepBaselines: Baselines;
  /** What the last prepared request would make of them. The store may still refuse that request. */
  preparedBaselines?: Baselines;
}

interface Preparation {
  current: TaskControl;
  ledger: ExecutionEvidenceLedger;
  baselines: Baselines;
  runId: string;
  recordedAt: string;
}

const MAX_VERIFICATION_TOOLS = 16;
const MAX_SUMMARY_OUTCOMES = 6;
const MAX_SUMMARY_LENGTH = 1_200;

/**
 * Steps that are already in progress start from 0, so every substantive success in the ledger can
 * count for them.
 */
export function createVerifiedTaskTransitionState(plan?: TaskPlan): VerifiedTaskTransitionState {
  return { stepBaselines: new Map(stepsInProgress(plan).map((step) => [step.id, 0])) };
}

/** The request as the store may write it, with every completion stamped. Throws when it claims too much. */
export function prepareVerifiedTaskControlUpdate(
  current: TaskControl,
  requested: TaskControlInput,
  ledger: ExecutionEvidenceLedger,
  runId: string,
  state: VerifiedTaskTransitionState,
  recordedAt = new Date().toISOString(),
): TaskControlInput {
  const prepared = structuredClone(requested);
  // The checks below edit a copy of the baselines, so a request that throws halfway leaves the
  // state as it was.
  const preparation = { current, ledger, baselines: new Map(state.stepBaselines), runId, recordedAt };
  if (prepared.goal && current.goal && prepared.goal.objective.trim() !== current.goal.objective)
    throw new Error('智能体不能改写用户已经设定的持久目标；只能维护执行状态，目标变更必须由用户发起。');

  // Steps come before the goal, because the goal check takes a `completed` in the projected plan
  // at face value. A step without evidence has thrown by then.
  for (const step of prepared.plan?.steps ?? []) stamp(step, stepVerification(step, preparation));
  if (prepared.goal) {
    // Leaving the plan out keeps the stored steps, whereas an empty plan replaces them with none.
    const projected = (prepared.plan === undefined ? current.plan : prepared.plan)?.steps ?? [];
    stamp(prepared.goal, goalVerification(prepared.goal, projected, preparation));
  }
  // Reached only when every check has passed. The next synchronisation turns these into the
  // confirmed baselines.
  state.preparedBaselines = preparation.baselines;
  return prepared;
}

/** Called with the plan that the store wrote, whose new steps now have ids. */
export function synchronizeVerifiedTaskTransitionState(
  state: VerifiedTaskTransitionState,
  plan: TaskPlan | undefined,
  ledgerVersion: number,
): void {
  const known = state.preparedBaselines ?? state.stepBaselines;
  // A step prepared before it had an id is found by its title. One that is unknown under both keys
  // starts at the given version, so earlier work can't complete it.
  const baselineOf = ({ id, title }: TaskPlanStep) => known.get(id) ?? known.get(titleKey(title)) ?? ledgerVersion;
  // Rebuilding the map replaces title keys by ids and forgets steps that were removed or are no
  // longer in progress.
  state.stepBaselines = new Map(stepsInProgress(plan).map((step) => [step.id, baselineOf(step)]));
  delete state.preparedBaselines;
}

export function verifiedPlanEvidenceSummary({ verification }: Pick<TaskPlanStep, 'verification'>): string | undefined {
  return (
    verification && `${verification.tools.join('、')} · v${verification.ledgerVersion} · ${verification.recordedAt}`
  );
}

/**
 * Returns a stamp only for a completed step, and updates the working baselines along the way.
 */
function stepVerification(step: TaskPlanStepInput, preparation: Preparation): TaskControlVerification | undefined {
  const { current, ledger, baselines } = preparation;
  const previous = current.plan?.steps.find(({ id }) => id === step.id);
  const key = step.id || titleKey(step.title);
  if (step.status === 'in_progress') {
    // Sending an unchanged step in progress again keeps its baseline, so work done so far still
    // counts. A new, reopened or renamed step starts over: at ledger version 5, only outcomes from
    // 6 on are evidence.
    if (previous?.status !== 'in_progress' || previous.title !== step.title) baselines.set(key, ledger.version);
    return undefined;
  }
  const verification = step.status === 'completed' ? completeStep(step.title, previous, preparation) : undefined;
  // Must follow `completeStep`, which reads this entry. Deleted earlier, the baseline would fall
  // back to 0 and let work from before the step count.
  baselines.delete(key);
  return verification;
}

function completeStep(
  title: string,
  previous: TaskPlanStep | undefined,
  preparation: Preparation,
): TaskControlVerification | undefined {
  if (!previous) throw new Error(`计划步骤“${title}”不能在创建时直接标记完成；先标记为进行中，再执行并核验。`);
  if (previous.status === 'pending')
    throw new Error(`计划步骤“${title}”不能从待处理直接跳到已完成；缺少进行中阶段和执行证据。`);
  if (previous.status === 'completed') {
    // A finished step that is sent again with the plan keeps its first stamp and needs no new
    // evidence.
    if (previous.title === title) return previous.verification;
    throw new Error(`已完成步骤“${previous.title}”改名后必须重新进入进行中状态并核验，不能沿用旧证据。`);
  }
  if (previous.title !== title)
    throw new Error(`进行中步骤“${previous.title}”的标题已改变；请先保存新标题并重新执行，不能沿用旧证据完成。`);

  const evidence = evidenceAfter(preparation.ledger, preparation.baselines.get(previous.id) ?? 0);
  if (evidence.length === 0) throw new Error(`计划步骤“${title}”没有本阶段开始后的成功执行证据，不能标记完成。`);
  // Looks at the whole ledger, so an unverified change blocks this step even if it was made for
  // another one.
  if (hasUnverifiedMutation(preparation.ledger))
    throw new Error(`计划步骤“${title}”仍有关联运行产生的变更未通过逐路径验收，不能标记完成。`);
  return verificationOf(evidence, preparation);
}

function goalVerification(
  goal: TaskGoalInput,
  projected: TaskPlanStepInput[],
  preparation: Preparation,
): TaskControlVerification | undefined {
  const { current, ledger } = preparation;
  if (goal.status !== 'completed') return undefined;
  if (current.goal?.status === 'completed') return current.goal.verification;

  // Steps are matched by id, so an unfinished step sent back without its id counts as dropped.
  // Finished steps may be left out freely.
  const dropped = (current.plan?.steps ?? []).filter(({ id }) => !projected.some((step) => step.id === id));
  const missing = unfinishedTitles(dropped);
  if (missing.length > 0) throw new Error(`持久目标不能通过删除未完成步骤来完成；缺失步骤：${missing.join('、')}。`);
  const unfinished = unfinishedTitles(projected);
  if (unfinished.length > 0) throw new Error(`持久目标仍有未完成步骤：${unfinished.join('、')}。`);
  if (hasUnverifiedMutation(ledger)) throw new Error('持久目标仍有未验收变更，不能标记完成。');
  // A baseline of 0 accepts work from the whole ledger, whichever step it was done for.
  const evidence = evidenceAfter(ledger, 0);
  if (evidence.length === 0) throw new Error('本轮没有成功的实质执行证据，不能由智能体标记持久目标完成。');
  return verificationOf(evidence, preparation);
}

/**
 * Keeps the latest evidence when there is too much: of 20 outcomes, the summary describes 15 to
 * 20, and the tools are the last 16 distinct names. Callers have already refused empty evidence.
 */
function verificationOf(evidence: ExecutionOutcome[], { runId, ledger, recordedAt }: Preparation) {
  const lines = evidence.slice(-MAX_SUMMARY_OUTCOMES).map(({ tool, detail }) => `${tool}：${detail}`);
  return {
    runId,
    ledgerVersion: ledger.version,
    tools: distinct(evidence.map(({ tool }) => tool)).slice(-MAX_VERIFICATION_TOOLS),
    summary: lines.join('；').slice(0, MAX_SUMMARY_LENGTH),
    recordedAt,
  };
}

/** Whatever stamp the request itself carried is dropped. */
function stamp(target: TaskGoalInput | TaskPlanStepInput, verification: TaskControlVerification | undefined): void {
  // Copied because an already completed step or goal hands over the stored control's own object,
  // which the request must not share.
  if (verification) target.verification = structuredClone(verification);
  else delete target.verification;
}

function evidenceAfter(ledger: ExecutionEvidenceLedger, baseline: number): ExecutionOutcome[] {
  // Strictly greater, so the outcome that brought the ledger to the baseline version belongs to
  // the time before the step.
  return ledger.outcomes.filter(({ version, ok, substantive }) => version > baseline && ok && substantive);
}

function unfinishedTitles(steps: TaskPlanStepInput[]): string[] {
  return steps.filter(({ status }) => status !== 'completed').map(({ title }) => title);
}

function stepsInProgress(plan: TaskPlan | undefined): TaskPlanStep[] {
  return plan?.steps.filter(({ status }) => status === 'in_progress') ?? [];
}

function titleKey(title: string): string {
  return `@title:${title.normalize('NFKC').trim().replace(/\s+/g, ' ').toLowerCase()}`;
}
