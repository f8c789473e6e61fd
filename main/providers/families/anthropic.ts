/*
 * Translates between the application's conversation and Anthropic's Messages format in both
 * directions. On the way out, the conversation and visual members build turns and blocks, and the
 * wire members assemble the body around them. On the way back, a streamed reply is gathered block
 * by block in a reader, while a whole document is converted at once; both end in `replyOf`, so
 * they yield the same members. The content blocks of a reply are kept as well as its tool calls,
 * because the next request sends them back as the assistant's turn.
 */
import type { AgentToolDefinition, ToolCall } from '../../../contracts/tools.ts';
import { asRecord, asText, isFiniteNumber, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { indexOf, recordsOf } from '../reply/payload.ts';
import { IndexedBlocks, parsedToolArguments } from '../reply/tool-fragments.ts';
import type { TokenUsage } from '../stream-types.ts';
import { claudeOutputLimit } from './claude-output-limit.ts';
import { ownItemsOrDraft, type ProviderFamily, plainMessage, type ReplyReader, typedText } from './family.ts';
import { historyTools } from './history-tools.ts';
import { versionedUrl } from './versioned-address.ts';

const DOCUMENT_CONTEXT = '用户提供的科研或专业材料；解读图表、表格和版面时必须保留页码并核对可见证据。';

/** Each kind of delta extends the member of its block that has the same name as its own payload. */
const DELTA_MEMBERS = {
  text_delta: 'text',
  input_json_delta: 'partial_json',
  thinking_delta: 'thinking',
  signature_delta: 'signature',
} as const;
type DeltaType = keyof typeof DELTA_MEMBERS;
type GrowingBlock = { start: JsonObject } & Record<(typeof DELTA_MEMBERS)[DeltaType], string>;

/**
 * `Object.hasOwn` leaves out inherited names such as `constructor`, which a plain `in` test would
 * accept. Unknown delta types are thereby ignored.
 */
const isDeltaType = (type: unknown): type is DeltaType => Object.hasOwn(DELTA_MEMBERS, asText(type));

function anthropicTools(tools: readonly AgentToolDefinition[]): JsonObject[] {
  return tools.map(({ name, description, parameters }) => ({ name, description, input_schema: parameters }));
}

/**
 * The fallback id uses the block's position in the content, not among the calls: a nameless-id
 * call after one text block becomes `toolu_1`. Blocks without a name yield no call.
 */
function anthropicToolCalls(content: JsonObject[]): ToolCall[] {
  return content.flatMap(({ type, id, name, input }, index) =>
    type === 'tool_use' && asText(name)
      ? [{ id: asText(id) || `toolu_${index}`, name: asText(name), arguments: JSON.stringify(input ?? {}) }]
      : [],
  );
}

const replyOf = (content: JsonObject[]) => ({
  toolCalls: anthropicToolCalls(content),
  anthropicContent: content,
  nativeContinuation: [{ role: 'assistant', content }],
});

/**
 * The growing strings are held apart from the opening block, which stays as received until
 * `finishedBlock` joins them.
 */
function startedBlock(start: JsonObject = {}): GrowingBlock {
  const { text, thinking, signature } = start;
  return { start, text: asText(text), thinking: asText(thinking), signature: asText(signature), partial_json: '' };
}

/**
 * Streamed argument text takes precedence over the input of the opening block. A thinking block
 * gets its signature back with its text, since the service checks the two together when the block
 * is returned. Other block types pass through as a shallow copy.
 */
function finishedBlock({ start, text, thinking, signature, partial_json: json }: GrowingBlock): JsonObject {
  const { type, id, name, input } = start;
  if (type === 'tool_use') return { type, id, name, input: json ? parsedToolArguments(json) : (input ?? {}) };
  if (type === 'thinking') return { ...start, thinking, signature };
  return type === 'text' ? { ...start, text } : { ...start };
}

/** Only the last block can be cut. Its call keeps what came of the arguments, which is no whole JSON object. */
function callsAsReceived(toolCalls: ToolCall[], last: GrowingBlock | undefined): ToolCall[] {
  const call = toolCalls.at(-1);
  // If the opening block already held the input, no raw fragment is needed and the calls stay as
  // they are.
  if (!call || last?.start.type !== 'tool_use' || Object.keys(asRecord(last.start.input)).length > 0) return toolCalls;
  // `with` returns a new array. A call cut after `{"path":"a` carries exactly that text as its
  // arguments, so it can't pass for a complete call.
  return toolCalls.with(-1, { ...call, arguments: last.partial_json });
}

/** Reused input counts too, or a long run would seem to use none. */
function usageOf(counts: JsonObject): TokenUsage | undefined {
  // With 100 fresh, 2,000 read and 50 written tokens the input is 2,150. A count that is missing
  // is skipped, and if no input count is given the input stays `undefined` and not 0.
  const { input_tokens: fresh, cache_read_input_tokens: read, cache_creation_input_tokens: written } = counts;
  const inputs = [fresh, read, written].filter(isFiniteNumber);
  const outputTokens = isFiniteNumber(counts.output_tokens) ? counts.output_tokens : undefined;
  if (!inputs.length && outputTokens === undefined) return undefined;
  return { inputTokens: inputs.length ? inputs.reduce((sum, count) => sum + count, 0) : undefined, outputTokens };
}

/**
 * Blocks and counts live in this closure, so every reply needs a reader of its own.
 */
function createReader(): ReplyReader {
  const blocks = new IndexedBlocks<GrowingBlock>();
  // The closing frame repeats some of the opening counts, and may leave others empty.
  const counts: JsonObject = {};
  return {
    read(frame, payload) {
      const { type, delta } = frame;
      // The opening frame nests its usage inside `message`; other frames carry it at the top
      // level. Later numbers replace earlier ones and are not added, because the service reports
      // running totals.
      const usage = type === 'message_start' ? asRecord(frame.message).usage : frame.usage;
      if (isRecord(usage))
        for (const [name, count] of Object.entries(usage)) if (isFiniteNumber(count)) counts[name] = count;
      if (type === 'content_block_start' && isRecord(frame.content_block))
        blocks.set(indexOf(frame.index), startedBlock(frame.content_block));
      if (type === 'content_block_delta' && isRecord(delta) && isDeltaType(delta.type)) {
        const member = DELTA_MEMBERS[delta.type];
        // Text, thinking, signature and argument pieces are appended to the block with the frame's
        // index, so each block grows separately.
        blocks.at(indexOf(frame.index), startedBlock)[member] += asText(delta[member]);
      }
      // Hands back just the piece of visible text; thinking, signatures and arguments are
      // collected above without being returned.
      return payload.type === 'content_block_delta' ? asText(asRecord(payload.delta).text) : '';
    },
    finish(reply) {
      const received = blocks.inOrder().map(([, block]) => block);
      // `toolCalls` is taken out of the rest on purpose: `content` is spread last below and would
      // otherwise overwrite the calls corrected for a cut reply.
      const { toolCalls, ...content } = replyOf(received.map(finishedBlock));
      return {
        ...reply,
        usage: usageOf(counts) ?? reply.usage,
        toolCalls: reply.ending === 'output-limit' ? callsAsReceived(toolCalls, received.at(-1)) : toolCalls,
        ...content,
      };
    },
  };
}

/** Blank texts are refused wherever they stand. */
function sentMessages(messages: JsonObject[]): JsonObject[] {
  // Anything that isn't a string counts as said, so the filter removes only blank strings.
  const isSaid = (text: unknown) => typeof text !== 'string' || text.trim() !== '';
  return messages.flatMap((message) => {
    if (!Array.isArray(message.content)) return isSaid(message.content) ? [message] : [];
    const content = recordsOf(message.content).filter(({ type, text }) => type !== 'text' || isSaid(text));
    // A message left without blocks is dropped whole, because an empty content list would take its
    // place. The input messages are not changed.
    return content.length ? [{ ...message, content }] : [];
  });
}

/** Gateways in the service's shape want every tool declared that the conversation has called. */
function declaredHistory(messages: JsonObject[]): JsonObject {
  const blocks = messages.flatMap(({ content }) => recordsOf(content)).filter(({ type }) => type === 'tool_use');
  const tools = anthropicTools(historyTools(blocks.map(({ name }) => name)));
  // The choice `none` declares the tools without letting the model call them. Without earlier
  // calls neither member is sent.
  return tools.length ? { tools, tool_choice: { type: 'none' } } : {};
}

/**
 * The application holds arguments as JSON text, but the service expects an object, so they are
 * parsed here.
 */
const toolUse = ({ id, name, arguments: args }: ToolCall) => ({
  type: 'tool_use',
  id,
  name,
  input: parsedToolArguments(args),
});

export const anthropicFamily = {
  conversation: {
    list: 'anthropicMessages',
    textMessage: plainMessage,
    visualMessage: (blocks, text) => ({ role: 'user', content: [...blocks, typedText(text)] }),
    // The stored blocks come first because they still hold text and signed thinking. Rebuilding
    // from the calls alone is the last resort and loses both.
    toolCallTurn: ({ nativeContinuation, anthropicContent, toolCalls }) =>
      nativeContinuation?.length
        ? nativeContinuation
        : [{ role: 'assistant', content: anthropicContent?.length ? anthropicContent : toolCalls.map(toolUse) }],
    // `tool_use_id` ties the result to its call. Spreading `false` adds nothing, so `is_error`
    // appears just for failures.
    toolResult: ({ id }, content, failed) => ({
      type: 'tool_result',
      tool_use_id: id,
      content,
      ...(failed && { is_error: true }),
    }),
    // The results of one round share a single user turn.
    resultsTurn: (content) => ({ role: 'user', content }),
    draftTurn: ownItemsOrDraft(plainMessage),
    withFinalText(items, text) {
      // The search runs from the latest message backwards, but within a message the blocks keep
      // their order, so the first text block of the latest assistant message with text is
      // rewritten. Without one, a new assistant message is appended.
      const block = items
        .toReversed()
        .flatMap(({ role, content }) => (role === 'assistant' ? recordsOf(content) : []))
        .find(({ type }) => type === 'text');
      if (block) block.text = text;
      return block ? items : [...items, { role: 'assistant', content: [typedText(text)] }];
    },
  },
  visual: {
    textBlock: typedText,
    imageBlock: (mimeType, data) => ({ type: 'image', source: { type: 'base64', media_type: mimeType, data } }),
    pdfBlock: (title, data) => ({
      type: 'document',
      source: { type: 'base64', media_type: 'application/pdf', data },
      title,
      context: DOCUMENT_CONTEXT,
    }),
  },
  wire: {
    url: ({ baseUrl }) => versionedUrl(baseUrl, '/messages'),
    keyMode: 'x-api-key',
    headers: { 'anthropic-version': '2023-06-01' },
    // Tools are gathered from the messages before blanks are filtered out; the filter drops no
    // call, so both views agree on them.
    body: ({ model }, system, messages) => ({
      model,
      system,
      messages: sentMessages(messages),
      stream: true,
      ...declaredHistory(messages),
    }),
    // The limit is worked out from the body as it stands, so fields added afterwards play no part
    // in it.
    withLimits: (body) => ({ ...body, max_tokens: claudeOutputLimit(body) }),
    cacheFields: { cache_control: { type: 'ephemeral' } },
    // Writes the same two members as `declaredHistory`, with the choice `auto`; whichever is
    // spread later into the body decides whether tools may be called.
    toolFields: (tools) => ({ tools: anthropicTools(tools), tool_choice: { type: 'auto' } }),
    systemFields: (system) => ({ system }),
    pieceType: 'content_block_delta',
    createReader,
    // The blocks arrive complete here, so they go to `replyOf` without passing through the reader.
    readDocument: (_document, payload) => ({
      ...replyOf(recordsOf(payload.content)),
      usage: usageOf(asRecord(payload.usage)),
    }),
  },
} satisfies ProviderFamily;
