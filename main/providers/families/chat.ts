// Chat completions, and what the families that derive from them share.

import { normalizeProviderBaseUrl } from '../../../contracts/providers.ts';
import type { ProviderConfig } from '../../../contracts/settings.ts';
import type { AgentToolDefinition, ToolCall } from '../../../contracts/tools.ts';
import { asRecord, asText, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { streamFailure } from '../provider-errors.ts';
import { firstChoice, indexOf, joinedText, recordsOf } from '../reply/payload.ts';
import { argumentsText, ToolFragments, wholeArguments } from '../reply/tool-fragments.ts';
import { messagesForVendor } from './chat-vendors.ts';
import { dataUrl, type HttpWire, type ProviderFamily, plainMessage, type ReplyReader, typedText } from './family.ts';

function chatTools(tools: readonly AgentToolDefinition[]): JsonObject[] {
  return tools.map(({ name, description, parameters }) => ({
    type: 'function',
    function: { name, description, parameters },
  }));
}

function chatBody({ model }: ProviderConfig, system: string, messages: JsonObject[]): JsonObject {
  return { model, messages: [{ role: 'system', content: system }, ...messages], stream: true };
}

/**
 * Replaces the first system message in place and keeps its other members, or puts a new one in
 * front when there is none. `with` and the spread both build a new list, so `body` itself stays
 * unchanged.
 */
const chatSystemFields: HttpWire['systemFields'] = (content, body) => {
  const messages = recordsOf(body.messages);
  const position = messages.findIndex(({ role }) => role === 'system');
  const system = { ...messages[position], role: 'system', content };
  return { messages: position < 0 ? [system, ...messages] : messages.with(position, system) };
};

export function echoedToolCalls(calls: ToolCall[]): JsonObject[] {
  return calls.map(({ id, name, arguments: args }) => ({
    id,
    type: 'function',
    function: { name, arguments: wholeArguments(args) },
  }));
}

/**
 * Calls without a name are dropped, but `index` still counts them: if the first of two is dropped,
 * the second without an id becomes `call_1`.
 */
function chatToolCalls(message: JsonObject): ToolCall[] {
  return recordsOf(message.tool_calls).flatMap((call, index) => {
    const { name, arguments: args } = asRecord(call.function);
    const id = asText(call.id) || `call_${index}`;
    return asText(name) ? [{ id, name: asText(name), arguments: argumentsText(args) }] : [];
  });
}

/**
 * The received message itself is kept for the next request, so members that this code doesn't know
 * go back with it. It is set only when at least one named call was found.
 */
function readChatMessage(received: unknown): ReturnType<HttpWire['readDocument']> {
  const message = asRecord(received);
  const toolCalls = chatToolCalls(message);
  return { toolCalls, assistantToolMessage: toolCalls.length ? message : undefined };
}

/**
 * A string in `reasoning_content` takes precedence even when it is empty; `reasoning` is the
 * fallback for services that use that name.
 */
export function reasoningOf(delta: JsonObject): string {
  return typeof delta.reasoning_content === 'string' ? delta.reasoning_content : asText(delta.reasoning);
}

function deltaText({ content }: JsonObject): string {
  return Array.isArray(content) ? joinedText(content) : asText(content);
}

/**
 * Holds the state of a single reply, so every stream needs a reader of its own. `read` returns the
 * visible text at once and gathers reasoning, thinking and call fragments on the side; `finish`
 * turns these into the message that must precede the tool results.
 */
function createReader(): ReplyReader {
  const fragments = new ToolFragments();
  let reasoning = '';
  let thinking = '';
  return {
    read(frame, payload) {
      if (frame.error) throw streamFailure(frame);
      const { delta } = firstChoice(payload);
      // Frames without a delta, such as one that only reports usage, add no text.
      if (!isRecord(delta)) return '';
      reasoning += reasoningOf(delta);
      // Thinking that comes as content parts is kept apart from `reasoning_content`, because
      // `finish` has to return each in the form in which it arrived.
      if (Array.isArray(delta.content))
        for (const part of recordsOf(delta.content))
          if (part.type === 'thinking') thinking += joinedText(part.thinking);
      // The name and arguments of a call can be spread over many frames; the index says which call
      // a fragment extends, also when several calls interleave.
      if (delta.tool_calls) for (const call of recordsOf(delta.tool_calls)) fragments.add(indexOf(call.index), call);
      return deltaText(delta);
    },
    finish(reply) {
      const toolCalls = fragments.toolCalls(reply.ending);
      // Without calls no assistant message is built, and the reasoning gathered so far is left out
      // of the result.
      if (!toolCalls.length) return { ...reply, toolCalls };
      const { text } = reply;
      // Thinking goes before the text, and an empty text gets no part: thinking "a" with no text
      // gives a single part.
      const parts = [{ type: 'thinking', thinking: [typedText(thinking)] }, ...(text ? [typedText(text)] : [])];
      // `content` has three forms: the list of parts when there was thinking, otherwise the plain
      // text, or null when the model sent nothing but calls.
      const assistantToolMessage = {
        role: 'assistant',
        content: thinking ? parts : text || null,
        ...(reasoning && { reasoning_content: reasoning }),
        tool_calls: echoedToolCalls(toolCalls),
      };
      return { ...reply, toolCalls, assistantToolMessage };
    },
  };
}

/** The chat request without a tool choice, answered by a single message. */
export const singleMessageWire = {
  body: chatBody,
  toolFields: (tools) => ({ tools: chatTools(tools) }),
  systemFields: chatSystemFields,
  readDocument: (_document, payload) => readChatMessage(payload.message),
} satisfies Partial<HttpWire>;

export const chatFamily = {
  conversation: {
    list: 'chatMessages',
    textMessage: plainMessage,
    visualMessage: (blocks, text) => ({ role: 'user', content: [...blocks, typedText(text)] }),
    // The message from the reader or document is preferred, as it may carry reasoning; the rebuilt
    // one has only text and calls.
    toolCallTurn: ({ assistantToolMessage, text, toolCalls }) => [
      assistantToolMessage ?? { role: 'assistant', content: text || null, tool_calls: echoedToolCalls(toolCalls) },
    ],
    toolResult: ({ id }, content) => ({ role: 'tool', tool_call_id: id, content }),
    // The model's own items are ignored here, so an audit sees the draft as one plain message.
    draftTurn: (_items, draft) => [plainMessage('assistant', draft)],
  },
  visual: {
    textBlock: typedText,
    imageBlock: (mimeType, base64, detail) => ({
      type: 'image_url',
      image_url: { url: dataUrl(mimeType, base64), detail },
    }),
  },
  wire: {
    url: ({ baseUrl }) => `${normalizeProviderBaseUrl(baseUrl)}/chat/completions`,
    keyMode: 'bearer',
    hasPriorityTier: true,
    // Vendor rules are applied to the outgoing list only. `singleMessageWire` uses `chatBody`
    // directly and so skips them.
    body: (provider, system, messages) => chatBody(provider, system, messagesForVendor(provider, messages)),
    toolFields: (tools) => ({ tools: chatTools(tools), tool_choice: 'auto' }),
    systemFields: chatSystemFields,
    createReader,
    // Here the message sits inside the first choice, whereas `singleMessageWire` finds it directly
    // on the payload.
    readDocument: (_document, payload) => readChatMessage(firstChoice(payload).message),
  },
} satisfies ProviderFamily;
