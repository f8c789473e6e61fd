// What the model is told and offered in one round.

import { adaptiveCognitiveInstruction } from '../../guards/adaptive-cognitive-control.ts';
import { executionPlanFreshnessInstruction } from '../../guards/execution-plan-freshness.ts';
import { modelBehaviorInstruction } from '../../guards/model-behavior-control.ts';
import { untrustedContentRuntimeInstruction } from '../../guards/untrusted-content-boundary.ts';
import { isIdentityCovered } from '../retrieval/retrieval-evidence.ts';
import type { Attempt, Round } from './attempt.ts';
import { MAX_TOOL_ROUNDS, TOOL_CONVERGENCE_WINDOW } from './round-limit.ts';
import { currentClock } from './shown-clock.ts';

const ANSWER_NOW =
  '不得继续调用工具；请立即基于已取得的结果给出完整最终答复。若仍有未完成事项，应明确列出已完成内容、剩余工作、原因和最小继续步骤，不得把安全收敛伪装成全部完成。';

export function planRound(attempt: Attempt, number: number): Round {
  const { blockedToolNames } = attempt.recovery;
  const { availableTools, shownNames } = attempt.tools;
  const forcedBecause = reasonToForceAnswer(attempt, number);
  const runtime = [
    forcedBecause ? `${forcedBecause}${ANSWER_NOW}` : convergenceInstruction(number),
    blockedToolNames.size > 0 &&
      `以下工具因本轮连续发生同类超时或审批失败而已停止继续尝试：${[...blockedToolNames].join('、')}。不得换参数绕过；请使用可用的内建只读工具完成核验。`,
    isPersonCovered(attempt) &&
      `人物“${attempt.intent.academicPersonSubject}”的官方身份镜头和正式题录镜头均已取得。除非用户明确要求系统综述或指定数量，不要继续新增检索、重复人物调查或另找同义查询；立即依据已有原页和题录形成有边界的答复，并把“本轮核验到”与“完整发文总数”分开。`,
    executionPlanFreshnessInstruction(attempt.executionPlanFreshness),
    attempt.tools.supportsTools && untrustedContentRuntimeInstruction(attempt.untrustedContentState),
    adaptiveCognitiveInstruction(attempt.adaptiveCognitiveControl),
    modelBehaviorInstruction(attempt.modelBehaviorControl),
  ].filter(Boolean);
  attempt.shownClock = currentClock(attempt.shownClock);
  const blocks = [attempt.shownClock.text, attempt.additionalInstructions];
  if (runtime.length > 0) blocks.push(`<tool-runtime>\n${runtime.join('\n')}\n</tool-runtime>`);
  return {
    number,
    forceFinalAnswer: forcedBecause !== undefined,
    instructions: blocks.join('\n\n'),
    tools: forcedBecause
      ? undefined
      : availableTools.filter(({ name }) => shownNames.has(name) && !blockedToolNames.has(name)),
  };
}

function reasonToForceAnswer(attempt: Attempt, round: number): string | undefined {
  if (attempt.run.budget.shouldConverge()) return '本轮已接近统一运行预算上限。';
  const isLooping = attempt.repeatedLoopDetected || attempt.adaptiveCognitiveControl.forceConvergence;
  return isLooping || round === MAX_TOOL_ROUNDS ? '本轮已到达安全工具预算或检测到重复工具循环。' : undefined;
}

function convergenceInstruction(round: number): string {
  const remaining = MAX_TOOL_ROUNDS - round;
  if (remaining > TOOL_CONVERGENCE_WINDOW) return '';
  return `本轮工具调查已进入收敛阶段，最多还可进行 ${remaining} 轮工具交互。只调用完成用户目标必不可少的工具，复用已有结果，尽快核验并形成最终答复。`;
}

/** The investigated person's official identity and formal records are both in hand. */
export function isPersonCovered({ intent, retrievalEvidence: evidence }: Attempt): boolean {
  const wasInvestigated = intent.academicPersonSubject !== '' && evidence.personInvestigations > 0;
  return wasInvestigated && isIdentityCovered(evidence) && evidence.formalKeys.size > 0;
}
