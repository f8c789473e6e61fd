/*
 * Collects a Converse stream into the text, tool calls, token usage, ending and assistant message
 * of one reply. Events fill blocks held by content index, and each text delta is passed to the
 * caller at once. The blocks are converted only after the stream ends, because the ending decides
 * how the last tool call is reported. An exception event rejects the collection and discards what
 * was gathered.
 */
import type { ConverseStreamOutput, TokenUsage as TokenCounts } from '@aws-sdk/client-bedrock-runtime';
import type { ToolCall } from '../../../contracts/tools.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { bedrockToolUse } from '../families/bedrock.ts';
import { base64Marker } from '../families/byte-marker.ts';
import { endingForReason } from '../reply/reply-ending.ts';
import { IndexedBlocks } from '../reply/tool-fragments.ts';
import type { ReplyEnding, TokenUsage } from '../stream-types.ts';

export interface BedrockConverseResult {
  text: string;
  usage?: TokenUsage;
  ending?: ReplyEnding;
  toolCalls: ToolCall[];
  assistantMessage: JsonObject;
}

interface GrowingBlock {
  kind: 'text' | 'tool' | 'reasoning';
  text: string;
  signature: string;
  redacted: Uint8Array[];
  call: ToolCall;
}

/** The exceptions that can end a stream, each with the HTTP status that it would have had before the stream. */
const STREAM_EXCEPTIONS = [
  ['validationException', 400],
  ['throttlingException', 429],
  ['serviceUnavailableException', 503],
  ['internalServerException', 500],
  ['modelStreamErrorException', undefined],
] as const;

export function streamExceptionStatus(errorName: string): number | undefined {
  // Matching without case lets both the event key and the capitalised SDK class name find the
  // status. Undefined means either an unknown name or an exception listed without a status.
  return STREAM_EXCEPTIONS.find(([name]) => name.toLowerCase() === errorName.toLowerCase())?.[1];
}

function throwStreamException(event: ConverseStreamOutput): void {
  for (const [name] of STREAM_EXCEPTIONS) {
    const exception = event[name];
    if (exception) throw Object.assign(new Error(exception.message || 'AWS Bedrock 返回流式错误。'), { name });
  }
}

/**
 * Blocks start as tools, and blockAs corrects the kind when a delta shows otherwise. A missing id
 * is made from the index, so block 2 gets bedrock_call_2.
 */
function newBlock(index: number, id?: string, name = ''): GrowingBlock {
  const call = { id: id || `bedrock_call_${index}`, name, arguments: '' };
  return { kind: 'tool', text: '', signature: '', redacted: [], call };
}

function finishedCall({ kind, call }: GrowingBlock): ToolCall[] {
  return kind === 'tool' && call.name ? [{ ...call, arguments: call.arguments || '{}' }] : [];
}

/** Only the last block can be cut, even before the first of its arguments. */
function receivedCalls(blocks: GrowingBlock[], ending: ReplyEnding | undefined): ToolCall[] {
  const calls = blocks.flatMap(finishedCall);
  const last = blocks.at(-1);
  const isCutOff = ending === 'output-limit' && last?.kind === 'tool' && last.call.name !== '';
  // finishedCall has turned missing arguments into "{}", which would make a cut call look like a
  // complete one without arguments. The raw call is put back so that its text stays empty or
  // partial. The name check above ensures that the last entry of calls belongs to this block.
  return isCutOff ? calls.with(-1, last.call) : calls;
}

function finishedBlock(block: GrowingBlock): JsonObject[] {
  const { kind, text, signature, redacted } = block;
  // This goes through finishedCall and not receivedCalls, so a call cut before its arguments has
  // "{}" in the assistant message but empty text in toolCalls.
  if (kind === 'tool') return finishedCall(block).map(bedrockToolUse);
  // Redacted bytes take precedence over any text gathered in the same block. The marker keeps them
  // as text in the history until converseRequest decodes it.
  if (kind === 'reasoning' && redacted.length)
    return [{ reasoningContent: { redactedContent: base64Marker(Buffer.concat(redacted).toString('base64')) } }];
  if (!text) return [];
  return [
    kind === 'text' ? { text } : { reasoningContent: { reasoningText: { text, ...(signature && { signature }) } } },
  ];
}

/** Reused input is counted apart by the service, and belongs to the input. */
function usageOf({ inputTokens, outputTokens, cacheReadInputTokens = 0, cacheWriteInputTokens = 0 }: TokenCounts) {
  // With 100 new tokens, 900 read from the cache and 50 written to it, the input is 1,050.
  return { inputTokens: (inputTokens ?? 0) + cacheReadInputTokens + cacheWriteInputTokens, outputTokens };
}

export async function collectBedrockConverseStream(
  stream: AsyncIterable<ConverseStreamOutput> | Iterable<ConverseStreamOutput>,
  onDelta: (text: string) => void,
): Promise<BedrockConverseResult> {
  const blocks = new IndexedBlocks<GrowingBlock>();
  const blockAs = (kind: GrowingBlock['kind'], index = 0) =>
    Object.assign(
      blocks.at(index, () => newBlock(index)),
      { kind },
    );
  let text = '';
  let usage: TokenUsage | undefined;
  let ending: ReplyEnding | undefined;

  for await (const event of stream) {
    const { start, contentBlockIndex: startIndex = 0 } = event.contentBlockStart ?? {};
    // A start event replaces whatever is held at its index, so it has to come before the argument
    // deltas of that block.
    if (start?.toolUse) blocks.set(startIndex, newBlock(startIndex, start.toolUse.toolUseId, start.toolUse.name));

    const { delta, contentBlockIndex: index } = event.contentBlockDelta ?? {};
    if (delta?.text !== undefined) {
      blockAs('text', index).text += delta.text;
      // This joins the text of all blocks without a separator, whereas each block keeps its own
      // part for the assistant message.
      text += delta.text;
      onDelta(delta.text);
    } else if (delta?.toolUse?.input) {
      // Arguments arrive as pieces of JSON text that need not be valid alone, such as {"a" and
      // then :1}. They are joined here and not parsed.
      blockAs('tool', index).call.arguments += delta.toolUse.input;
    } else if (delta?.reasoningContent) {
      const block = blockAs('reasoning', index);
      block.text += delta.reasoningContent.text ?? '';
      block.signature += delta.reasoningContent.signature ?? '';
      if (delta.reasoningContent.redactedContent) block.redacted.push(delta.reasoningContent.redactedContent);
    }

    const counts = event.metadata?.usage;
    if (counts) usage = usageOf(counts);
    // Usage and the stop reason come in separate events, so the loop reads on after the stop.
    if (event.messageStop) ending = endingForReason(event.messageStop.stopReason);
    throwStreamException(event);
  }

  const finished = blocks.inOrder().map(([, block]) => block);
  const assistantMessage = { role: 'assistant', content: finished.flatMap(finishedBlock) };
  return { text, usage, ending, toolCalls: receivedCalls(finished, ending), assistantMessage };
}
