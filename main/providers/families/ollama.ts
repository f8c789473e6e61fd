/*
 * Speaks Ollama's own chat endpoint by replacing parts of the shared chat family. While frames
 * arrive, the reader gathers calls, reasoning and thinking in its closure and hands back the
 * visible text of each frame. Its finish step builds from them the assistant message that
 * toolCallTurn later puts before the tool results. If a turn holds no such message, the same
 * builder makes one from its text and calls alone.
 */
import type { ToolCall } from '../../../contracts/tools.ts';
import { asRecord, asText, type JsonObject } from '../../../contracts/values.ts';
import { streamFailure } from '../provider-errors.ts';
import { recordsOf } from '../reply/payload.ts';
import { parsedToolArguments, ToolFragments } from '../reply/tool-fragments.ts';
import { chatFamily, reasoningOf, singleMessageWire } from './chat.ts';
import { type ProviderFamily, type ReplyReader, typedText } from './family.ts';
import { ollamaContext, withContextSize } from './ollama-context.ts';

/** The server takes the arguments of earlier calls only as objects. */
function toolMessage(text: string, calls: ToolCall[], thoughts: JsonObject = {}): JsonObject {
  // The index is the position in the list, and the call's id is not sent: toolResult names the
  // tool instead.
  const toolCalls = calls.map((call, index) => ({
    type: 'function',
    function: { index, name: call.name, arguments: parsedToolArguments(call.arguments) },
  }));
  return { role: 'assistant', content: text || null, ...thoughts, tool_calls: toolCalls };
}

function createReader(): ReplyReader {
  const calls = new ToolFragments();
  let reasoning = '';
  let thinking = '';
  return {
    read(frame, payload) {
      // An error can also arrive inside a stream that began well, so it has to end the read here.
      if (frame.error) throw streamFailure(frame);
      const message = asRecord(payload.message);
      reasoning += reasoningOf(message);
      thinking += asText(message.thinking);
      // Each element is a whole call, whatever index it names.
      for (const call of recordsOf(message.tool_calls)) calls.add(calls.count, call);
      return asText(message.content);
    },
    finish(reply) {
      const toolCalls = calls.toolCalls(reply.ending);
      // Without calls, the reasoning gathered so far goes no further than this reader.
      if (!toolCalls.length) return { ...reply, toolCalls };
      // An empty string spreads to nothing, so a field appears only if the model wrote something
      // under it.
      const thoughts = { ...(reasoning && { reasoning_content: reasoning }), ...(thinking && { thinking }) };
      return { ...reply, toolCalls, assistantToolMessage: toolMessage(reply.text, toolCalls, thoughts) };
    },
  };
}

export const ollamaFamily = {
  conversation: {
    ...chatFamily.conversation,
    visualMessage(blocks, content) {
      const images = blocks.flatMap(({ type, data }) =>
        type === 'ollama_image' && typeof data === 'string' ? [data] : [],
      );
      return { role: 'user', content, ...(images.length > 0 && { images }) };
    },
    toolCallTurn: ({ assistantToolMessage, text, toolCalls }) => [assistantToolMessage ?? toolMessage(text, toolCalls)],
    toolResult: ({ name }, content) => ({ role: 'tool', tool_name: name, content }),
  },
  visual: {
    textBlock: typedText,
    imageBlock: (_mimeType, data) => ({ type: 'ollama_image', data }),
  },
  wire: {
    ...singleMessageWire,
    // A base that ends in /v1 loses that suffix first: both base and base/v1 lead to
    // base/api/chat.
    url: ({ baseUrl }) => `${baseUrl.replace(/\/v1$/i, '')}/api/chat`,
    keyMode: 'none',
    streamsJsonLines: true,
    withLimits: withContextSize,
    context: ollamaContext,
    createReader,
  },
} satisfies ProviderFamily;
