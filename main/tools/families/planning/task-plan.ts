// The task's durable goal and step plan, which outlive a run.

import {
  GOAL_STATUSES,
  type GoalStatus,
  PLAN_STEP_STATUSES,
  type TaskControl,
  type TaskControlInput,
  type TaskGoalInput,
  type TaskPlanStepInput,
} from '../../../../contracts/task.ts';
import { type JsonObject, trimmedText } from '../../../../contracts/values.ts';
import { shownCount } from '../../activity-card.ts';
import { choiceValue, objectValue, textValue } from '../../arguments.ts';
import { defineTool, requireService } from '../../define-tool.ts';
import { choice, list, objectSchema, text } from '../../schema.ts';

const NO_SERVICE = '当前运行环境未启用任务目标与计划服务。';
const MAX_OBJECTIVE_CHARS = 8_000;
const MAX_EXPLANATION_CHARS = 2_000;
const MAX_STEP_TITLE_CHARS = 1_000;
const MAX_STEPS = 20;
const GOAL_STATUS_LABELS: Record<GoalStatus, string> = { active: '进行中', completed: '已完成', blocked: '受阻' };

function describeControl({ goal, plan }: TaskControl): string {
  if (plan?.steps.length) return `当前计划包含 ${plan.steps.length} 个步骤。`;
  return goal ? '当前已有持久目标，尚未建立步骤计划。' : '当前任务尚未设置持久目标或计划。';
}

export const inspectTaskPlan = defineTool({
  name: 'inspect_task_plan',
  description:
    '读取当前任务的持久目标与结构化计划。开始多步骤工作、恢复长任务或调用 update_task_plan 之前应先调用。只读取任务元数据，不读取或修改项目文件。',
  parameters: objectSchema({}),
  card: () => ({ label: '读取持久目标与计划', kind: 'read', detail: '正在核对当前目标、步骤和完成状态。' }),
  async run(_args, { services }) {
    const control = await requireService(services.inspectTaskControl, NO_SERVICE)();
    return {
      output: JSON.stringify(control),
      label: '已读取持久目标与计划',
      detail: describeControl(control),
      kind: 'read',
    };
  },
});

function optionalStatus<const Status>(
  statuses: readonly Status[],
  value: unknown,
  refusal: string,
): Status | undefined {
  return typeof value === 'string' ? choiceValue(statuses, value, refusal) : undefined;
}

function readGoal(value: unknown): TaskGoalInput {
  const goal = objectValue(value, 'goal 必须是有效对象。');
  const objective = textValue(goal.objective, MAX_OBJECTIVE_CHARS, '持久目标应为 1–8000 个字符。');
  const status = optionalStatus(GOAL_STATUSES, goal.status, '持久目标状态无效。');
  return { objective, ...(status && { status }), source: 'agent' };
}

function readStep(value: unknown, index: number): TaskPlanStepInput {
  const position = index + 1;
  const step = objectValue(value, `第 ${position} 个计划步骤不是有效对象。`);
  const title = textValue(step.title, MAX_STEP_TITLE_CHARS, `第 ${position} 个计划步骤应为 1–1000 个字符。`);
  const status = optionalStatus(PLAN_STEP_STATUSES, step.status, `第 ${position} 个计划步骤状态无效。`);
  const id = trimmedText(step.id);
  return { ...(id && { id }), title, ...(status && { status }) };
}

function readPlan(args: JsonObject): TaskControlInput['plan'] {
  if (!Array.isArray(args.steps)) throw new Error('更新计划时必须传入完整 steps 数组。');
  if (args.steps.length > MAX_STEPS) throw new Error('计划最多支持 20 个步骤。');
  const steps = args.steps.map(readStep);
  if (steps.filter(({ status }) => status === 'in_progress').length > 1) {
    throw new Error('同一计划只能有一个进行中的步骤。');
  }
  const explanation = trimmedText(args.explanation, MAX_EXPLANATION_CHARS);
  return { ...(explanation && { explanation }), steps };
}

function readUpdate(args: JsonObject): TaskControlInput {
  const input: TaskControlInput = {};
  if (args.goal !== undefined) input.goal = readGoal(args.goal);
  if (args.steps !== undefined || args.explanation !== undefined) input.plan = readPlan(args);
  if (!input.goal && !input.plan) throw new Error('请至少传入 goal、steps 或 explanation 之一。');
  return input;
}

export const updateTaskPlan = defineTool({
  name: 'update_task_plan',
  description:
    '更新当前任务的持久目标或结构化计划。只有用户明确要求设定或修改长期目标时才传入 goal；复杂的多步骤工作可以主动维护计划。计划最多 20 步，同一时间最多一个 in_progress；步骤先标为 in_progress，完成工作并有工具结果之后才能标为 completed，不能从 pending 直接跳过去。不得用 blocked 代替继续推进。只修改任务元数据，不改动项目文件。',
  parameters: objectSchema({
    goal: objectSchema(
      { objective: text('用户明确要求长期保持的目标'), status: choice(GOAL_STATUSES, '目标状态，默认 active') },
      ['objective'],
    ),
    explanation: text('制定或改动计划时的说明；须与完整的 steps 一起传入。只更新步骤状态时省略：改写说明需要用户批准'),
    steps: list(
      objectSchema(
        {
          id: text('更新已有步骤时沿用 inspect_task_plan 返回的 id；新步骤省略'),
          title: text('具体、可验证的步骤'),
          status: choice(PLAN_STEP_STATUSES, '步骤状态，默认 pending'),
        },
        ['title'],
      ),
      '完整的步骤列表，将整体替换当前计划',
      { maxItems: MAX_STEPS },
    ),
  }),
  card: (args) => ({
    label: '更新持久目标与计划',
    kind: 'write',
    detail: `计划步骤：${shownCount(args.steps, '保持当前')} 项`,
  }),
  prepare: (args, { services }) => ({
    update: requireService(services.updateTaskControl, NO_SERVICE),
    input: readUpdate(args),
  }),
  async run({ update, input }) {
    const control = await update(input);
    const goalState = control.goal ? `目标状态：${GOAL_STATUS_LABELS[control.goal.status]}` : '目标未变更';
    return {
      output: JSON.stringify(control),
      label: '已更新持久目标与计划',
      detail: `${goalState}；计划 ${control.plan?.steps.length ?? 0} 步。`,
      kind: 'write',
    };
  },
});
