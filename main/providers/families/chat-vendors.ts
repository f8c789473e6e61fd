// Compatible services disagree about what an earlier turn may look like. The conversation stays as it is; only the
// request is adapted.

import { createHash } from 'node:crypto';
import type { ProviderConfig } from '../../../contracts/settings.ts';
import { asText, type JsonObject } from '../../../contracts/values.ts';
import { recordsOf } from '../reply/payload.ts';
import { isVendor } from '../vendors.ts';

const MISTRAL_CALL_ID = /^[A-Za-z0-9]{9}$/;

export function demandsReasoningEcho(provider: ProviderConfig): boolean {
  return isVendor(provider, 'deepseek') || isVendor(provider, 'moonshot');
}

/**
 * Each message with tool calls gets a `reasoning_content` member, even when none was stored for
 * it; other messages pass unchanged.
 */
function withReasoningEcho(messages: JsonObject[]): JsonObject[] {
  return messages.map((message) =>
    message.tool_calls ? { ...message, reasoning_content: asText(message.reasoning_content) } : message,
  );
}

export function withoutReasoningEcho(messages: JsonObject[]): JsonObject[] {
  return messages.map(({ reasoning_content: _content, reasoning: _reasoning, ...message }) => message);
}

/**
 * Hashing is deterministic, so a call and its result, converted separately, still carry the same
 * id. `call_0` has six characters and an underscore, so it becomes the first nine hex digits of
 * its SHA-256, which fit the pattern.
 */
function mistralCallId(value: unknown): string {
  const id = asText(value);
  return MISTRAL_CALL_ID.test(id) ? id : createHash('sha256').update(id).digest('hex').slice(0, 9);
}

/** Mistral takes only ids of its own form, and no user message directly after a tool result. */
function forMistral(messages: JsonObject[]): JsonObject[] {
  return messages.flatMap<JsonObject>((message, position) => {
    if (message.role === 'tool') return { ...message, tool_call_id: mistralCallId(message.tool_call_id) };
    if (message.tool_calls) {
      // A call without an id gets the same `call_` and position that `chatToolCalls` gives it, so
      // it hashes to the id its tool result refers to.
      const calls = recordsOf(message.tool_calls).map((call, index) => ({
        ...call,
        id: mistralCallId(asText(call.id) || `call_${index}`),
      }));
      return { ...message, tool_calls: calls };
    }
    // Looks at the original list, not the output: tool, tool, user becomes tool, tool, assistant,
    // user, with one filler before the user message.
    const followsResult = message.role === 'user' && messages[position - 1]?.role === 'tool';
    return followsResult ? [{ role: 'assistant', content: '已收到工具结果。' }, message] : message;
  });
}

export function messagesForVendor(provider: ProviderConfig, messages: JsonObject[]): JsonObject[] {
  if (demandsReasoningEcho(provider)) return withReasoningEcho(messages);
  if (isVendor(provider, 'groq')) return withoutReasoningEcho(messages);
  // Reasoning is stripped before the ids are adapted; a vendor not named here gets the list as it
  // is.
  return isVendor(provider, 'mistral') ? forMistral(withoutReasoningEcho(messages)) : messages;
}
