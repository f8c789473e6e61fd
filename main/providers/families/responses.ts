/*
 * Maps conversations, tools and replies to the Responses API, in which a turn is a flat list of
 * typed items. A streamed reply and a whole document end in the same conversion, which yields the
 * calls for the host and the items to send back next time. Before each request those items are
 * grouped into replies again, because what may be replayed depends on the other items of the same
 * reply.
 */
import type { AgentToolDefinition, ToolCall } from '../../../contracts/tools.ts';
import { asList, asRecord, asText, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { streamFailure } from '../provider-errors.ts';
import { recordsOf } from '../reply/payload.ts';
import { argumentsText, wholeArguments } from '../reply/tool-fragments.ts';
import { dataUrl, type ProviderFamily, plainMessage, type ReplyReader } from './family.ts';

/** Without `strict: false` the service makes the model fill in every optional argument. */
function responseTools(tools: readonly AgentToolDefinition[]): JsonObject[] {
  return tools.map(({ name, description, parameters }) => ({
    type: 'function',
    name,
    description,
    parameters,
    strict: false,
  }));
}

/**
 * Stream events nest the output under response, while a whole document has it at the top, so both
 * ways of reading can share this.
 */
function responseOutput(frame: JsonObject): JsonObject[] {
  return recordsOf(asRecord(frame.response).output ?? frame.output);
}

/**
 * The id falls back from call_id to the item's own id and then to its place among all items: a
 * call without ids behind one reasoning item becomes call_1. An item without a name in text form
 * yields no call.
 */
function responseToolCalls(items: JsonObject[]): ToolCall[] {
  return items.flatMap(({ type, name, call_id: callId, id, arguments: args }, index) =>
    type === 'function_call' && typeof name === 'string'
      ? [{ id: asText(callId) || asText(id) || `call_${index}`, name, arguments: argumentsText(args) }]
      : [],
  );
}

/**
 * Only the replayed copy goes through wholeArguments. The received item stays as it was, since the
 * host's calls are read from it.
 */
function replayedCall(item: JsonObject): JsonObject {
  return item.type === 'function_call' ? { ...item, arguments: wholeArguments(argumentsText(item.arguments)) } : item;
}

/**
 * Both replay fields hold the same array, so a change made through one shows in the other.
 */
function replyOf(items: JsonObject[]) {
  const replayed = items.map(replayedCall);
  return { toolCalls: responseToolCalls(items), rawOutput: replayed, nativeContinuation: replayed };
}

function createReader(): ReplyReader {
  let items: JsonObject[] = [];
  let completed = false;
  return {
    read(frame, payload) {
      if (frame.type === 'response.failed') throw streamFailure(frame.response);
      if (payload.type === 'response.output_text.delta') return asText(payload.delta);
      const output = responseOutput(frame);
      // A full output replaces the items gathered one by one, so an item that came both ways
      // counts once. An empty output leaves the gathered ones in place: item A followed by a
      // completed event with an empty list still gives A.
      if (output.length) {
        items = output;
        completed = frame.type === 'response.completed';
      } else if (frame.type === 'response.output_item.done' && isRecord(frame.item) && !completed) {
        items.push(frame.item);
      }
      return '';
    },
    finish: (reply) => ({ ...reply, ...replyOf(items) }),
  };
}

const isHostItem = (item: JsonObject) => item.role === 'user' || item.type === 'function_call_output';
const isLostReasoning = (item: JsonObject) => item.type === 'reasoning' && !item.encrypted_content;

/**
 * Nothing is stored at the service, so it refuses reasoning that doesn't carry its own content, and any item of the
 * same reply whose id points back to that reasoning.
 */
function replayableItems(items: JsonObject[]): JsonObject[] {
  // Each host item becomes a turn of its own, and the empty array after it collects what the model
  // says next. The input user, reasoning, call, output becomes [], [user], [reasoning, call],
  // [output], [], and the empty turns vanish when flattened.
  const turns: JsonObject[][] = [[]];
  for (const item of items) {
    if (isHostItem(item)) turns.push([item], []);
    else turns.at(-1)?.push(item);
  }
  // One lost reasoning item costs all others in its turn their id. Their call_id stays, so results
  // still find their calls.
  return turns.flatMap((turn) =>
    turn.some(isLostReasoning)
      ? turn.filter((item) => !isLostReasoning(item)).map(({ id: _id, ...rest }) => rest)
      : turn,
  );
}

/**
 * Changes the given messages in place and returns the same array when a text part exists;
 * otherwise it returns a new array with a message at the end.
 */
function withFinalText(items: JsonObject[], text: string): JsonObject[] {
  const messages = items.filter((item) => item.type === 'message');
  for (const message of messages) Object.assign(message, { role: 'assistant', content: asList(message.content) });
  const first = messages
    .flatMap((message) => recordsOf(message.content))
    .find((part) => part.type === 'output_text' || part.type === 'text');
  if (first) {
    first.text = text;
    return items;
  }
  const content = [{ type: 'output_text', text, annotations: [] }];
  return [...items, { type: 'message', role: 'assistant', status: 'completed', content }];
}

const textBlock = (text: string) => ({ type: 'input_text', text });

export const responsesFamily = {
  conversation: {
    list: 'responseInput',
    textMessage: plainMessage,
    visualMessage: (blocks, text) => ({ role: 'user', content: [...blocks, textBlock(text)] }),
    toolCallTurn: ({ rawOutput, toolCalls }) =>
      rawOutput?.length
        ? rawOutput
        : toolCalls.map(({ id, ...call }) => ({ type: 'function_call', call_id: id, ...call })),
    toolResult: ({ id }, output) => ({ type: 'function_call_output', call_id: id, output }),
    draftTurn: withFinalText,
    withFinalText,
  },
  visual: {
    textBlock,
    imageBlock: (mimeType, base64, detail) => ({ type: 'input_image', image_url: dataUrl(mimeType, base64), detail }),
    pdfBlock: (filename, base64) => ({
      type: 'input_file',
      filename,
      file_data: dataUrl('application/pdf', base64),
      detail: 'high',
    }),
  },
  wire: {
    url: ({ baseUrl }) => `${baseUrl}/responses`,
    keyMode: 'bearer',
    hasPriorityTier: true,
    body: ({ model }, instructions, items) => ({
      model,
      instructions,
      input: replayableItems(items),
      stream: true,
      store: false,
    }),
    // A limit of 0 or 1 turns parallel calls off.
    toolFields: (tools, actionLimit) => ({
      tools: responseTools(tools),
      tool_choice: 'auto',
      parallel_tool_calls: actionLimit > 1,
    }),
    systemFields: (instructions) => ({ instructions }),
    pieceType: 'response.output_text.delta',
    createReader,
    readDocument: (document) => replyOf(responseOutput(document)),
  },
} satisfies ProviderFamily;
