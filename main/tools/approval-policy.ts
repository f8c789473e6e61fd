/*
 * Decides whether a tool may run under an autonomy mode and prepares what the user reads when
 * asked for approval. Tool classification drives both: it gates read-only runs, selects the
 * wording for writes and serves as the last resort when a kind is derived. `confirmWriteRequest`
 * drafts a question from `describeCall`, and `normalizeApprovalMetadata` fills the gaps of a
 * draft, taking risk and reasons from its kind.
 */
import { resolve } from 'node:path';
import type { ApprovalKind, ApprovalRequest, AutonomyMode, RiskLevel } from '../../contracts/task.ts';
import { type ApprovalDraft, classifyBuiltInTool } from '../../contracts/tools.ts';
import { distinct, type JsonObject, trimmedText } from '../../contracts/values.ts';
import { declaredWorkspaceTargets } from '../guards/execution-result-contract.ts';
import { activityForToolCall } from './agent-tools.ts';

export { classifyBuiltInTool, workspaceWriteToolNames } from '../../contracts/tools.ts';

export type ApprovalMetadata = Required<
  Pick<ApprovalRequest, 'kind' | 'riskLevel' | 'riskReasons' | 'workspacePath' | 'sourceLabel'>
>;

const BUILT_IN_SOURCE_LABEL = 'Quillfen 内置工具';
const EXTERNAL_SOURCE_LABEL = 'MCP 外部工具';
/**
 * Decides both the kind and the source label of a tool, so names of external tools must start with
 * it.
 */
const EXTERNAL_TOOL_PREFIX = 'mcp_';
/** Where the label of the tool's activity is not how a user would say it. */
const STEP_NAMES = new Map([
  ['write_workspace_file', '写入文件'],
  ['apply_workspace_patch', '修改文件'],
  ['update_task_plan', '更新任务的目标和计划'],
  ['delegate_parallel_tasks', '把工作分给几个子任务同时进行'],
  ['analyze_geojson', '检查图层并保存报告'],
  ['analyze_geotiff', '检查栅格并保存报告'],
  ['overlay_geojson_polygons', '叠加两个面图层'],
  ['ocr_document', '识别扫描文档中的文字'],
]);
const MAX_RISK_REASONS = 8;
const MAX_SOURCE_LABEL_CHARS = 120;
const GENERAL_REASONS = ['该工具需要用户确认后才能继续'];

/**
 * Typed as a full record, so a new `ApprovalKind` does not compile until it has a level and
 * reasons here. The lookups below need no fallback for that reason.
 */
const RISK_BY_KIND: Record<ApprovalKind, { level: RiskLevel; reasons: string[] }> = {
  command: {
    level: 'high',
    reasons: ['命令可启动进程并读写当前用户有权访问的资源', '执行前应核验命令文本、工作目录与参数'],
  },
  'code-execution': {
    level: 'high',
    reasons: ['分析代码会在本机运行并可能生成项目文件', '应核验输入文件、运行时与输出路径'],
  },
  'external-service': {
    level: 'high',
    reasons: ['参数将离开本机并发送到已连接的第三方服务', '外部服务的权限与数据处理规则独立于 Quillfen'],
  },
  automation: { level: 'high', reasons: ['该操作会改变持久计划或触发后台运行'] },
  'workspace-write': { level: 'medium', reasons: ['该操作会改变项目工作区'] },
  destructive: { level: 'critical', reasons: GENERAL_REASONS },
  other: { level: 'medium', reasons: GENERAL_REASONS },
};

/**
 * This gate holds back tools in read-only mode alone. Under the other modes it lets each tool
 * through, and asking the user is a separate step.
 */
export function toolAllowedByAutonomy(mode: AutonomyMode, toolName: string): boolean {
  if (mode !== 'read-only') return true;
  const access = classifyBuiltInTool(toolName);
  // Internal writes pass: a read-only run may update its task plan, as that is not a workspace
  // write.
  return access === 'read-only' || access === 'internal-write';
}

/** What a call does and to which files, in the user's words. */
export function describeCall(toolName: string, args: JsonObject): { step: string; scope: string } {
  // The arguments are turned back into JSON text because the activity card and the target reader
  // both take a call in that form.
  const call = { name: toolName, arguments: JSON.stringify(args) };
  const { label, detail } = activityForToolCall(call.name, call.arguments);
  const isWrite = classifyBuiltInTool(toolName) === 'workspace-write';
  // Targets are read for workspace writes alone; for other tools, or when no target is declared,
  // the scope falls back to the detail of the activity card.
  const targets = isWrite ? declaredWorkspaceTargets(call).join('、') : '';
  // A patch of a.md and b.md gives the step 修改文件 and the scope 将在当前项目中创建或修改 a.md、b.md。
  return { step: STEP_NAMES.get(toolName) ?? label, scope: targets ? `将在当前项目中创建或修改 ${targets}。` : detail };
}

/** What the user is asked before a workspace write under confirm-writes. */
export function confirmWriteRequest(toolName: string, args: JsonObject): ApprovalDraft {
  const { step, scope } = describeCall(toolName, args);
  return {
    title: '允许修改项目文件？',
    description: `${step}：${scope}`,
    toolName,
    arguments: args,
    kind: 'workspace-write',
    riskLevel: 'medium',
    riskReasons: ['本次调用会改变项目工作区', '变更完成后可在“变更”面板逐项审查或撤销'],
    sourceLabel: BUILT_IN_SOURCE_LABEL,
  };
}

/**
 * The order of the tests matters. An external tool with automation in its name must be caught
 * before the prefix test, or it would become `external-service`. A name that nothing recognises
 * ends as `other`.
 */
function approvalKindOf(toolName: string): ApprovalKind {
  if (toolName === 'run_workspace_command') return 'command';
  if (toolName === 'run_statistical_analysis') return 'code-execution';
  if (toolName.includes('automation')) return 'automation';
  if (toolName.startsWith(EXTERNAL_TOOL_PREFIX)) return 'external-service';
  return classifyBuiltInTool(toolName) === 'workspace-write' ? 'workspace-write' : 'other';
}

/** Completes what a draft leaves out, so that every approval names its kind, its risk and its source. */
export function normalizeApprovalMetadata(draft: ApprovalDraft, workspacePath: string): ApprovalMetadata {
  // The kind is settled first, since level and reasons default from it: a draft that gives just
  // `destructive` becomes critical.
  const kind = draft.kind ?? approvalKindOf(draft.toolName);
  // Trimming comes before `distinct`, so that ' a' and 'a ' count as one reason, and blank ones
  // are dropped before the list is tested for being empty.
  const givenReasons = distinct((draft.riskReasons ?? []).map((reason) => reason.trim()).filter(Boolean));
  // Depends on the tool name alone, so a draft with a kind of its own still gets the right source.
  const derivedLabel = draft.toolName.startsWith(EXTERNAL_TOOL_PREFIX) ? EXTERNAL_SOURCE_LABEL : BUILT_IN_SOURCE_LABEL;
  // Each field falls back on its own: a draft may give its level and still get the default
  // reasons. Given and default reasons are never mixed.
  return {
    kind,
    riskLevel: draft.riskLevel ?? RISK_BY_KIND[kind].level,
    riskReasons: (givenReasons.length ? givenReasons : RISK_BY_KIND[kind].reasons).slice(0, MAX_RISK_REASONS),
    workspacePath: resolve(workspacePath),
    sourceLabel: trimmedText(draft.sourceLabel, MAX_SOURCE_LABEL_CHARS) || derivedLabel,
  };
}
