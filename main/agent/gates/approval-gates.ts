// What the task's autonomy allows, and what the user has to confirm. These gates ask the run host directly, so full
// access never answers for the user.

import { refusals } from '../../../contracts/refusals.ts';
import type { Task } from '../../../contracts/task.ts';
import type { ToolAccessClass } from '../../../contracts/tools.ts';
import { asRecord, isRecord, type JsonObject, parseJson, trimmedText } from '../../../contracts/values.ts';
import {
  contentDerivedApprovalRequest,
  shouldRequireContentApproval,
} from '../../guards/untrusted-content-boundary.ts';
import { confirmWriteRequest, describeCall, toolAllowedByAutonomy } from '../../tools/approval-policy.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Call, isBuiltIn, toolCallOf } from '../calls/call.ts';

/**
 * A gate here refuses by throwing, and one that returns has let the call through.
 * confirmAfterContent is the shared question for calls that follow untrusted content: its callers
 * supply the access class and both refusals, so that each can word its own. confirmDerivedAction
 * decides whether a built-in call needs that question, requireAutonomy judges by mode and tool
 * name without asking, and confirmWrite asks about workspace writes in one mode only. Where no
 * approval channel exists, a needed question counts as refused.
 */
interface ContentApproval {
  access: ToolAccessClass | 'external' | 'collaboration';
  /** The refusals when nobody can be asked, and when the user says no. */
  unconfirmable: string;
  rejected: string;
}

/** Puts a call before the user that the model proposed after it had read untrusted content. */
export async function confirmAfterContent(attempt: Attempt, call: Call, approval: ContentApproval): Promise<void> {
  const { services, signal } = attempt.run;
  if (!services.requestApproval) throw new Error(approval.unconfirmable);
  const request = contentDerivedApprovalRequest({
    call: toolCallOf(call),
    arguments: call.args,
    state: attempt.untrustedContentState,
    access: approval.access,
  });
  const { step, scope } = describeCall(call.name, call.args);
  const draft = { ...request, title: `允许这一步操作：${step}？`, description: `${scope}\n${request.description}` };
  if (!(await services.requestApproval(draft, signal))) throw new Error(approval.rejected);
}

/** Outside tools are not asked for here: after untrusted content their own service always asks. */
export async function confirmDerivedAction(attempt: Attempt, call: Call): Promise<void> {
  const { name: toolName, access } = call;
  if (access === 'external') return;
  const { store, prepared } = attempt.run;
  const state = attempt.untrustedContentState;
  // Moving a step along is routine, but after any observation a changed goal, explanation or step
  // could stem from what was read, so such an update is put before the user.
  const rewritesTaskPlan =
    toolName === 'update_task_plan' &&
    state.observations > 0 &&
    !isStatusOnlyTaskPlanUpdate(call.args, store.getTask(prepared.taskId));
  // The matched action is set by requirePlannedAction, so that gate has to run first. Without a
  // match the revision stays undefined.
  const isUnplannedAction = shouldRequireContentApproval({
    state,
    planContentRevision: call.matchedAction && attempt.executionActionRevisions?.get(call.matchedAction),
    builtIn: true,
    access,
    autonomyMode: prepared.autonomyMode,
    toolName,
  });
  if (!rewritesTaskPlan && !isUnplannedAction) return;
  await confirmAfterContent(attempt, call, {
    access: toolName === 'delegate_parallel_tasks' ? 'collaboration' : access,
    unconfirmable: refusals.derivedActionUnconfirmable(toolName),
    rejected: refusals.derivedActionRejected(toolName),
  });
}

/**
 * Compares everything but the status. With stored steps 1 "Read" and 2 "Write", an update that
 * marks 1 as done and repeats both titles gives true, while renaming 2 or adding a step 3 gives
 * false.
 */
export function isStatusOnlyTaskPlanUpdate(args: JsonObject, task: Pick<Task, 'goal' | 'plan'> | undefined): boolean {
  const { goal, steps, explanation } = args;
  if (goal !== undefined && trimmedText(asRecord(goal).objective) !== task?.goal?.objective) return false;
  // An update that only repeats the goal touches no step, so it passes even when the task has no
  // plan yet.
  if (goal !== undefined && steps === undefined && explanation === undefined) return true;
  const plan = task?.plan;
  if (!plan || !Array.isArray(steps) || steps.length !== plan.steps.length) return false;
  // An omitted explanation changes nothing. One that is given must equal the stored text after
  // trimming, and a missing stored text compares as empty.
  if (typeof explanation === 'string' && explanation.trim() !== (plan.explanation ?? '')) return false;
  return steps.every(
    (step) =>
      isRecord(step) && plan.steps.some(({ id, title }) => id === step.id && title.trim() === trimmedText(step.title)),
  );
}

/**
 * Outside tools return at once, since the autonomy mode is checked here for built-in tools only. A
 * question to the user is tied to plan mode whatever the autonomy mode is.
 */
export function requireAutonomy({ run: { prepared } }: Attempt, call: Call): void {
  if (!isBuiltIn(call)) return;
  if (call.name === 'request_user_input' && prepared.interactionMode !== 'plan') {
    throw new Error(refusals.questionOutsidePlanMode());
  }
  if (!toolAllowedByAutonomy(prepared.autonomyMode, call.name)) throw new Error(refusals.readOnlyTask(call.name));
}

export async function confirmWrite({ run: { prepared, services, signal } }: Attempt, call: Call): Promise<void> {
  if (prepared.autonomyMode !== 'confirm-writes' || call.access !== 'workspace-write') return;
  if (!services.requestApproval) throw new Error(refusals.noApprovalChannel());
  // Arguments that do not parse are refused before the question, so the user is not asked to
  // approve a write that cannot be read.
  if (parseJson(call.arguments) === undefined) throw new Error(refusals.argumentsNotObject(call.name));
  const approved = await services.requestApproval(confirmWriteRequest(call.name, call.args), signal);
  if (!approved) throw new Error(refusals.writeRejected(call.name));
}
