/*
 * Speaks Google's `generateContent` format, where a turn is a content with a role and a list of
 * parts. Replies are kept as the parts that arrived, so that signatures return with the calls, and
 * plain tool calls are derived from them for the rest of the program. The stored contents go
 * through `sentContents` on their way into a request, which drops empty parts without touching the
 * conversation. Tool schemas are left to `googleTools`.
 */
import type { ToolCall } from '../../../contracts/tools.ts';
import { asRecord, asText, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { streamFailure } from '../provider-errors.ts';
import { firstCandidateContent, joinedAnswer, recordsOf } from '../reply/payload.ts';
import { parsedToolArguments } from '../reply/tool-fragments.ts';
import type { ReplyEnding } from '../stream-types.ts';
import { type ConversationShape, ownItemsOrDraft, type ProviderFamily, type ReplyReader } from './family.ts';
import { googleTools } from './google-schema.ts';

/**
 * Marks ids made up here for calls that came without one; `googleToolCalls` writes the prefix and
 * `serviceId` recognises it, so both must use the same value.
 */
const OWN_ID_PREFIX = 'google_call_';

/** The service takes back only the ids that it gave. */
const serviceId = (id: string) => (id.startsWith(OWN_ID_PREFIX) ? {} : { id });

/** Arguments arrive whole or, when the output limit cut the last call, not at all. */
function googleToolCalls(content: JsonObject, ending?: ReplyEnding): ToolCall[] {
  // `index` counts all parts, not only calls: a text followed by a call without an id gives
  // `google_call_1`.
  return recordsOf(content.parts).flatMap((part, index, parts) => {
    const { id, name, args } = asRecord(part.functionCall);
    if (!asText(name)) return [];
    // A complete call may lack `args` simply because it needs none, and then becomes `{}`. Only
    // the last part of a reply that hit the output limit is taken as cut, and its empty arguments
    // keep it distinct from such a call.
    const isCutOff = ending === 'output-limit' && index === parts.length - 1 && args === undefined;
    const argumentsText = isCutOff ? '' : JSON.stringify(args ?? {});
    return [{ id: asText(id) || OWN_ID_PREFIX + index, name: asText(name), arguments: argumentsText }];
  });
}

const replyOf = (content: JsonObject, ending?: ReplyEnding) => ({
  toolCalls: googleToolCalls(content, ending),
  googleContent: content,
  nativeContinuation: [content],
});

/** Newer models end their tool calls with an empty text, and the service then refuses to take it back. */
const hasContent = ({ text, thought: _thought, ...more }: JsonObject) => text !== '' || Object.keys(more).length > 0;

/**
 * Filters again although the stream reader already did, since `readDocument` keeps parts as
 * received. A content left without parts is dropped entirely.
 */
function sentContents(contents: JsonObject[]): JsonObject[] {
  return contents
    .map((content) => ({ ...content, parts: recordsOf(content.parts).filter(hasContent) }))
    .filter(({ parts }) => parts.length > 0);
}

function createReader(): ReplyReader {
  // Parts are kept as they came: the service refuses a call that returns without its thought signature.
  const parts: JsonObject[] = [];
  // Stands until a frame names a role, and again for frames that name none.
  let role = 'model';
  return {
    read(frame, payload) {
      if (frame.error) throw streamFailure(frame);
      const content = firstCandidateContent(payload);
      role = asText(content.role) || role;
      // All parts with content are stored, thoughts and calls included, whereas the return value
      // is only the answer text for display.
      parts.push(...recordsOf(content.parts).filter(hasContent));
      return joinedAnswer(content.parts);
    },
    finish: (reply) => ({ ...reply, ...replyOf({ role, parts }, reply.ending) }),
  };
}

const textMessage: ConversationShape['textMessage'] = (role, text) => ({
  role: role === 'assistant' ? 'model' : 'user',
  parts: [{ text }],
});

/**
 * Thoughts also carry `text`, so the flag has to be checked, or the final text could overwrite a
 * thought.
 */
const hasText = (part: JsonObject) => typeof part.text === 'string' && part.thought !== true;

/** An answer arrives as many text parts. The first takes the whole text; another stays only for its signature. */
function withFinalText(items: JsonObject[], text: string): JsonObject[] {
  // Picks the newest model turn with answer text; a turn of calls and thoughts alone doesn't
  // count. The turn found is changed in place, which relies on `items` being a copy.
  const answer = items.findLast(({ role, parts }) => role === 'model' && recordsOf(parts).some(hasText));
  if (!answer) return [...items, textMessage('assistant', text)];
  const parts = recordsOf(answer.parts);
  const first = parts.find(hasText);
  // With parts "Hel", "lo" and a signed "!", the first becomes the final text, the second goes,
  // and the third stays as empty text with its signature. That last one still passes `hasContent`
  // when sent, because it has a member besides `text`.
  answer.parts = parts.flatMap((part) => {
    if (part === first) return { ...part, text };
    if (!hasText(part)) return part;
    return part.thoughtSignature ? { ...part, text: '' } : [];
  });
  return items;
}

const functionCall = ({ id, name, arguments: args }: ToolCall) => ({
  functionCall: { ...serviceId(id), name, args: parsedToolArguments(args) },
});
const inlineData = (mimeType: string, data: string) => ({ inlineData: { mimeType, data } });
/**
 * Serves both the first body and later changes of the system text, so a change replaces the whole
 * instruction and leaves `contents` alone.
 */
const systemFields = (text: string) => ({ systemInstruction: { parts: [{ text }] } });

export const googleFamily = {
  conversation: {
    list: 'googleContents',
    textMessage,
    visualMessage: (blocks, text) => ({ role: 'user', parts: [...blocks, { text }] }),
    toolCallTurn: ({ googleContent, toolCalls }) => [
      googleContent ?? { role: 'model', parts: toolCalls.map(functionCall) },
    ],
    toolResult({ id, name }, output) {
      // Compared with undefined rather than tested for truth, so the outputs `0`, `false` and
      // `null` go as JSON values; text that doesn't parse goes as it is.
      const value = parseJson(output);
      return {
        functionResponse: { ...serviceId(id), name, response: { result: value === undefined ? output : value } },
      };
    },
    // The results of a round share one user turn, as parts in the order given.
    resultsTurn: (parts) => ({ role: 'user', parts }),
    draftTurn: ownItemsOrDraft(textMessage),
    withFinalText,
  },
  visual: {
    textBlock: (text) => ({ text }),
    imageBlock: inlineData,
    pdfBlock: (_name, data) => inlineData('application/pdf', data),
  },
  wire: {
    // `alt=sse` asks for server-sent events; without it the service streams one long JSON array.
    url: ({ baseUrl, model }) => `${baseUrl}/models/${model}:streamGenerateContent?alt=sse`,
    keyMode: 'x-goog-api-key',
    body: (_provider, system, contents) => ({ ...systemFields(system), contents: sentContents(contents) }),
    toolFields: (tools) => ({ tools: googleTools(tools), toolConfig: { functionCallingConfig: { mode: 'AUTO' } } }),
    systemFields,
    createReader,
    // The default role comes first in the spread, so a role in the received content overrides it.
    readDocument: (_document, payload) => replyOf({ role: 'model', ...firstCandidateContent(payload) }),
  },
} satisfies ProviderFamily;
