// A reply without tool calls is a draft: it goes back to the model until nothing speaks against it, then to the user.

import { activeSteeringInstruction, appendProviderAuditTurn } from '../providers/provider-conversation.ts';
import { deliverAnswer } from './answer/answer-delivery.ts';
import { boundAnswer } from './answer/answer-rewrites.ts';
import { firstObjection } from './answer/audit-sequence.ts';
import type { Attempt, ProviderAttemptResult, Round, RoundReply } from './attempt/attempt.ts';
import { applyModelBehaviorSignal } from './attempt/signals.ts';
import { claimSteering } from './attempt/steering.ts';
import { addActivity } from './run.ts';

/**
 * A reply passes its checks in a fixed order: pending steering first, then a forced final round,
 * then a rejected text action, then the audit objections. A check that sends the draft back
 * appends it to the conversation together with an instruction, and the undefined result tells the
 * caller that no answer exists yet. Otherwise the draft is bounded, delivered and returned as the
 * result of the attempt.
 */
const DRAFT_UNSEEN = '你刚才的答复还没有发给用户：最终答复要把其中仍然有用的内容一起写出来。';

/** Gives the answer, or nothing when the model was sent into another round. */
export async function reviewDraft(
  attempt: Attempt,
  round: Round,
  reply: RoundReply,
): Promise<ProviderAttemptResult | undefined> {
  const steering = await claimSteering(attempt, round, 'model-response');
  if (steering) {
    sendBack(attempt, reply, reply.draft, `${activeSteeringInstruction(steering.prompt)}\n${DRAFT_UNSEEN}`);
    return undefined;
  }

  // The forced round is tested before the repair, because it has to end in an answer. It skips the
  // objections too, and a rejected action is replaced by a notice saying that nothing was carried
  // out.
  const rejection = reply.textToolProtocolRejection;
  if (round.forceFinalAnswer) return release(attempt, reply, rejection ? noValidAction(rejection) : reply.draft);
  if (rejection) {
    await repairTextAction(attempt, reply, rejection);
    return undefined;
  }

  const objection = await firstObjection(attempt, reply.draft);
  if (!objection) return release(attempt, reply, reply.draft);
  sendBack(attempt, reply, reply.draft, objection.instruction);
  // The closure keeps this reply, so its draft can still be released although it went back to the
  // model. A later objection replaces it with the newer draft; steering and protocol repair leave
  // it as it was.
  attempt.run.showDraftUnderReview = () => release(attempt, reply, reply.draft);
  await addActivity(attempt.run, { label: objection.label, detail: objection.detail });
  return undefined;
}

function sendBack(attempt: Attempt, reply: RoundReply, draft: string, instruction: string): void {
  const { provider, conversation, responseTurnItems } = attempt;
  const modelItems = reply.rawOutput ?? reply.nativeContinuation;
  appendProviderAuditTurn(provider.protocol, conversation, draft, instruction, modelItems, responseTurnItems);
}

async function repairTextAction(attempt: Attempt, reply: RoundReply, reason: string): Promise<void> {
  await applyModelBehaviorSignal(attempt, { type: 'schema-rejection', source: 'host-text-action-protocol' });
  sendBack(
    attempt,
    reply,
    reply.textToolAssistantText || reply.draft,
    `宿主拒绝了本轮文本动作提案：${reason} 不得把被拒绝的标签当作已执行或最终正文。重新读取当前轮 system 中的 nonce、动作上限和工具 schema；仍需工具时只提交一个合规动作，不需要工具时才输出正常最终答复。`,
  );
  await addActivity(attempt.run, {
    label: '修复模型动作协议',
    detail: `${reason} 已失败关闭，未执行任何工具；正在按当前 nonce、schema 和动作上限重新生成。`,
  });
}

function noValidAction(reason: string): string {
  return `当前模型在安全工具预算结束时仍未生成有效动作或可靠正文。本轮未执行被拒绝的动作，也不能据此声称任务已完成。协议错误：${reason}`;
}

async function release(attempt: Attempt, reply: RoundReply, draft: string): Promise<ProviderAttemptResult> {
  // With a protocol rejection the released text is the complete notice from noValidAction, so it
  // does not count as cut even if the model ran into its output limit.
  const wasCut = reply.ending === 'output-limit' && !reply.textToolProtocolRejection;
  const text = await boundAnswer(attempt, draft, wasCut);
  const answer = await deliverAnswer(attempt, text, reply.nativeContinuation);
  return { ...answer, directConversation: !attempt.tools.supportsTools };
}
