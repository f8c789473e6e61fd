// A main task splits a question among read-only sub-tasks, and reads back what they found.

import { nothingDoneError } from '../../../contracts/errors.ts';
import type { DelegationRequest } from '../../../contracts/task.ts';
import { distinct, trimmedText } from '../../../contracts/values.ts';
import { auditCollaborationEvidence } from '../../guards/collaboration-evidence.ts';
import { shownCount } from '../activity-card.ts';
import { listValue, objectValue } from '../arguments.ts';
import { defineTool, requireService } from '../define-tool.ts';
import { list, objectSchema, text } from '../schema.ts';

/**
 * The schema and readRequests share both bounds; the refusal message spells them out as 2–3 and
 * must be changed with them.
 */
const MIN_SUBTASKS = 2;
const MAX_SUBTASKS = 3;
const MAX_ROLE_CHARS = 80;
const MAX_OBJECTIVE_CHARS = 4_000;
const MAX_EXPECTED_OUTPUT_CHARS = 2_000;
/**
 * Sent along with each delegation result, so the model reads the rules for combining summaries
 * next to the summaries themselves.
 */
const SYNTHESIS_NOTICE =
  '主任务应核对各摘要的原始证据位置与不确定性后再综合。完成子任务数量不等于独立来源数量；共享来源只算一个证据组，失败或中断项不得当作已完成。';

/**
 * Runs before any sub-task is launched, so its own errors are marked as having done nothing.
 * Positions in messages count from 1, so index 0 is reported as sub-task 1.
 */
function readRequest(value: unknown, index: number): DelegationRequest {
  const position = index + 1;
  const entry = objectValue(value, `第 ${position} 个子任务不是有效对象。`);
  const role = trimmedText(entry.role);
  const objective = trimmedText(entry.objective);
  const expectedOutput = trimmedText(entry.expectedOutput);
  // The fields are already trimmed, so one made of blanks counts as missing.
  if (!role || !objective || !expectedOutput) {
    throw nothingDoneError(`第 ${position} 个子任务缺少 role、objective 或 expectedOutput。`);
  }
  // Lengths are measured after trimming, and exactly 80 characters still pass for a role. Longer
  // text is refused rather than cut, since a shortened objective could change its meaning.
  if (
    role.length > MAX_ROLE_CHARS ||
    objective.length > MAX_OBJECTIVE_CHARS ||
    expectedOutput.length > MAX_EXPECTED_OUTPUT_CHARS
  ) {
    throw nothingDoneError(`第 ${position} 个子任务说明过长。`);
  }
  return { role, objective, expectedOutput };
}

function readRequests(value: unknown): DelegationRequest[] {
  const entries = listValue(value, MIN_SUBTASKS, MAX_SUBTASKS, '协作委派必须包含 2–3 个彼此独立的子任务。');
  const requests = entries.map(readRequest);
  // Only the compared copy is normalized: 'Soil   PH' and 'soil pH' both become 'soil ph', one
  // distinct value for two requests, and are refused. Accepted requests keep their own case and
  // inner spacing.
  const objectives = distinct(requests.map(({ objective }) => objective.replace(/\s+/g, ' ').toLowerCase()));
  if (objectives.length < requests.length) throw nothingDoneError('并行子任务的目标不能重复。');
  return requests;
}

const requestSchema = objectSchema(
  {
    role: text('针对该子问题专门设定的专业角色，例如土壤方法审查或 GIS 证据核验，而不是固定人设'),
    objective: text('边界清晰、可独立完成的目标，并说明要核查哪些证据或项目文件'),
    expectedOutput: text('返回主任务的结构与验收要求，例如结论、证据位置和不确定性'),
  },
  ['role', 'objective', 'expectedOutput'],
);

const delegateParallelTasks = defineTool({
  name: 'delegate_parallel_tasks',
  description:
    '把 2–3 个彼此独立、适合并行核验或分析的子问题委派给独立的协作智能体。每个子任务拥有独立上下文，只能读取当前项目，并向主任务返回可核验的摘要。不要用于琐碎步骤、前后依赖的串行工作或文件写入，也不得借此绕过用户审批。',
  parameters: objectSchema(
    { tasks: list(requestSchema, '彼此独立的子任务', { minItems: MIN_SUBTASKS, maxItems: MAX_SUBTASKS }) },
    ['tasks'],
  ),
  card: (args) => ({
    label: '并行委派专业协作任务',
    kind: 'compute',
    detail: `独立子任务：${shownCount(args.tasks)} 项`,
  }),
  // The service and every request are checked before run starts, so one bad entry stops the whole
  // delegation and no part of it is launched.
  prepare: (args, { services }) => ({
    delegate: requireService(services.delegateParallelTasks, '当前任务不能创建协作子任务。'),
    requests: readRequests(args.tasks),
  }),
  async run({ delegate, requests }, { signal }) {
    // An error from here on passes through unmarked, because sub-tasks may already have been
    // created.
    const tasks = await delegate(requests, signal);
    const completed = tasks.filter(({ status }) => status === 'completed').length;
    const audit = auditCollaborationEvidence(tasks);
    // One completed sub-task is enough for success: 1 of 3 is not a failure, 0 of 3 is. Even then
    // the summaries and the audit are returned, so the model can see what each one reported.
    return {
      output: JSON.stringify({ tasks, completed, total: tasks.length, evidenceAudit: audit, notice: SYNTHESIS_NOTICE }),
      label: '协作子任务已返回',
      detail: `${completed}/${tasks.length} 个子任务完成；规范化证据组 ${audit.independentEvidenceGroups} 个，共享 ${audit.sharedEvidenceKeys.length} 个；主任务仅接收摘要并负责原始证据复核。`,
      kind: 'compute',
      failed: completed === 0,
      collaborationEvidenceAudit: audit,
    };
  },
});

const inspectCollaborationTasks = defineTool({
  name: 'inspect_collaboration_tasks',
  description:
    '读取当前主任务已创建的协作子任务的状态与结果摘要，用于复用已有结果，或确认哪些子任务失败、中断。只读，不会重新创建子任务。',
  parameters: objectSchema({}),
  card: () => ({ label: '检查协作子任务', kind: 'read', detail: '正在读取当前任务的协作状态与已返回摘要。' }),
  async run(_args, { services }) {
    const tasks = await requireService(services.inspectCollaborationTasks, '当前任务没有协作检查服务。')();
    // The audit is computed again from the tasks as they stand now, so it can differ from the one
    // returned by the delegation.
    const audit = auditCollaborationEvidence(tasks);
    // An empty list is a normal answer with its own detail text, not a failure. The output has no
    // completed count; the model reads the status of each task instead.
    return {
      output: JSON.stringify({ tasks, total: tasks.length, evidenceAudit: audit }),
      label: '已读取协作子任务',
      detail: tasks.length
        ? `当前主任务共有 ${tasks.length} 个协作子任务；证据独立组 ${audit.independentEvidenceGroups} 个，共享 ${audit.sharedEvidenceKeys.length} 个。`
        : '当前主任务尚未创建协作子任务。',
      kind: 'read',
      collaborationEvidenceAudit: audit,
    };
  },
});

export const collaborationTools = [delegateParallelTasks, inspectCollaborationTasks];
