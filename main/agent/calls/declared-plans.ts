// The output of a plan tool becomes the plan that the gates hold the model to.

import type { ExecutionPlan, ExecutionPlanAction, RetrievalPlan } from '../../../contracts/plans.ts';
import { asList, asRecord, parseJson } from '../../../contracts/values.ts';
import { renewExecutionPlan } from '../../guards/execution-plan-freshness.ts';
import { allows } from '../../guards/planned-actions.ts';
import type { Attempt } from '../attempt/attempt.ts';

const hasItems = (value: unknown) => asList(value).length > 0;

// The plan tools have validated every member; what is tested here is what the gates can't do without.
function isExecutionPlan(value: unknown): value is ExecutionPlan {
  const { actions, successCriteria } = asRecord(value);
  const isCheckable = asList(actions).every((action) => hasItems(asRecord(action).resultAssertions));
  return hasItems(actions) && isCheckable && hasItems(successCriteria);
}

function isRetrievalPlan(value: unknown): value is RetrievalPlan {
  return hasItems(asRecord(value).queries);
}

export function parseExecutionPlanOutput(output: string): ExecutionPlan | undefined {
  const plan = parseJson(output);
  return isExecutionPlan(plan) ? plan : undefined;
}

export function parseRetrievalPlanOutput(output: string): RetrievalPlan | undefined {
  const plan = parseJson(output);
  return isRetrievalPlan(plan) ? plan : undefined;
}

export function adoptDeclaredPlan(attempt: Attempt, toolName: string, output: string): void {
  if (toolName === 'plan_execution') adoptExecutionPlan(attempt, parseExecutionPlanOutput(output));
  if (toolName === 'plan_retrieval') adoptRetrievalPlan(attempt, parseRetrievalPlanOutput(output));
}

function adoptExecutionPlan(attempt: Attempt, plan: ExecutionPlan | undefined): void {
  if (!plan) throw new Error('执行计划工具返回了无效计划，已拒绝后续有副作用动作。');
  attempt.executionPlan = plan;
  attempt.executionActionRevisions = revisionsWith(plan, attempt);
  attempt.executionPlanFreshness = renewExecutionPlan(attempt.executionPlanFreshness);
  attempt.consumedExecutionActionIds.clear();
}

/** What was allowed before anything was read stays so, say in the plan after a failed step; the rest is as new as its plan. */
function revisionsWith(
  { actions }: ExecutionPlan,
  { executionActionRevisions = new Map(), untrustedContentState, hasReadContent }: Attempt,
): ReadonlyMap<ExecutionPlanAction, number> {
  const known = [...executionActionRevisions];
  const current = hasReadContent ? untrustedContentState.revision : 0;
  const revisionOf = (action: ExecutionPlanAction) =>
    known.find(([earlier]) => allows(earlier, action))?.[1] ?? current;
  return new Map([...known, ...actions.map((action) => [action, revisionOf(action)] as const)]);
}

function adoptRetrievalPlan(attempt: Attempt, plan: RetrievalPlan | undefined): void {
  if (!plan) throw new Error('检索计划工具返回了无效计划，已拒绝启动网络检索。');
  attempt.retrievalPlan = plan;
  attempt.retrievalPlanContentRevision = attempt.untrustedContentState.revision;
}
