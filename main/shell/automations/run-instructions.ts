/*
 * Builds the text that tells the agent how to behave in a run that nobody watches. The permission
 * of the automation picks the limits and the planning rules, while the rules for reporting are the
 * same for both.
 */
import type { AutomationRecord } from '../../../contracts/automations.ts';
import type { AutomationPermission } from '../../../contracts/run.ts';

/**
 * Keyed by the whole permission type, so a new permission fails the type check until it has a text
 * here and in `planning`.
 */
const limits: Record<AutomationPermission, string> = {
  'workspace-write':
    '只允许在当前项目内进行可审计、可回滚的文件写入；不允许终端命令、统计运行、外部 MCP、Git 推送或任何需要人工批准的操作。',
  'read-only': '本次严格只读；不得写入、修改或删除文件，不得运行终端命令、外部 MCP 或任何需要人工批准的操作。',
};

const REPORTING =
  '每次运行都应重新核对项目当前状态，不要假定上次结果仍然有效。只报告亲自读取或检索到的事实，专业术语、单位、方法与引文必须可核验；明确区分事实、推断和不确定性。若没有重要变化，简洁说明检查范围与“未发现重要变化”。若存在需要用户关注的结论，在最终答复开头写“需要关注：”并给出具体依据。不得向用户索取审批；遇到权限外操作时跳过该操作并在结果中说明。';

/** A plan made after reading untrusted content needs an approval, and nobody is there to give one. */
const planning: Record<AutomationPermission, string> = {
  'workspace-write':
    '在读取任何文件、网页或检索结果之前先提交计划：需要检索时，先调用 plan_retrieval 列出全部查询；需要写入时，先调用 plan_execution 列出全部写入及其目标路径。读取之后才提交或更改的计划需要人工批准，在本次运行中会被直接拒绝。',
  'read-only':
    '在读取任何文件、网页或检索结果之前先提交计划：需要检索时，先调用 plan_retrieval 列出全部查询。读取之后才提交或更改的计划需要人工批准，在本次运行中会被直接拒绝。',
};

export function automationRunInstructions({ name, permission }: AutomationRecord): string {
  const opening = `这是 Quillfen 自动化“${name}”的一次无人值守运行。`;
  return [opening, limits[permission], REPORTING, planning[permission]].join('\n\n');
}
