// Sends a call through the Converse transport. A refused optional capability is given up and the request sent again.

import { errorCode, errorMessage } from '../../contracts/errors.ts';
import { asRecord, isFiniteNumber, isRecord, type JsonObject } from '../../contracts/values.ts';
import { streamBedrockConverse } from './aws-bedrock.ts';
import { type BedrockConverseResult, streamExceptionStatus } from './bedrock-stream.ts';
import {
  callResult,
  holdsActions,
  type ModelCall,
  nativeTools,
  switchToTextProtocol,
  systemText,
} from './model-call.ts';
import { isNativeReasoningRejection } from './model-capabilities.ts';
import { ProviderRequestError, providerErrorMessage, providerFailureIsRetryable } from './provider-errors.ts';
import type { ProviderStreamResult } from './stream-types.ts';

interface Failure {
  status?: number;
  detail: string;
}
type Outcome = BedrockConverseResult | Failure;

/**
 * The `detail` field alone tells a failure from a result, and TypeScript narrows the type by it. A
 * result must therefore never get a field of that name.
 */
const failed = (outcome: Outcome) => 'detail' in outcome;

/**
 * Prefers the HTTP status of the client's error, then the one that the exception's name implies.
 * Without either, the name and code go in front of the message unless it already holds them: a
 * `TimeoutError` saying "socket hang up" becomes "TimeoutError socket hang up".
 */
function describeFailure(error: unknown): Failure {
  const message = errorMessage(error);
  const name = error instanceof Error && error.name !== 'Error' ? error.name : '';
  const { httpStatusCode } = asRecord(asRecord(error).$metadata);
  // A failure inside the stream may carry the 200 with which the stream began.
  const status = isFiniteNumber(httpStatusCode) && httpStatusCode >= 300 ? httpStatusCode : streamExceptionStatus(name);
  if (status !== undefined) return { status, detail: message };
  const hints = [name, errorCode(error)].filter((hint) => hint && !message.includes(hint));
  return { detail: [...hints, message].join(' ').trim() };
}

/**
 * Answers failures as values, so that the caller can inspect them and try again. System text and
 * tools are built from the call each time, so a retry picks up what has changed in it.
 */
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
      additionalModelRequestFields,
      signal,
      onDelta,
    });
  } catch (error) {
    // An aborted call throws here and never counts as a failure, or a cancelled run could be sent
    // again with fewer capabilities.
    signal.throwIfAborted();
    return describeFailure(error);
  }
}

/**
 * Tries at most three sends: the full call, one without the reasoning fields, and one after the
 * switch to the text protocol. Each step needs a failure that fits it, so other errors come back
 * after the first send. Neither retry carries the reasoning fields.
 */
async function sendWithDowngrades(call: ModelCall): Promise<Outcome> {
  const { reasoningPlan: plan, provider } = call;
  const fields = plan?.patch.additionalModelRequestFields;
  let outcome = await send(call, isRecord(fields) ? fields : undefined);
  let notice = '';
  if (failed(outcome) && plan && isNativeReasoningRejection(outcome.status, outcome.detail, plan)) {
    // Recorded on the call itself, so the refusal outlasts this function.
    call.refused.add('reasoning');
    notice = `当前 ${provider.model} 不接受 ${plan.profile}，已仅撤回该可选推理字段并保留宿主智能。`;
    outcome = await send(call);
  }
  if (failed(outcome) && switchToTextProtocol(call, outcome.status, outcome.detail)) {
    notice = `当前 ${provider.model} 不接受 Bedrock 原生工具字段，已切换为带本轮随机标识的宿主文本动作协议；权限、审批、证据与完成度门禁保持不变。`;
    outcome = await send(call);
  }
  if (notice) call.notices.push(notice);
  return outcome;
}

/**
 * Turns the final outcome into a result or a `ProviderRequestError`. The assistant message is
 * handed on unchanged, both as the tool message and as the continuation for a later turn.
 */
export async function runBedrockCall(call: ModelCall): Promise<ProviderStreamResult> {
  const { name } = call.provider;
  const outcome = await sendWithDowngrades(call);
  if (failed(outcome)) {
    const { status, detail } = outcome;
    const message = `${name} 请求失败：${providerErrorMessage(status, '', detail)}`;
    throw new ProviderRequestError(message, providerFailureIsRetryable(status, detail), status);
  }
  const { assistantMessage, ...reply } = outcome;
  const result = callResult(call, {
    ...reply,
    assistantToolMessage: assistantMessage,
    nativeContinuation: [assistantMessage],
  });
  // Blank text is acceptable as long as the reply holds actions. A reply with neither is thrown as
  // retryable, although the request itself succeeded.
  if (result.text.trim() || holdsActions(result)) return result;
  const message =
    call.toolTransport === 'text'
      ? `${name} 完成了请求，但没有返回正文或有效宿主动作。`
      : `${name} 完成了请求，但没有返回正文或有效工具调用。`;
  throw new ProviderRequestError(message, true);
}
