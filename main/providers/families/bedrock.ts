/*
 * Builds conversation turns and visual blocks in the message form of the Bedrock Converse API,
 * where `content` is a list of blocks, each keyed by its kind. No `wire` is given, so a client
 * library makes the request. Image and PDF data enter as base64 markers, which keeps the messages
 * storable as JSON until `decodeBase64Marker` puts bytes in their place.
 */
import type { ToolCall } from '../../../contracts/tools.ts';
import { isRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { recordsOf } from '../reply/payload.ts';
import { parsedToolArguments } from '../reply/tool-fragments.ts';
import { base64Marker } from './byte-marker.ts';
import { type ConversationShape, ownItemsOrDraft, type ProviderFamily } from './family.ts';

const textMessage: ConversationShape['textMessage'] = (role, text) => ({ role, content: [{ text }] });

export const bedrockToolUse = ({ id, name, arguments: args }: ToolCall): JsonObject => ({
  toolUse: { toolUseId: id, name, input: parsedToolArguments(args) },
});

/** The service takes only objects as `json`, and no blank text. */
function resultBlock(output: string): JsonObject {
  const value = parseJson(output);
  if (isRecord(value)) return { json: value };
  // Only a JSON string is unwrapped: output `"hi"` goes as hi without its quotes, while `42` keeps
  // its original text.
  const text = typeof value === 'string' ? value : output;
  return { text: text.trim() ? text : '（无输出）' };
}

export const bedrockFamily = {
  conversation: {
    list: 'chatMessages',
    textMessage,
    visualMessage: (blocks, text) => ({ role: 'user', content: [...blocks, { text }] }),
    // The model's own messages win. An empty list counts as none, and only then is a turn taken
    // from `assistantToolMessage` or rebuilt from the calls.
    toolCallTurn: ({ nativeContinuation, assistantToolMessage, toolCalls }) =>
      nativeContinuation?.length
        ? nativeContinuation
        : [assistantToolMessage ?? { role: 'assistant', content: toolCalls.map(bedrockToolUse) }],
    toolResult: ({ id }, output, failed) => ({
      toolResult: { toolUseId: id, content: [resultBlock(output)], status: failed ? 'error' : 'success' },
    }),
    resultsTurn: (content) => ({ role: 'user', content }),
    draftTurn: ownItemsOrDraft(textMessage),
    // Searches from the newest message back and overwrites the first text block of the latest
    // assistant message that has one. The block is changed in place, so `items` must be a copy;
    // without such a block a new turn is appended.
    withFinalText(items, text) {
      const block = items
        .toReversed()
        .flatMap(({ role, content }) => (role === 'assistant' ? recordsOf(content) : []))
        .find((block) => typeof block.text === 'string');
      if (block) block.text = text;
      return block ? items : [...items, textMessage('assistant', text)];
    },
  },
  visual: {
    textBlock: (text) => ({ text }),
    imageBlock: (mimeType, data) => ({
      image: { format: mimeType.replace('image/', ''), source: { bytes: base64Marker(data) } },
    }),
    // The service refuses document names with dots or Han characters.
    pdfBlock: (_name, data, ordinal) => ({
      document: { format: 'pdf', name: `document-${ordinal}`, source: { bytes: base64Marker(data) } },
    }),
  },
} satisfies ProviderFamily;
