// Binds side effects to the plan that the model declared: each action once, and after those that it builds on.

import type { ExecutionPlan, ExecutionPlanAction } from '../../../contracts/plans.ts';
import { refusals } from '../../../contracts/refusals.ts';
import { classifyBuiltInTool } from '../../../contracts/tools.ts';
import { assertExecutionPlanFresh, resumeExecutionPlan } from '../../guards/execution-plan-freshness.ts';
import { auditPlannedCallContract } from '../../guards/execution-result-contract.ts';
import { awaitedAction, carriesOut, plannedActionOf } from '../../guards/planned-actions.ts';
import { isBuiltInTool } from '../../tools/agent-tools.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Call, isBuiltIn, runsCode } from '../calls/call.ts';

export function executionPlanActionRequiresGate(toolName: string): boolean {
  if (!isBuiltInTool(toolName) || toolName === 'delegate_parallel_tasks') return true;
  const access = classifyBuiltInTool(toolName);
  return access === 'workspace-write' || access === 'approval-required';
}

export function requirePlannedAction(attempt: Attempt, call: Call): void {
  const { executionPlan: plan, consumedExecutionActionIds } = attempt;
  const isOutsideSideEffect = !isBuiltIn(call) && call.hasSideEffect;
  const mustFollowPlan =
    plan !== undefined ||
    attempt.adaptiveCognitiveControl.requiresExecutionPlan ||
    // Once something was read, the user is asked about every command and analysis, also under full access.
    (attempt.untrustedContentState.observations > 0 && !runsCode(call));
  if (!isOutsideSideEffect && !(mustFollowPlan && executionPlanActionRequiresGate(call.name))) return;

  if (!plan) throw new Error(refusals.executionPlanMissing(call.name, isOutsideSideEffect));
  const action = repeatedAction(attempt, plan, call) ?? nextAction(attempt, plan, call);

  // The action is used up from here on, also when a later gate refuses the call.
  call.matchedAction = action;
  consumedExecutionActionIds.add(action.id);
  const contract = auditPlannedCallContract(action.resultAssertions, call);
  if (!contract.passed) throw new Error(refusals.plannedCallContract(contract.summary));
}

/** A mended call of the failed action needs no other plan: it may do no more than the first one. */
function repeatedAction(attempt: Attempt, plan: ExecutionPlan, call: Call): ExecutionPlanAction | undefined {
  const { invalidation } = attempt.executionPlanFreshness;
  if (!invalidation?.isRepeatable) return undefined;
  const failed = plan.actions.find(({ id }) => id === invalidation.actionId);
  if (!failed || !carriesOut(call, failed)) return undefined;
  attempt.executionPlanFreshness = resumeExecutionPlan(attempt.executionPlanFreshness);
  return failed;
}

function nextAction(attempt: Attempt, plan: ExecutionPlan, call: Call): ExecutionPlanAction {
  assertExecutionPlanFresh(attempt.executionPlanFreshness, call.name);
  const open = plan.actions.filter(
    ({ id, tool }) => executionPlanActionRequiresGate(tool) && !attempt.consumedExecutionActionIds.has(id),
  );
  const [first] = open;
  if (!first) throw new Error(refusals.executionPlanExhausted(call.name));
  const action = plannedActionOf(call, open);
  const awaited = action ? awaitedAction(call, open.slice(0, open.indexOf(action))) : first;
  if (!action || awaited) throw new Error(refusals.executionPlanOrder(awaited ?? first, call.name));
  return action;
}
