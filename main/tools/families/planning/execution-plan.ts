import { type ExecutionPlan, type ExecutionPlanAction, RESULT_ASSERTION_KINDS } from '../../../../contracts/plans.ts';
import { type JsonObject, trimmedText } from '../../../../contracts/values.ts';
import { validateExecutionResultAssertions } from '../../../guards/execution-result-contract.ts';
import { shownCount } from '../../activity-card.ts';
import { listValue, objectValue, stringArgument, textValue } from '../../arguments.ts';
import { defineTool } from '../../define-tool.ts';
import { choice, list, objectSchema, text } from '../../schema.ts';
import {
  MAX_CONTEXT_RESOLUTION_CHARS,
  MAX_STATEMENT_CHARS,
  readStatements,
  readUncertainties,
} from './plan-statements.ts';

const MAX_OBJECTIVE_CHARS = 8_000;
const MAX_CONSTRAINTS = 24;
const MAX_ACTIONS = 20;
const MAX_SUCCESS_CRITERIA = 20;
const MAX_UNCERTAINTIES = 12;
const ACTION_ID = /^[A-Za-z][\w-]{1,63}$/;
const TOOL_NAME = /^[\w.:-]{2,160}$/;

function readAction(value: unknown, earlier: ExecutionPlanAction[]): ExecutionPlanAction {
  const position = earlier.length + 1;
  const action = objectValue(value, `第 ${position} 个执行动作不是有效对象。`);
  const id = trimmedText(action.id);
  const tool = trimmedText(action.tool);
  const resultAssertions = validateExecutionResultAssertions(tool, action.resultAssertions);
  if (!ACTION_ID.test(id) || earlier.some((other) => other.id === id)) {
    throw new Error(`第 ${position} 个执行动作 id 无效或重复。`);
  }
  if (!TOOL_NAME.test(tool) || tool === 'plan_execution') throw new Error(`第 ${position} 个执行动作工具名称无效。`);
  return {
    id,
    tool,
    purpose: textValue(action.purpose, MAX_STATEMENT_CHARS, `第 ${position} 个执行动作必须说明用途。`),
    expectedOutcome: textValue(
      action.expectedOutcome,
      MAX_STATEMENT_CHARS,
      `第 ${position} 个执行动作必须声明可观察预期。`,
    ),
    resultAssertions,
    verification: textValue(action.verification, MAX_STATEMENT_CHARS, `第 ${position} 个执行动作必须声明验证方式。`),
  };
}

function readActions(value: unknown): ExecutionPlanAction[] {
  const actions: ExecutionPlanAction[] = [];
  for (const entry of listValue(value, 1, MAX_ACTIONS, '执行计划必须包含 1–20 个动作。')) {
    actions.push(readAction(entry, actions));
  }
  return actions;
}

function readExecutionPlan(args: JsonObject): ExecutionPlan {
  const objective = stringArgument(args, 'objective');
  const contextResolution = stringArgument(args, 'contextResolution');
  if (objective.length > MAX_OBJECTIVE_CHARS) throw new Error('执行计划目标不能超过 8000 个字符。');
  if (contextResolution.length > MAX_CONTEXT_RESOLUTION_CHARS)
    throw new Error('执行计划指代说明不能超过 2000 个字符。');
  return {
    objective,
    contextResolution,
    constraints: readStatements(
      listValue(args.constraints, 1, MAX_CONSTRAINTS, '执行计划必须包含 1–24 条硬约束。'),
      '执行约束',
    ),
    actions: readActions(args.actions),
    successCriteria: readStatements(
      listValue(args.successCriteria, 1, MAX_SUCCESS_CRITERIA, '执行计划必须包含 1–20 条验收标准。'),
      '验收标准',
    ),
    uncertainties: readUncertainties(args.uncertainties, MAX_UNCERTAINTIES),
  };
}

const assertionSchema = objectSchema(
  {
    kind: choice(RESULT_ASSERTION_KINDS, '断言类型'),
    path: text('json-equals 和 json-present 使用的点分 JSON 路径，例如 code 或 files.0.path'),
    expected: text(
      'json-equals、output-contains 和 execution-kind 的预期文本；execution-kind 只有 read、write、compute、verify，并且不能单独使用',
    ),
    target: text('change-path 和 artifact-path 的项目空间相对路径'),
  },
  ['kind'],
);

const actionSchema = objectSchema(
  {
    id: text('稳定的动作 ID：以字母开头，由 2–64 个字母、数字、下划线或连字符组成'),
    tool: text('将要调用的工具的精确名称'),
    purpose: text('该动作要弥补的缺口'),
    expectedOutcome: text('可观察、可被证伪的预期效果'),
    resultAssertions: list(
      assertionSchema,
      '由宿主直接核验的结果契约：终端命令断言 json-equals code=0，统计分析断言 json-equals status=completed，工作区写入固定 change-path 或 artifact-path，新建自动化断言 json-equals 的 name',
      { minItems: 1, maxItems: 8 },
    ),
    verification: text('验证方式：回读、测试、构建、渲染、原始证据或专用工具'),
  },
  ['id', 'tool', 'purpose', 'expectedOutcome', 'resultAssertions', 'verification'],
);

export const planExecution = defineTool({
  name: 'plan_execution',
  description:
    '在写入文件、运行命令或代码、调用外部 MCP 工具或委派之前，依据完整上下文把目标、硬约束、每个动作的预期效果、机器可判定的结果断言、验证方式和完成标准固定为执行计划。之后每个有副作用的工具都必须原样出现在某个动作的 tool 中；宿主会在副作用发生前核对目标路径，执行后逐条审计结果断言，任一断言失败都会使计划失效。本工具只校验并返回计划，不执行任何外部动作。',
  parameters: objectSchema(
    {
      objective: text('依据完整对话和持久目标形成的独立、具体的目标'),
      contextResolution: text('跨轮次指代与既有决定如何消解；没有时填写“无指代”'),
      constraints: list(text(), '用户的硬约束、权限边界和平台要求', { minItems: 1, maxItems: MAX_CONSTRAINTS }),
      actions: list(actionSchema, '按执行顺序排列的动作', { minItems: 1, maxItems: MAX_ACTIONS }),
      successCriteria: list(text(), '用户目标的可验证验收标准', { minItems: 1, maxItems: MAX_SUCCESS_CRITERIA }),
      uncertainties: list(text(), '仍需通过读取或执行确认的未决事项', { maxItems: MAX_UNCERTAINTIES }),
    },
    ['objective', 'contextResolution', 'constraints', 'actions', 'successCriteria'],
  ),
  card: (args) => ({ label: '制定可验证执行计划', kind: 'verify', detail: `计划动作：${shownCount(args.actions)} 项` }),
  run(args) {
    const plan = readExecutionPlan(args);
    return {
      output: JSON.stringify(plan),
      label: '完成可验证执行计划',
      detail: `${plan.actions.length} 个计划动作 · ${plan.constraints.length} 条硬约束 · ${plan.successCriteria.length} 条验收标准。`,
      kind: 'verify',
    };
  },
});
