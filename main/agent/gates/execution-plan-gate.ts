// Binds side effects to the plan that the model declared: each action once, in plan order.

import type { ExecutionPlan, ExecutionPlanAction } from '../../../contracts/plans.ts';
import { refusals } from '../../../contracts/refusals.ts';
import { classifyBuiltInTool } from '../../../contracts/tools.ts';
import { assertExecutionPlanFresh } from '../../guards/execution-plan-freshness.ts';
import { auditPlannedCallContract } from '../../guards/execution-result-contract.ts';
import { isBuiltInTool } from '../../tools/agent-tools.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Call, isBuiltIn } from '../calls/call.ts';

export function executionPlanActionRequiresGate(toolName: string): boolean {
  if (!isBuiltInTool(toolName) || toolName === 'delegate_parallel_tasks') return true;
  const access = classifyBuiltInTool(toolName);
  return access === 'workspace-write' || access === 'approval-required';
}

export function nextPlannedExecutionAction(
  plan: ExecutionPlan,
  consumedActionIds: ReadonlySet<string>,
): ExecutionPlanAction | undefined {
  return plan.actions.find(({ id, tool }) => executionPlanActionRequiresGate(tool) && !consumedActionIds.has(id));
}

export function requirePlannedAction(attempt: Attempt, call: Call): void {
  const { executionPlan: plan, consumedExecutionActionIds } = attempt;
  const isOutsideSideEffect = !isBuiltIn(call) && call.hasSideEffect;
  const mustFollowPlan =
    plan !== undefined ||
    attempt.untrustedContentState.observations > 0 ||
    attempt.adaptiveCognitiveControl.requiresExecutionPlan;
  if (!isOutsideSideEffect && !(mustFollowPlan && executionPlanActionRequiresGate(call.name))) return;

  if (!plan) throw new Error(refusals.executionPlanMissing(call.name, isOutsideSideEffect));
  assertExecutionPlanFresh(attempt.executionPlanFreshness, call.name);
  const action = nextPlannedExecutionAction(plan, consumedExecutionActionIds);
  if (!action) throw new Error(refusals.executionPlanExhausted(call.name));
  if (action.tool !== call.name) throw new Error(refusals.executionPlanOrder(action, call.name));

  // The action is used up from here on, also when a later gate refuses the call.
  call.matchedAction = action;
  consumedExecutionActionIds.add(action.id);
  const contract = auditPlannedCallContract(action.resultAssertions, call);
  if (!contract.passed) throw new Error(refusals.plannedCallContract(contract.summary));
}
