// Whether the attempt's execution plan still stands. A planned action that fails makes it stale until the next plan.

import { refusals } from '../../contracts/refusals.ts';

export interface ExecutionPlanInvalidation {
  planRevision: number;
  actionId: string;
  tool: string;
  reason: 'tool-returned-failure' | 'tool-threw-or-was-rejected';
  observation: string;
  invalidatedAt: string;
}

export interface ExecutionPlanFreshness {
  /** The number of accepted plans. */
  revision: number;
  status: 'unplanned' | 'fresh' | 'stale';
  /** Present exactly while stale. */
  invalidation?: ExecutionPlanInvalidation;
}

const MAX_OBSERVATION_LENGTH = 1_200;

export function createExecutionPlanFreshness(): ExecutionPlanFreshness {
  return { revision: 0, status: 'unplanned' };
}

export function renewExecutionPlan(previous: ExecutionPlanFreshness): ExecutionPlanFreshness {
  return { revision: previous.revision + 1, status: 'fresh' };
}

/** The first invalidation stays. */
export function invalidateExecutionPlan(
  current: ExecutionPlanFreshness,
  input: Omit<ExecutionPlanInvalidation, 'planRevision' | 'invalidatedAt'> & { invalidatedAt?: string },
): ExecutionPlanFreshness {
  if (current.status === 'stale') return current;
  return {
    revision: current.revision,
    status: 'stale',
    invalidation: {
      planRevision: current.revision,
      actionId: input.actionId,
      tool: input.tool,
      reason: input.reason,
      observation: input.observation.trim().slice(0, MAX_OBSERVATION_LENGTH) || '计划动作没有取得成功观察。',
      invalidatedAt: input.invalidatedAt ?? new Date().toISOString(),
    },
  };
}

export function assertExecutionPlanFresh(
  { status, invalidation }: ExecutionPlanFreshness,
  requestedTool: string,
): void {
  if (status === 'stale' && invalidation) throw new Error(refusals.executionPlanStale(invalidation, requestedTool));
}

export function executionPlanFreshnessInstruction({ status, invalidation }: ExecutionPlanFreshness): string {
  if (status !== 'stale' || !invalidation) return '';
  return `当前执行计划已因动作 ${invalidation.actionId} / ${invalidation.tool} 失败而失效。只读调查仍可继续；任何新的项目写入、命令、外部副作用或协作委派前，必须先调用 plan_execution，并明确说明如何依据该真实失败改变动作、预期或验证方式。`;
}
