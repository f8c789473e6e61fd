// A task's goal and plan.

import { randomUUID } from 'node:crypto';
import {
  GOAL_STATUSES,
  PLAN_STEP_STATUSES,
  type Task,
  type TaskControlInput,
  type TaskControlVerification,
  type TaskGoal,
  type TaskGoalInput,
  type TaskPlan,
  type TaskPlanStep,
  type TaskPlanStepInput,
} from '../../../contracts/task.ts';
import { asRecord, trimmedText } from '../../../contracts/values.ts';
import { boundedInteger, distinctBoundedStrings, isInteger, isTime, now, withoutAbsent } from '../stored-values.ts';
import { checkedChoice } from './run-settings.ts';

export const MAX_GOAL_LENGTH = 8_000;
export const MAX_EXPLANATION_LENGTH = 2_000;
export const MAX_PLAN_STEPS = 20;
export const MAX_STEP_TITLE_LENGTH = 1_000;

/** A record that breaks any rule counts as absent. */
export function normalizedTaskControlVerification(value: unknown): TaskControlVerification | undefined {
  const { ledgerVersion, recordedAt, ...stored } = asRecord(value);
  const runId = trimmedText(stored.runId, 160);
  const tools = distinctBoundedStrings(stored.tools, 16, 120);
  const summary = trimmedText(stored.summary, 1_200);
  // One missing part voids the whole record: run id, summary, at least one tool and a valid time
  // are needed together, so callers can use `??` to fall back to an older verification.
  if (!runId || !summary || tools.length === 0 || !isTime(recordedAt)) return undefined;
  if (!isInteger(ledgerVersion) || ledgerVersion < 0) return undefined;
  return { runId, ledgerVersion: boundedInteger(ledgerVersion), tools, summary, recordedAt };
}

/**
 * Builds the goal anew and takes from the current one only what the input leaves open. A missing
 * status is inherited, so a new objective sent for a completed goal stays completed. `createdAt`
 * survives even a new objective, while `updatedAt` moves with each call.
 */
function nextGoal(input: TaskGoalInput, current: TaskGoal | undefined, at: string): TaskGoal {
  const objective = trimmedText(input.objective);
  if (!objective || objective.length > MAX_GOAL_LENGTH) throw new Error('持久目标应为 1–8000 个字符。');
  const status = checkedChoice(GOAL_STATUSES, input.status ?? current?.status ?? 'active', '持久目标状态无效。');
  const source = input.source === 'agent' ? 'agent' : 'user';
  const goal: TaskGoal = { objective, status, source, createdAt: current?.createdAt ?? at, updatedAt: at };
  // Completion time and verification exist on completed goals only; a goal set back to another
  // status loses both.
  if (status !== 'completed') return goal;
  // The old verification speaks for one objective in one status, so a change to either stops it
  // from being carried over.
  const isUnchanged = current?.status === status && current.objective === objective;
  return withoutAbsent({
    ...goal,
    completedAt: current?.completedAt ?? at,
    verification:
      normalizedTaskControlVerification(input.verification) ?? (isUnchanged ? current.verification : undefined),
  });
}

/**
 * The inputs replace the whole list: a current step whose id isn't sent again is dropped, and the
 * order is that of the inputs.
 */
function nextSteps(inputs: TaskPlanStepInput[], currentSteps: TaskPlanStep[], at: string): TaskPlanStep[] {
  if (!Array.isArray(inputs) || inputs.length > MAX_PLAN_STEPS) throw new Error('计划最多支持 20 个步骤。');
  // A current step can be claimed once. If two inputs carry the same id, the first keeps it and
  // the second is treated as a new step, so ids stay unique within the plan.
  const unclaimed = new Map(currentSteps.map((step) => [step.id, step]));
  const steps: TaskPlanStep[] = [];
  for (const input of inputs.map(asRecord)) {
    const number = steps.length + 1;
    const title = trimmedText(input.title);
    if (!title || title.length > MAX_STEP_TITLE_LENGTH) throw new Error(`第 ${number} 个计划步骤应为 1–1000 个字符。`);
    const status = checkedChoice(PLAN_STEP_STATUSES, input.status ?? 'pending', `第 ${number} 个计划步骤状态无效。`);
    // `steps` holds the inputs accepted so far, so it is the second step in progress that is
    // refused.
    if (status === 'in_progress' && steps.some((step) => step.status === status)) {
      throw new Error('同一计划只能有一个进行中的步骤。');
    }
    // An id that matches no unclaimed step isn't taken over; such a step gets a fresh UUID.
    const previous = unclaimed.get(trimmedText(input.id));
    const id = previous?.id ?? randomUUID();
    unclaimed.delete(id);
    // Only a step with the same title and status keeps its `updatedAt` and may keep its
    // verification. A renamed step keeps its id but gets the new time.
    const unchanged = previous?.title === title && previous.status === status ? previous : undefined;
    const verification =
      status === 'completed'
        ? (normalizedTaskControlVerification(input.verification) ?? unchanged?.verification)
        : undefined;
    steps.push(withoutAbsent({ id, title, status, updatedAt: unchanged?.updatedAt ?? at, verification }));
  }
  return steps;
}

/** A plan without steps and explanation is none. */
export function planOf(explanation: unknown, steps: TaskPlanStep[], updatedAt: string): TaskPlan | undefined {
  const text = trimmedText(explanation, MAX_EXPLANATION_LENGTH);
  // Either part alone is enough for a plan; with a blank explanation and no steps the answer is
  // undefined, which makes `updateTaskControl` remove the plan.
  return text || steps.length > 0 ? { ...(text && { explanation: text }), steps, updatedAt } : undefined;
}

/** Both parts are checked before either is applied. */
export function updateTaskControl(task: Task, input: TaskControlInput): void {
  // Goal and plan share one time, so parts changed together carry the same `updatedAt`.
  const at = now();
  const goal = input.goal && nextGoal(input.goal, task.goal, at);
  const plan =
    input.plan && planOf(input.plan.explanation, nextSteps(input.plan.steps, task.plan?.steps ?? [], at), at);
  // Undefined in the input means leave as it is, and null means remove. The plan follows the same
  // rule, and an empty plan is removed too.
  if (goal) task.goal = goal;
  else if (input.goal !== undefined) delete task.goal;
  if (plan) task.plan = plan;
  else if (input.plan !== undefined) delete task.plan;
}
