import type { AgentToolDefinition, ToolCall } from '../../../contracts/tools.ts';
import { asRecord, asText, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { indexOf, recordsOf, usageFromPayload } from '../payload.ts';
import type { TokenUsage } from '../stream-types.ts';
import { IndexedBlocks, parsedToolArguments } from '../tool-fragments.ts';
import { versionedUrl } from '../versioned-address.ts';
import { ownItemsOrDraft, type ProviderFamily, plainMessage, type ReplyReader, typedText } from './family.ts';

const MAX_OUTPUT_TOKENS = 16_384;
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

const isDeltaType = (type: unknown): type is DeltaType => Object.hasOwn(DELTA_MEMBERS, asText(type));

function anthropicTools(tools: readonly AgentToolDefinition[]): JsonObject[] {
  return tools.map(({ name, description, parameters }) => ({ name, description, input_schema: parameters }));
}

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

function startedBlock(start: JsonObject = {}): GrowingBlock {
  const { text, thinking, signature } = start;
  return { start, text: asText(text), thinking: asText(thinking), signature: asText(signature), partial_json: '' };
}

function finishedBlock({ start, text, thinking, signature, partial_json: json }: GrowingBlock): JsonObject {
  const { type, id, name, input } = start;
  if (type === 'tool_use') return { type, id, name, input: json ? parsedToolArguments(json) : (input ?? {}) };
  if (type === 'thinking') return { ...start, thinking, signature };
  return type === 'text' ? { ...start, text } : { ...start };
}

function createReader(): ReplyReader {
  const blocks = new IndexedBlocks<GrowingBlock>();
  let openingUsage: TokenUsage | undefined;
  return {
    read(frame, payload) {
      const { type, delta } = frame;
      if (type === 'message_start') openingUsage = usageFromPayload(asRecord(frame.message));
      if (type === 'content_block_start' && isRecord(frame.content_block))
        blocks.set(indexOf(frame.index), startedBlock(frame.content_block));
      if (type === 'content_block_delta' && isRecord(delta) && isDeltaType(delta.type)) {
        const member = DELTA_MEMBERS[delta.type];
        blocks.at(indexOf(frame.index), startedBlock)[member] += asText(delta[member]);
      }
      return payload.type === 'content_block_delta' ? asText(asRecord(payload.delta).text) : '';
    },
    finish: ({ text, usage }) => ({
      text,
      // The closing frame need not repeat the input count.
      usage: usage ? { ...usage, inputTokens: usage.inputTokens ?? openingUsage?.inputTokens } : openingUsage,
      ...replyOf(blocks.inOrder().map(([, block]) => finishedBlock(block))),
    }),
  };
}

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
    toolCallTurn: ({ nativeContinuation, anthropicContent, toolCalls }) =>
      nativeContinuation?.length
        ? nativeContinuation
        : [{ role: 'assistant', content: anthropicContent?.length ? anthropicContent : toolCalls.map(toolUse) }],
    toolResult: ({ id }, content, failed) => ({
      type: 'tool_result',
      tool_use_id: id,
      content,
      ...(failed && { is_error: true }),
    }),
    resultsTurn: (content) => ({ role: 'user', content }),
    draftTurn: ownItemsOrDraft(plainMessage),
    withFinalText(items, text) {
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
    body: ({ model }, system, messages) => ({ model, max_tokens: MAX_OUTPUT_TOKENS, system, messages, stream: true }),
    toolFields: (tools) => ({ tools: anthropicTools(tools), tool_choice: { type: 'auto' } }),
    systemFields: (system) => ({ system }),
    createReader,
    readDocument: (_document, payload) => replyOf(recordsOf(payload.content)),
  },
} satisfies ProviderFamily;
