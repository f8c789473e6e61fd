// Whether the attempt's execution plan still stands. A planned action that fails makes it stale until that action is
// called anew or another plan replaces it.

import { refusals } from '../../contracts/refusals.ts';

export interface ExecutionPlanInvalidation {
  planRevision: number;
  actionId: string;
  tool: string;
  reason: 'tool-returned-failure' | 'tool-threw-or-was-rejected';
  observation: string;
  /** The action may be called once more in mended form. What the user has refused has to be planned anew. */
  isRepeatable: boolean;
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

/** The failed action is being repeated, so the same plan goes on. */
export function resumeExecutionPlan({ revision }: ExecutionPlanFreshness): ExecutionPlanFreshness {
  return { revision, status: 'fresh' };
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
      isRepeatable: input.isRepeatable,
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
  const { actionId, tool, isRepeatable } = invalidation;
  const repetition = isRepeatable ? '改正后可直接用同一工具、同样的目标文件重做该动作，原计划随即恢复；其他' : '';
  return `当前执行计划已因动作 ${actionId} / ${tool} 失败而失效。只读调查仍可继续；${repetition}任何新的项目写入、命令、外部副作用或协作委派前，必须先调用 plan_execution，并明确说明如何依据该真实失败改变动作、预期或验证方式。`;
}
