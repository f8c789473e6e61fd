// How each API family puts a scripted answer on the wire.

import { EventStreamCodec } from '@smithy/eventstream-codec';
import { asText, type JsonObject, parseJson } from '../../contracts/values.ts';

/**
 * Turns one scripted answer into the stream that a model API of the given family would send. The
 * model service looks up a wire by family, has it build a list of plain JSON frames, and then
 * encodes and writes these one at a time, with the trailer last. Frames stay unencoded until then,
 * so the service can still swap the last one for an error, hold it back or drop the second half.
 * The builders keep no state, so the same answer gives the same frames.
 */
export type WireFamily = 'chat' | 'responses' | 'anthropic' | 'google' | 'ollama' | 'cohere' | 'bedrock';

export interface WireAnswer {
  /**
   * The text in streaming order; joined, the pieces give the whole reply. The service cuts a plain
   * string into runs of 16, so 40 characters arrive as 16, 16 and 8, and an empty text gives an
   * empty list.
   */
  pieces: string[];
  reasoning?: string;
  /**
   * `arguments` is raw text that need not be valid JSON. Most families stream it untouched, while
   * google and ollama parse it first because they send arguments as an object.
   */
  calls: { id: string; name: string; arguments: string }[];
  /** Why the reply ends, where it isn't simply complete. */
  ending?: 'output-limit' | 'refused';
  inputTokens: number;
  outputTokens: number;
}

interface Wire {
  contentType: string;
  /**
   * The last frame has to be the one that closes the reply, because the service replaces it with
   * the error frame or holds it back by position. The list must not be empty either, since
   * replacing the last item of an empty list throws.
   */
  frames(answer: WireAnswer): JsonObject[];
  /**
   * Takes the place of the last frame, so the content frames before it have already reached the
   * client when the failure shows up.
   */
  errorFrame(message: string): JsonObject;
  encode(frame: JsonObject): string | Uint8Array;
  /** Written after the last frame. */
  trailer?: string;
}

/**
 * Splits call arguments in two so that a client has to join fragments before parsing. `{"a":1}`
 * has 7 characters and becomes `{"a` and `":1}`; an empty text still gives two empty pieces.
 */
const halves = (text: string) => [text.slice(0, text.length >> 1), text.slice(text.length >> 1)];
/** The family's own word for how the reply ended. */
const endingWord = ({ ending }: WireAnswer, complete: string, cut: string, refused: string) =>
  ending ? { 'output-limit': cut, refused }[ending] : complete;
/**
 * Spreads optional frames into a list. The items are built before the condition is checked, so
 * building them must work even when the condition is falsy.
 */
const when = <Item>(condition: unknown, items: Item[]) => (condition ? items : []);

const serverSentEvents = {
  contentType: 'text/event-stream; charset=utf-8',
  // The `event:` line appears just for frames with a `type`, so chat and google frames go out as
  // bare `data:` lines. The blank line at the end closes the event.
  encode: (frame: JsonObject) =>
    `${frame.type ? `event: ${asText(frame.type)}\n` : ''}data: ${JSON.stringify(frame)}\n\n`,
};

const chat: Wire = {
  ...serverSentEvents,
  trailer: 'data: [DONE]\n\n',
  errorFrame: (message) => ({ error: { message, code: 500 } }),
  // A call opens with its id, name and empty arguments; the fragments after it carry nothing but
  // the call's `index`, which is how a client matches them. The finish reason comes before the
  // usage chunk, so a stream error, which replaces the usage chunk, arrives after the finish
  // reason.
  frames(answer) {
    const { pieces, reasoning, calls, inputTokens, outputTokens } = answer;
    const chunk = (delta: JsonObject, finishReason: string | null = null) => ({
      object: 'chat.completion.chunk',
      choices: [{ index: 0, delta, finish_reason: finishReason }],
    });
    return [
      ...when(reasoning, [chunk({ reasoning_content: reasoning })]),
      ...pieces.map((content) => chunk({ content })),
      ...calls.flatMap((call, index) => [
        chunk({ tool_calls: [{ index, id: call.id, type: 'function', function: { name: call.name, arguments: '' } }] }),
        ...halves(call.arguments).map((piece) => chunk({ tool_calls: [{ index, function: { arguments: piece } }] })),
      ]),
      chunk({}, endingWord(answer, calls.length ? 'tool_calls' : 'stop', 'length', 'content_filter')),
      { choices: [], usage: { prompt_tokens: inputTokens, completion_tokens: outputTokens } },
    ];
  },
};

const responses: Wire = {
  ...serverSentEvents,
  errorFrame: (message) => ({ type: 'response.failed', response: { status: 'failed', error: { message } } }),
  // The finished items are built once and sent twice: singly as `output_item.done`, then together
  // in the closing response. Text also streams as deltas beforehand, but call arguments arrive
  // whole.
  frames(answer) {
    const { pieces, reasoning, calls, inputTokens, outputTokens } = answer;
    const content = [{ type: 'output_text', text: pieces.join(''), annotations: [] }];
    const output = [
      ...when(reasoning, [{ type: 'reasoning', id: 'rs_1', summary: [], encrypted_content: reasoning }]),
      ...when(pieces.length, [{ type: 'message', id: 'msg_1', role: 'assistant', status: 'completed', content }]),
      ...calls.map(({ id, ...call }) => ({ type: 'function_call', id: `fc_${id}`, call_id: id, ...call })),
    ];
    const usage = { input_tokens: inputTokens, output_tokens: outputTokens };
    // The empty word for a complete reply never reaches the wire, as `reason` is read only when
    // `ending` is set.
    const reason = endingWord(answer, '', 'max_output_tokens', 'content_filter');
    return [
      ...pieces.map((delta) => ({ type: 'response.output_text.delta', delta })),
      ...output.map((item) => ({ type: 'response.output_item.done', item })),
      answer.ending
        ? { type: 'response.incomplete', response: { output, usage, incomplete_details: { reason } } }
        : { type: 'response.completed', response: { output, usage, incomplete_details: null } },
    ];
  },
};

const anthropic: Wire = {
  ...serverSentEvents,
  errorFrame: (message) => ({ type: 'error', error: { type: 'overloaded_error', message } }),
  frames(answer) {
    const { pieces, reasoning, calls, inputTokens, outputTokens } = answer;
    const stopReason = endingWord(answer, calls.length ? 'tool_use' : 'end_turn', 'max_tokens', 'refusal');
    // Wraps deltas in the start and stop events of one content block. Block numbers are fixed by
    // kind: 0 for thinking, 1 for text, and 2 upwards for calls, so a reply without reasoning
    // begins at 1.
    const block = (index: number, start: JsonObject, deltas: JsonObject[]) => [
      { type: 'content_block_start', index, content_block: start },
      ...deltas.map((delta) => ({ type: 'content_block_delta', index, delta })),
      { type: 'content_block_stop', index },
    ];
    const thinking = [
      { type: 'thinking_delta', thinking: reasoning },
      { type: 'signature_delta', signature: 'signed' },
    ];
    const texts = pieces.map((text) => ({ type: 'text_delta', text }));
    return [
      { type: 'message_start', message: { content: [], usage: { input_tokens: inputTokens, output_tokens: 1 } } },
      ...when(reasoning, block(0, { type: 'thinking', thinking: '' }, thinking)),
      ...when(pieces.length, block(1, { type: 'text', text: '' }, texts)),
      ...calls.flatMap((call, index) =>
        block(
          index + 2,
          { type: 'tool_use', id: call.id, name: call.name, input: {} },
          halves(call.arguments).map((piece) => ({ type: 'input_json_delta', partial_json: piece })),
        ),
      ),
      { type: 'message_delta', delta: { stop_reason: stopReason }, usage: { output_tokens: outputTokens } },
      { type: 'message_stop' },
    ];
  },
};

const google: Wire = {
  ...serverSentEvents,
  errorFrame: (message) => ({ error: { code: 503, message } }),
  // Reasoning travels only as the `thoughtSignature` on calls; without calls it is not sent, and
  // when undefined the field vanishes in the JSON. The finish reason is `STOP` for a complete
  // reply even if it contains calls.
  frames(answer) {
    const { pieces, reasoning, calls, inputTokens, outputTokens } = answer;
    const chunk = (part: JsonObject) => ({ candidates: [{ content: { role: 'model', parts: [part] } }] });
    return [
      ...pieces.map((text) => chunk({ text })),
      ...calls.map((call) =>
        chunk({ functionCall: { name: call.name, args: parseJson(call.arguments) }, thoughtSignature: reasoning }),
      ),
      {
        // The newer models end even their tool calls with an empty text.
        candidates: [
          {
            content: { role: 'model', parts: [{ text: '' }] },
            finishReason: endingWord(answer, 'STOP', 'MAX_TOKENS', 'SAFETY'),
          },
        ],
        usageMetadata: { promptTokenCount: inputTokens, candidatesTokenCount: outputTokens },
      },
    ];
  },
};

const ollama: Wire = {
  contentType: 'application/x-ndjson',
  // One JSON object per line. Line breaks inside strings are escaped by `JSON.stringify`, so the
  // newline at the end is the sole separator.
  encode: (frame) => `${JSON.stringify(frame)}\n`,
  errorFrame: (error) => ({ error }),
  frames(answer) {
    const { pieces, reasoning, calls, inputTokens, outputTokens } = answer;
    const counts = { prompt_eval_count: inputTokens, eval_count: outputTokens };
    // Every line starts out with empty content and `done: false`; the closing frame spreads the
    // same shape and then overrides `done`, so the order of its fields matters.
    const line = (fields: JsonObject) => ({ message: { role: 'assistant', content: '', ...fields }, done: false });
    return [
      ...when(reasoning, [line({ thinking: reasoning })]),
      ...pieces.map((content) => line({ content })),
      ...calls.map((call, index) =>
        line({ tool_calls: [{ function: { index, name: call.name, arguments: parseJson(call.arguments) } }] }),
      ),
      { ...line({}), done: true, done_reason: endingWord(answer, 'stop', 'length', 'stop'), ...counts },
    ];
  },
};

const cohere: Wire = {
  ...serverSentEvents,
  errorFrame: (error) => ({ type: 'message-end', delta: { finish_reason: 'ERROR', error } }),
  frames(answer) {
    const { pieces, reasoning, calls, inputTokens, outputTokens } = answer;
    // A refusal ends with the same word as a complete reply here, as it does for ollama, so a
    // client can't tell the two apart by the finish reason.
    const reason = endingWord(answer, 'COMPLETE', 'MAX_TOKENS', 'COMPLETE');
    // Content uses index 0 for thinking and 1 for text, while tool calls count from 0 on their
    // own. The event type is therefore needed to tell what an index refers to.
    const event = (type: string, index: number, message: JsonObject) => ({ type, index, delta: { message } });
    const tokens = { input_tokens: inputTokens, output_tokens: outputTokens };
    return [
      ...when(reasoning, [event('content-delta', 0, { content: { thinking: reasoning } })]),
      ...pieces.map((text) => event('content-delta', 1, { content: { text } })),
      ...calls.flatMap((call, index) => [
        event('tool-call-start', index, { tool_calls: { id: call.id, function: { name: call.name, arguments: '' } } }),
        ...halves(call.arguments).map((piece) =>
          event('tool-call-delta', index, { tool_calls: { function: { arguments: piece } } }),
        ),
      ]),
      { type: 'message-end', delta: { finish_reason: reason, usage: { tokens } } },
    ];
  },
};

/**
 * The codec takes its two converters in this order: bytes to text, then text to bytes.
 */
const eventStream = new EventStreamCodec(
  (bytes) => Buffer.from(bytes).toString(),
  (text) => Buffer.from(text),
);

const bedrock: Wire = {
  contentType: 'application/vnd.amazon.eventstream',
  errorFrame: (message) => ({ throttlingException: { message } }),
  // A frame must have exactly one meaningful key: the first key becomes the event name in the
  // headers and its value alone becomes the body. `{ messageStop: { stopReason } }` is sent with
  // `:event-type` `messageStop`, while `throttlingException` ends in `Exception` and gets
  // `:message-type` `exception` and an `:exception-type` header.
  encode(frame) {
    const [name = '', payload] = Object.entries(frame)[0] ?? [];
    const kind = name.endsWith('Exception') ? 'exception' : 'event';
    const header = (value: string) => ({ type: 'string' as const, value });
    return eventStream.encode({
      headers: {
        ':message-type': header(kind),
        [`:${kind}-type`]: header(name),
        ':content-type': header('application/json'),
      },
      body: Buffer.from(JSON.stringify(payload)),
    });
  },
  // Tool blocks are announced by a start frame because it carries the id and name; reasoning and
  // text begin directly with deltas. Calls are numbered from 2, after reasoning at 0 and text at
  // 1. Usage follows `messageStop`, with 100 and 20 tokens giving a total of 120.
  frames(answer) {
    const { pieces, reasoning, calls, inputTokens, outputTokens } = answer;
    const stopReason = endingWord(answer, calls.length ? 'tool_use' : 'end_turn', 'max_tokens', 'content_filtered');
    const delta = (contentBlockIndex: number, delta: JsonObject) => ({
      contentBlockDelta: { contentBlockIndex, delta },
    });
    return [
      { messageStart: { role: 'assistant' } },
      ...when(reasoning, [
        delta(0, { reasoningContent: { text: reasoning } }),
        delta(0, { reasoningContent: { signature: 'signed' } }),
      ]),
      ...pieces.map((text) => delta(1, { text })),
      ...calls.flatMap(({ id, name, arguments: input }, index) => [
        { contentBlockStart: { contentBlockIndex: index + 2, start: { toolUse: { toolUseId: id, name } } } },
        ...halves(input).map((piece) => delta(index + 2, { toolUse: { input: piece } })),
      ]),
      { messageStop: { stopReason } },
      { metadata: { usage: { inputTokens, outputTokens, totalTokens: inputTokens + outputTokens } } },
    ];
  },
};

/**
 * The `Record` type makes a new family fail to compile until it has a wire here.
 */
export const WIRES: Record<WireFamily, Wire> = { chat, responses, anthropic, google, ollama, cohere, bedrock };
