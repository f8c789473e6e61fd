// Why a reply ended, where its reader has to know: each family says it in its own place and words.

import type { ToolCall } from '../../../contracts/tools.ts';
import { isRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import type { DecodedReply, ReplyEnding } from '../stream-types.ts';
import { firstCandidate, firstChoice } from './payload.ts';

const ENDINGS = new Map<unknown, ReplyEnding>([
  ['length', 'output-limit'],
  ['max_tokens', 'output-limit'],
  ['max_output_tokens', 'output-limit'],
  ['refusal', 'refused'],
  ['content_filter', 'refused'],
  ['content_filtered', 'refused'],
  ['guardrail_intervened', 'refused'],
  ['safety', 'refused'],
  ['prohibited_content', 'refused'],
]);

export function endingForReason(reason: unknown): ReplyEnding | undefined {
  return typeof reason === 'string' ? ENDINGS.get(reason.toLowerCase()) : undefined;
}

/** Reads a stream frame or a whole document. Nearly every frame is a piece of text, and leaves at one of the first lines. */
export function endingFromPayload(payload: JsonObject): ReplyEnding | undefined {
  const { choices, delta } = payload;
  if (choices) return endingForReason(firstChoice(payload).finish_reason);
  if (typeof delta === 'string') return undefined;
  if (isRecord(delta)) return endingForReason(delta.stop_reason ?? delta.finish_reason);
  const { incomplete_details: incomplete, promptFeedback } = payload;
  if (isRecord(incomplete)) return endingForReason(incomplete.reason) ?? 'output-limit';
  if (isRecord(promptFeedback) && promptFeedback.blockReason) return 'refused';
  const { stop_reason: stopReason, finish_reason: finishReason, done_reason: doneReason } = payload;
  return endingForReason(stopReason ?? finishReason ?? doneReason ?? firstCandidate(payload).finishReason);
}

/** The output limit cut this call in the middle of its arguments: it must not run. */
export function isCutOff({ ending }: Pick<DecodedReply, 'ending'>, call: Pick<ToolCall, 'arguments'>): boolean {
  return ending === 'output-limit' && !isRecord(parseJson(call.arguments));
}
