// Sends a call through the Converse transport. A refused optional capability is given up and the request sent again.

import { errorCode, errorMessage } from '../../../contracts/errors.ts';
import { asRecord, isFiniteNumber, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { streamBedrockConverse } from '../aws-bedrock.ts';
import { isCacheMarkRefusal } from '../capabilities/prompt-cache-support.ts';
import { isNativeReasoningRejection } from '../capabilities/reasoning-support.ts';
import {
  callResult,
  emptyReplyError,
  holdsActions,
  type ModelCall,
  nativeTools,
  switchToTextProtocol,
  systemText,
} from '../model-call.ts';
import { ProviderRequestError, providerErrorMessage, providerFailureIsRetryable } from '../provider-errors.ts';
import type { ProviderStreamResult } from '../stream-types.ts';
import { type BedrockConverseResult, streamExceptionStatus } from './stream.ts';

interface Failure {
  status?: number;
  detail: string;
  /** Such as `ECONNRESET`. */
  systemCode?: string;
}
type Outcome = BedrockConverseResult | Failure;

/**
 * The detail key alone tells the two outcomes apart, so BedrockConverseResult must not gain a
 * field of that name.
 */
const failed = (outcome: Outcome): outcome is Failure => 'detail' in outcome;

/**
 * Turns whatever was thrown into a status and a text for the refusal checks. For example, a
 * ThrottlingException that carries status 200 has the 200 ignored and gets 429 from its name.
 */
function describeFailure(error: unknown): Failure {
  const message = errorMessage(error);
  const name = error instanceof Error && error.name !== 'Error' ? error.name : '';
  const { httpStatusCode } = asRecord(asRecord(error).$metadata);
  // A failure inside the stream may carry the 200 with which the stream began.
  const status = isFiniteNumber(httpStatusCode) && httpStatusCode >= 300 ? httpStatusCode : streamExceptionStatus(name);
  if (status !== undefined) return { status, detail: message };
  const systemCode = errorCode(error);
  // Without a status the text is all there is to classify, so the error name and system code are
  // put in front unless the message has them: "socket hang up" with code ECONNRESET becomes
  // "ECONNRESET socket hang up".
  const hints = [name, systemCode].filter((hint) => hint && !message.includes(hint));
  return { detail: [...hints, message].join(' ').trim(), systemCode };
}

async function send(call: ModelCall, additionalModelRequestFields?: JsonObject): Promise<Outcome> {
  const { provider, signal, onDelta } = call;
  try {
    return await streamBedrockConverse({
      baseUrl: provider.baseUrl,
      model: provider.model,
      secret: call.apiKey,
      messages: call.items,
      system: systemText(call),
      tools: nativeTools(call),
      marksCache: call.marksCache && !call.refused.has('cache'),
      additionalModelRequestFields,
      signal,
      onDelta,
    });
  } catch (error) {
    // A cancelled call must leave by throwing the abort reason. As a Failure it would enter the
    // downgrade loop and could be reported as a provider error.
    signal.throwIfAborted();
    return describeFailure(error);
  }
}

/** Gives up what the service refuses, each once. The user is told of the last loss that matters. */
async function sendWithDowngrades(call: ModelCall): Promise<Outcome> {
  const { reasoningPlan: plan, provider, refused } = call;
  const wanted = plan?.patch.additionalModelRequestFields;
  // This local copy is what gets withdrawn; the plan itself stays unchanged.
  let fields = isRecord(wanted) ? wanted : undefined;
  let outcome = await send(call, fields);
  let notice = '';
  while (failed(outcome)) {
    const { status, detail } = outcome;
    // The refused set is checked first so that a repeated cache refusal cannot loop. send reads
    // the same set, which is how the next attempt goes out unmarked. No notice is set, since
    // losing the cache does not alter the reply.
    if (call.marksCache && !refused.has('cache') && isCacheMarkRefusal(status, detail)) {
      refused.add('cache');
    } else if (plan && fields && isNativeReasoningRejection(status, detail, plan)) {
      refused.add('reasoning');
      // Clearing the fields also closes this branch, so reasoning is withdrawn at most once.
      fields = undefined;
      notice = `当前 ${provider.model} 不接受 ${plan.profile}，已仅撤回该可选推理字段并保留宿主智能。`;
    } else if (switchToTextProtocol(call, status, detail)) {
      fields = undefined;
      notice = `当前 ${provider.model} 不接受 Bedrock 原生工具字段，已切换为带本轮随机标识的宿主文本动作协议；权限、审批、证据与完成度门禁保持不变。`;
    } else {
      // A failure that matches no optional capability is final here and goes to runBedrockCall.
      break;
    }
    outcome = await send(call, fields);
  }
  // Pushed once after the loop, even if the last attempt failed. With two losses the later text
  // replaces the earlier.
  if (notice) call.notices.push(notice);
  return outcome;
}

export async function runBedrockCall(call: ModelCall): Promise<ProviderStreamResult> {
  const { name } = call.provider;
  const outcome = await sendWithDowngrades(call);
  if (failed(outcome)) {
    const { status, detail, systemCode } = outcome;
    const retryable = providerFailureIsRetryable(status, detail);
    const reason =
      retryable && systemCode
        ? `网络连接失败：${systemCode}，请稍后重试。`
        : `请求失败：${providerErrorMessage(status, '', detail)}`;
    throw new ProviderRequestError(`${name} ${reason}`, retryable, status);
  }
  // The assistant message is taken out of the reply because callResult receives it under two other
  // names, both pointing to the same object.
  const { assistantMessage, ...reply } = outcome;
  const result = callResult(call, {
    ...reply,
    assistantToolMessage: assistantMessage,
    nativeContinuation: [assistantMessage],
  });
  if (result.text.trim() || holdsActions(result)) return result;
  const message =
    call.toolTransport === 'text'
      ? `${name} 完成了请求，但没有返回正文或有效宿主动作。`
      : `${name} 完成了请求，但没有返回正文或有效工具调用。`;
  throw emptyReplyError(result, message, true);
}
