/*
 * Rebuilds a task's goal and plan from stored values of unknown quality. Fields are checked one at
 * a time, with missing times taken from the plan or the task, and a goal without an objective is
 * dropped.
 */
import { randomUUID } from 'node:crypto';
import {
  GOAL_STATUSES,
  PLAN_STEP_STATUSES,
  type TaskGoal,
  type TaskPlan,
  type TaskPlanStep,
} from '../../../contracts/task.ts';
import { asRecord, oneOf, trimmedText } from '../../../contracts/values.ts';
import { filledText, idOrNew, storedRecords, withoutAbsent } from '../stored-values.ts';
import {
  MAX_GOAL_LENGTH,
  MAX_PLAN_STEPS,
  MAX_STEP_TITLE_LENGTH,
  normalizedTaskControlVerification,
  planOf,
} from './task-control.ts';

export function readGoal(value: unknown, taskCreatedAt: string, taskUpdatedAt: string): TaskGoal | undefined {
  const stored = asRecord(value);
  const objective = trimmedText(stored.objective, MAX_GOAL_LENGTH);
  if (!objective) return undefined;
  const status = oneOf(GOAL_STATUSES, stored.status, 'active');
  // Completion time and verification are read for a completed goal alone, so leftovers on a goal
  // in another status disappear.
  return withoutAbsent<TaskGoal>({
    objective,
    status,
    source: stored.source === 'agent' ? 'agent' : 'user',
    createdAt: filledText(stored.createdAt) ?? taskCreatedAt,
    updatedAt: filledText(stored.updatedAt) ?? taskUpdatedAt,
    ...(status === 'completed' && {
      completedAt: filledText(stored.completedAt),
      verification: normalizedTaskControlVerification(stored.verification),
    }),
  });
}

function readSteps(value: unknown, planUpdatedAt: string): TaskPlanStep[] {
  const steps: TaskPlanStep[] = [];
  for (const stored of storedRecords(value)) {
    const title = trimmedText(stored.title, MAX_STEP_TITLE_LENGTH);
    // Skipped before counting, so untitled steps don't use up the plan's limit.
    if (!title) continue;
    const status = oneOf(PLAN_STEP_STATUSES, stored.status, 'pending');
    // A plan keeps at most one step in progress, the first one found; a second becomes pending.
    const isSecondInProgress = status === 'in_progress' && steps.some((step) => step.status === status);
    // An id already used by an earlier step is replaced, so that ids stay unique within the plan.
    const step = withoutAbsent<TaskPlanStep>({
      id: steps.some(({ id }) => id === stored.id) ? randomUUID() : idOrNew(stored.id),
      title,
      status: isSecondInProgress ? 'pending' : status,
      updatedAt: filledText(stored.updatedAt) ?? planUpdatedAt,
      verification: status === 'completed' ? normalizedTaskControlVerification(stored.verification) : undefined,
    });
    // push returns the new length, so reading stops as soon as the list is full.
    if (steps.push(step) === MAX_PLAN_STEPS) break;
  }
  return steps;
}

export function readPlan(value: unknown, taskUpdatedAt: string): TaskPlan | undefined {
  const stored = asRecord(value);
  // Settled before the steps are read, because steps without a time of their own inherit it.
  const updatedAt = filledText(stored.updatedAt) ?? taskUpdatedAt;
  return planOf(stored.explanation, readSteps(stored.steps, updatedAt), updatedAt);
}
