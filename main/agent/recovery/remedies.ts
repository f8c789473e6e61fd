// For each kind of failure: what the model is told to do instead, and what counts as a recovery.

import type { ToolFailureCategory } from '../../../contracts/task.ts';
import type { AgentReliabilityEvent } from '../../store/store.ts';

/**
 * Bounds both the observed text sent back to the model and the evidence kept for a lesson.
 */
export const MAX_OBSERVED_LENGTH = 1_200;

export interface RepairAlternative {
  action: string;
  /**
   * Empty where the way on needs no tool, such as giving a partial result.
   */
  tools: readonly string[];
  condition: string;
}

/**
 * `advice` and `alternatives` go to the model right after a failure, whereas `lesson` is stored
 * only once a recovery has been verified.
 */
interface Remedy {
  /** Under which the failure is counted. */
  stage: AgentReliabilityEvent['stage'];
  /**
   * A success of one of these verifies the recovery, provided it is not the tool that failed.
   * Adding a tool here widens what is learnt as a lesson.
   */
  recoveryTools: readonly string[];
  advice: string;
  alternatives: readonly RepairAlternative[];
  lesson: string;
  /** Trying such a tool a third time would only waste the user's time. */
  blocksWhenRepeated?: true;
  /** The recovery is right before anything has failed, too. */
  isPreventive?: true;
}

const FILE_READERS = [
  'list_task_attachments',
  'read_professional_document',
  'list_workspace_files',
  'read_workspace_file',
];
/**
 * After a timeout or a refused approval, reading the output of a terminal session counts as a
 * recovery too; for a missing file it does not.
 */
const NARROW_READERS = [...FILE_READERS, 'read_terminal_session'];

/**
 * Shared by missing-path and attachment-authorization, each of which adds its own lesson. Nothing
 * here blocks a tool, so a reader that was given two wrong paths can still be called with the
 * right one.
 */
const FIND_THE_FILE: Omit<Remedy, 'lesson'> = {
  stage: 'execution',
  recoveryTools: FILE_READERS,
  advice:
    '不要继续猜测或拼接附件路径。先调用 list_task_attachments，再使用返回的 attachmentId 调用 read_professional_document；不得要求用户仅因跨轮次而重复上传或改名。',
  alternatives: [
    {
      action: '读取任务附件清单并取得稳定 attachmentId',
      tools: ['list_task_attachments'],
      condition: '只使用工具实际返回的标识，不猜测路径',
    },
    { action: '读取工作区真实文件清单', tools: ['list_workspace_files'], condition: '目标确实属于当前工作区时使用' },
    {
      action: '用稳定附件标识读取专业文档',
      tools: ['read_professional_document'],
      condition: '附件清单已经返回目标 attachmentId',
    },
  ],
};

/**
 * Shared by timeout and approval, the two categories in which a second failure of the same tool
 * blocks it for the rest of the attempt.
 */
const READ_INSTEAD: Omit<Remedy, 'lesson'> = {
  stage: 'execution',
  recoveryTools: NARROW_READERS,
  advice:
    '不要继续用不同命令重复同一检查。优先改用 list_task_attachments、read_professional_document、list_workspace_files 等内建只读工具；若确实需要用户授权，只保留一次清楚的待批准操作。',
  alternatives: [
    { action: '切换为范围更窄的内建只读读取', tools: NARROW_READERS, condition: '已有授权且能直接取得目标证据' },
    { action: '保留一次明确的待批准操作', tools: [], condition: '任务确实无法在当前授权范围内完成' },
  ],
  blocksWhenRepeated: true,
};

/**
 * The Record type makes the compiler ask for an entry when a category is added. The two planning
 * entries are preventive: a stored lesson of theirs applies as soon as its recovery tool is
 * called, while the others wait for a failure of their category.
 */
export const REMEDIES: Record<ToolFailureCategory, Remedy> = {
  'execution-plan': {
    stage: 'planning',
    recoveryTools: ['plan_execution'],
    advice:
      '先从完整对话、持久目标和用户原始约束建立 plan_execution，明确动作工具、可观察预期与验证方式；只有计划列出的有副作用工具才可执行。可在同一次回复中先调用 plan_execution，再重新调用原来的工具。',
    alternatives: [
      {
        action: '重建或更新可验证执行计划',
        tools: ['plan_execution'],
        condition: '下一动作的工具、顺序、预期效果和验证方式必须与计划一致',
      },
    ],
    lesson: '高复杂度任务的写入、命令或外部动作被拒绝后，应先建立含可观察预期与验证方式的执行计划，再执行计划内工具。',
    isPreventive: true,
  },
  'retrieval-plan': {
    stage: 'retrieval',
    recoveryTools: ['plan_retrieval'],
    advice:
      '先从完整对话解析真实对象并调用 plan_retrieval；普通查询需要计划中通道与检索式匹配，人物调查可在保留同一姓名锚点时追加机构、合作者或精确题名。可在同一次回复中先调用 plan_retrieval，再重新检索。',
    alternatives: [
      {
        action: '从完整对话解析对象并建立检索计划',
        tools: ['plan_retrieval'],
        condition: '计划必须包含匹配通道、逐字查询式、去重规则和完成标准',
      },
    ],
    lesson: '未规划检索被宿主拒绝后，应先从完整上下文建立检索计划，再执行计划内查询；不得直接重试网络调用。',
    isPreventive: true,
  },
  'missing-path': {
    ...FIND_THE_FILE,
    lesson: '文件路径不存在时，应先用内建文件或任务附件清点取得真实位置，不得继续猜测路径。',
  },
  'attachment-authorization': {
    ...FIND_THE_FILE,
    lesson: '历史附件必须先从任务附件清单取得稳定 attachmentId，再用专业文档读取器访问。',
  },
  timeout: { ...READ_INSTEAD, lesson: '命令或外部工具连续超时时，应切换到范围更窄的内建读取器并复用已有结果。' },
  approval: {
    ...READ_INSTEAD,
    lesson: '审批未通过时不得换参数绕过；应改用授权范围内的只读工具或保留一次明确待批操作。',
  },
};

/**
 * The general way on, for a failure that has no category and is not about a coordinate system.
 */
const REPLAN: RepairAlternative = {
  action: '根据现有观察修订计划，或如实输出部分结果与未完成边界',
  tools: [],
  condition: '不得用相同参数机械重试，也不得虚构工具结果',
};

/** No category of its own: the same tool may succeed with another declaration, and nothing is learnt from that. */
const CONTRADICTED_CRS = /与声明的坐标系|坐标单位声明为/;
const SETTLE_CRS: readonly RepairAlternative[] = [
  {
    action: '按数据的真实坐标系重新声明',
    tools: ['analyze_geojson'],
    condition: '坐标范围、文件内的坐标系或用户的说明能够确定它',
  },
  { action: '先重投影到米制坐标系', tools: ['reproject_geojson'], condition: '数据是经纬度，而计算需要米' },
];

/**
 * Sent with every failure, whatever its category.
 */
const PROHIBITED_ACTIONS = [
  '不得用相同参数重复调用失败工具',
  '不得绕过检索计划、执行计划、审批或附件授权门禁',
  '不得把失败、候选线索或未验证输出写成已完成事实',
];

/**
 * Gives an empty text for a failure without a category, which structuredToolRepairFeedback then
 * replaces with a general sentence.
 */
export function toolFailureRecovery(category: ToolFailureCategory | undefined): string {
  return category ? REMEDIES[category].advice : '';
}

function toolRepairAlternatives(
  category: ToolFailureCategory | undefined,
  observedValue: string,
): readonly RepairAlternative[] {
  // The category goes first. The text is searched for a coordinate system conflict only when no
  // category was found.
  if (category) return REMEDIES[category].alternatives;
  return CONTRADICTED_CRS.test(observedValue) ? SETTLE_CRS : [REPLAN];
}

/**
 * A failure without a category can never be verified as recovered, so this is false for undefined.
 */
export function recoveryToolMatches(category: ToolFailureCategory | undefined, toolName: string): boolean {
  return category !== undefined && REMEDIES[category].recoveryTools.includes(toolName);
}

export function verifiedRecoveryLesson(category: ToolFailureCategory): string {
  return REMEDIES[category].lesson;
}

/**
 * What the model reads under `repair` in the answer to a failed call. `attempt` counts failures of
 * the same tool in the same category and stays at 1 when there is no category.
 */
export interface ToolRepairFeedback {
  schemaVersion: 1;
  failureLocation: string;
  category: ToolFailureCategory | 'unclassified';
  observedValue: string;
  attempt: number;
  retrySameCallAllowed: false;
  toolBlockedForRun: boolean;
  admissibleAlternatives: readonly RepairAlternative[];
  prohibitedActions: readonly string[];
  recoverySummary: string;
}

export function structuredToolRepairFeedback(
  toolName: string,
  observedValue: string,
  category: ToolFailureCategory | undefined,
  attempt: number,
  blocked: boolean,
): ToolRepairFeedback {
  // The observed text is cut to 1,200 characters for the model, but the alternatives are chosen
  // from the full text, so a telling phrase further on still counts.
  return {
    schemaVersion: 1,
    failureLocation: `tool:${toolName}`,
    category: category ?? 'unclassified',
    observedValue: observedValue.slice(0, MAX_OBSERVED_LENGTH),
    attempt,
    retrySameCallAllowed: false,
    toolBlockedForRun: blocked,
    admissibleAlternatives: toolRepairAlternatives(category, observedValue),
    prohibitedActions: PROHIBITED_ACTIONS,
    recoverySummary: toolFailureRecovery(category) || '基于真实观察重规划；无法恢复时如实保留未完成边界。',
  };
}
