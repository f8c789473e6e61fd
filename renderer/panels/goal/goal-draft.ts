// A task's goal and plan while the user edits them.

import type { GoalStatus, PlanStepStatus, Task, TaskControl, TaskControlInput } from '../../../contracts/task.ts';

export const MAX_PLAN_STEPS = 20;

export const goalStatusLabels: Record<GoalStatus, string> = { active: '推进中', blocked: '受阻', completed: '已完成' };
export const stepStatusLabels: Record<PlanStepStatus, string> = {
  pending: '待处理',
  in_progress: '进行中',
  completed: '已完成',
};

export interface DraftStep {
  /** Tells the rows apart, also those that have no stored id yet. */
  key: string;
  id?: string;
  title: string;
  status: PlanStepStatus;
}

export interface GoalDraft {
  objective: string;
  status: GoalStatus;
  explanation: string;
  steps: DraftStep[];
}

export function draftOf({ goal, plan }: TaskControl): GoalDraft {
  return {
    objective: goal?.objective ?? '',
    status: goal?.status ?? 'active',
    explanation: plan?.explanation ?? '',
    steps: (plan?.steps ?? []).map(({ id, title, status }) => ({ key: id, id, title, status })),
  };
}

export function withNewStep(steps: DraftStep[]): DraftStep[] {
  const status = steps.some((step) => step.status === 'in_progress') ? 'pending' : 'in_progress';
  return [...steps, { key: crypto.randomUUID(), title: '', status }];
}

/** At most one step is in progress. */
export function withChangedStep(steps: DraftStep[], key: string, change: Partial<DraftStep>): DraftStep[] {
  return steps.map((step) => {
    if (step.key === key) return { ...step, ...change };
    return change.status === 'in_progress' && step.status === 'in_progress' ? { ...step, status: 'pending' } : step;
  });
}

export const clearedControl: TaskControlInput = { goal: null, plan: null };

/** What saving the draft sends. It throws the sentence for the user where the draft can't be saved. */
export function controlInputOf(draft: GoalDraft): TaskControlInput {
  const objective = draft.objective.trim();
  const explanation = draft.explanation.trim() || undefined;
  const steps = draft.steps.map(({ id, title, status }) => ({ id, title: title.trim(), status }));
  if (!objective && steps.some(({ title }) => title)) throw new Error('请先填写持久目标，再保存步骤计划');
  if (steps.some(({ title }) => !title)) throw new Error('计划步骤不能为空');
  if (!objective) return clearedControl;
  return {
    goal: { objective, status: draft.status, source: 'user' },
    plan: steps.length > 0 || explanation ? { explanation, steps } : null,
  };
}

/** What the store would answer, for a page without the desktop. */
export function demoTaskWithControl(task: Task, { goal, plan }: TaskControlInput): Task {
  const updatedAt = new Date().toISOString();
  const createdAt = task.goal?.createdAt ?? updatedAt;
  const steps = (plan?.steps ?? []).map(({ id = crypto.randomUUID(), title, status = 'pending' }) => ({
    id,
    title,
    status,
    updatedAt,
  }));
  return {
    ...task,
    goal: goal ? { status: 'active', source: 'user', ...goal, createdAt, updatedAt } : undefined,
    plan: plan ? { explanation: plan.explanation, steps, updatedAt } : undefined,
    updatedAt,
  };
}
