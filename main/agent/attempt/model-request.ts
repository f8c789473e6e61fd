// The model request of one round, repeated as text when the model refuses to look at the attachments.

import { errorMessage } from '../../../contracts/errors.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { modelToolActionLimit } from '../../guards/model-behavior-control.ts';
import {
  fetchProviderStream,
  isRawToolProtocolText,
  nativeToolCapabilityKey,
  ProviderRequestError,
  rejectedNativeToolProfiles,
} from '../../providers/providers.ts';
import { journalDuringFailure, startSpan } from '../journal-entries.ts';
import { updateActivity } from '../run.ts';
import type { Attempt, Round, RoundReply } from './attempt.ts';
import { openConversation } from './opening-conversation.ts';
import { refusedVisionNotice } from './visual-input.ts';

const VISION_REFUSAL_STATUSES = [400, 413, 415, 422];
const MAX_REFUSAL_LENGTH = 500;

/** The error by which an attempt hands a visual turn on to a candidate that can see. */
export function isVisionRefusal(error: unknown): boolean {
  return error instanceof ProviderRequestError && /拒绝视觉输入|能力更匹配的备用模型/.test(error.message);
}

export async function requestReply(attempt: Attempt, round: Round): Promise<RoundReply> {
  const { run, provider } = attempt;
  const span = startSpan(run, 'gen_ai.chat', 'client', {
    'gen_ai.system': provider.protocol,
    'gen_ai.request.model': provider.model,
    'quillfen.round': round.number,
    'quillfen.tool_count': round.tools?.length ?? 0,
  });
  const failureAttributes: JsonObject = {};
  try {
    const reply = await streamReply(attempt, round).catch(async (error: unknown) => {
      if (!refusesVisualInput(attempt, round, error)) throw error;
      failureAttributes[
        attempt.visionFailoverAvailable ? 'quillfen.vision_failover' : 'quillfen.vision_text_fallback'
      ] = true;
      await giveUpVision(attempt, error);
      return streamReply(attempt, round);
    });
    span.end('ok', {
      'gen_ai.usage.input_tokens': reply.usage?.inputTokens ?? 0,
      'gen_ai.usage.output_tokens': reply.usage?.outputTokens ?? 0,
      'quillfen.tool_calls': reply.toolCalls.length,
      'quillfen.vision_text_fallback': attempt.visionFallback,
    });
    return withoutRawToolMarkup(attempt, round, reply);
  } catch (error) {
    journalDuringFailure(run, () => span.end(run.signal.aborted ? 'cancelled' : 'error', failureAttributes, error));
    throw error;
  }
}

async function streamReply(attempt: Attempt, round: Round): Promise<RoundReply> {
  const { prepared, signal, budget } = attempt.run;
  budget.beginModelRequest();
  let roundText = '';
  const result = await fetchProviderStream(
    attempt.provider,
    attempt.apiKey,
    {
      history: prepared.history,
      professionalProfile: prepared.professionalProfile,
      ...attempt.conversation,
      tools: attempt.tools.supportsTools ? round.tools : undefined,
      textToolNonce: attempt.textToolNonce,
      toolActionLimit: modelToolActionLimit(attempt.modelBehaviorControl),
      additionalInstructions: round.instructions,
      reasoningEffort: prepared.reasoningEffort,
      verbosity: prepared.verbosity,
      speedMode: prepared.speedMode,
    },
    {
      signal,
      onDelta: (text) => {
        roundText += text;
      },
    },
  );
  return { ...result, draft: result.text || roundText };
}

function refusesVisualInput(attempt: Attempt, round: Round, error: unknown): error is ProviderRequestError {
  const isRefusal = error instanceof ProviderRequestError && VISION_REFUSAL_STATUSES.includes(error.status ?? 0);
  return isRefusal && round.number === 0 && attempt.multimodalEnabled;
}

/** Hands the turn on when another candidate can see; otherwise starts the conversation again as text. */
async function giveUpVision(attempt: Attempt, error: ProviderRequestError): Promise<void> {
  const refusal = errorMessage(error).slice(0, MAX_REFUSAL_LENGTH);
  if (attempt.visionFailoverAvailable) {
    const message = `当前模型/API 拒绝视觉输入，已交由能力更匹配的备用模型继续：${refusal}`;
    throw new ProviderRequestError(message, true, error.status);
  }
  Object.assign(attempt, openConversation(attempt, refusedVisionNotice(refusal)));
  await updateActivity(attempt.run, attempt.run.prepared.activityId, (activity) => {
    activity.detail = `${activity.detail || '已登记附件。'} 当前模型拒绝视觉输入，已明确降级为文本/工具读取。`;
  });
}

/** Tool calls written out as text are never executed or shown, and their model gets the text protocol from now on. */
function withoutRawToolMarkup({ provider }: Attempt, round: Round, reply: RoundReply): RoundReply {
  if (reply.toolCalls.length > 0 || !isRawToolProtocolText(reply.draft)) return reply;
  if (round.tools?.length && provider.toolTransport !== 'text') {
    rejectedNativeToolProfiles.add(nativeToolCapabilityKey(provider));
  }
  return {
    ...reply,
    text: '',
    textToolAssistantText: reply.draft,
    textToolProtocolRejection:
      reply.textToolProtocolRejection ?? '模型返回了未执行的内部工具调用文本，而非有效工具调用。',
  };
}
