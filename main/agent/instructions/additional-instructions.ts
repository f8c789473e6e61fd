// The instructions that every round of an attempt carries behind the base instructions and the clock.

import type { PreparedTurn } from '../../../contracts/run.ts';
import { GENERAL_PROFILE } from '../../../contracts/settings.ts';
import { cognitiveStrategyInstruction } from '../../guards/cognitive-control.ts';
import { taskExecutionContractInstruction } from '../../guards/task-contract.ts';
import { describeByPack } from '../../tools/tool-choice.ts';
import type { AttemptSetup } from '../attempt/attempt.ts';
import { hasTaskControl, type OfferedTools } from '../attempt/offered-tools.ts';
import { isWebOnlyTurn } from '../attempt/turn-intent.ts';
import * as texts from './fixed-blocks.ts';
import { taskControlInstructions } from './task-control-instructions.ts';

type InstructionSources = Pick<
  AttemptSetup,
  'intent' | 'cognitiveControl' | 'executionContract' | 'recovery' | 'tools'
>;

export function additionalInstructions(prepared: PreparedTurn, sources: InstructionSources): string {
  const { professionalProfile, reasoningEffort, verbosity, task } = prepared;
  const { intent, cognitiveControl, executionContract, recovery, tools } = sources;
  const blocks = [
    professionalProfile !== GENERAL_PROFILE &&
      `当前任务专业模式：${professionalProfile}。应让术语、证据标准和交付方式与该专业边界一致。`,
    cognitiveStrategyInstruction(cognitiveControl),
    taskExecutionContractInstruction(executionContract),
    `本轮推理强度：${texts.reasoningLabels[reasoningEffort]}；回答详略：${texts.verbosityLabels[verbosity]}。${texts.EFFORT_RULE}`,
    texts.INTERACTION_BLOCKS[prepared.interactionMode],
    texts.AUTONOMY_BLOCKS[prepared.autonomyMode],
    texts.PRESENTATION_BLOCK,
    retrievalRoutingBlock(sources),
    isWebOnlyTurn(intent) && intent.asksForCurrentDocument && tools.canSearch && texts.SINGLE_DOCUMENT_BLOCK,
    cognitiveControlBlock(cognitiveControl.requiresExecutionPlan),
    tools.supportsTools && hiddenToolsBlock(tools),
    personOrBrowserBlock(intent.academicPersonSubject, tools.browserResearchAvailable),
    texts.CONFIDENCE_BLOCK,
    attachmentBlock(prepared.authorizedAttachments.length),
    (hasTaskControl(task) || recovery.playbook.length > 0) && taskControlInstructions(task, recovery.playbook),
    prepared.projectInstructions && projectInstructionsBlock(prepared),
    texts.UNTRUSTED_CONTENT_BLOCK,
    tools.external.instructions && `${texts.MCP_NOTES_HEADER}\n${tools.external.instructions}`,
  ];
  return blocks.filter(Boolean).join('\n\n');
}

function retrievalRoutingBlock({ intent, tools }: InstructionSources): string {
  const yesOrNo = (holds: boolean) => (holds ? '是' : '否');
  return [
    texts.RETRIEVAL_ROUTING_RULES,
    tools.canSearch ? '' : texts.SEARCH_UNAVAILABLE_RULE,
    `当前轮网页检索需要：${yesOrNo(intent.webRequired)}；专业文献检索需要：${yesOrNo(intent.researchRequired)}。`,
  ].join('');
}

function cognitiveControlBlock(requiresExecutionPlan: boolean): string {
  const planRule = requiresExecutionPlan ? texts.EXECUTION_PLAN_REQUIRED_RULE : texts.EXECUTION_PLAN_OPTIONAL_RULE;
  return `${texts.RETRIEVAL_CONTROL_RULES}${planRule}${texts.EXECUTION_CONTROL_RULES}`;
}

/** What a turn may use but isn't shown stays within its reach. */
function hiddenToolsBlock({ builtInNames, shownNames }: OfferedTools): string {
  const hidden = describeByPack([...builtInNames].filter((name) => !shownNames.has(name)));
  return hidden && `${texts.HIDDEN_TOOLS_RULE}${hidden}。`;
}

function personOrBrowserBlock(subject: string, hasBrowser: boolean): string {
  if (!subject) return hasBrowser ? texts.BROWSER_BLOCK : texts.NO_BROWSER_BLOCK;
  const browserRule = hasBrowser ? texts.PERSON_BROWSER_RULE : texts.PERSON_WITHOUT_BROWSER_RULE;
  return `本轮是学术人物调查，宿主解析的姓名锚点为“${subject}”。${texts.PERSON_INVESTIGATION_RULE}${browserRule}`;
}

function attachmentBlock(count: number): string {
  return count > 0
    ? `本任务登记了 ${count} 个跨轮次授权附件。${texts.ATTACHMENT_RULE}`
    : '当前任务没有已登记附件；不得虚构附件路径。';
}

function projectInstructionsBlock({ projectInstructions, projectInstructionSources }: PreparedTurn): string {
  const header = `${texts.PROJECT_INSTRUCTIONS_HEADER}来源：${projectInstructionSources.join('；')}`;
  return `${header}\n\n<project-instructions>\n${projectInstructions}\n</project-instructions>`;
}
