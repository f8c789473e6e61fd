/*
 * Folds the events of a Converse stream into one finished reply. Deltas are gathered by content
 * block index, while text is also handed to the caller as it arrives. After the stream ends, the
 * blocks are put in order and read twice: once for the tool calls to run and once for the
 * assistant message that goes back into the history. An exception event rejects the whole
 * collection, so no partial result is returned.
 */
import type { ConverseStreamOutput } from '@aws-sdk/client-bedrock-runtime';
import type { ToolCall } from '../../contracts/tools.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { base64Marker } from './byte-marker.ts';
import { bedrockToolUse } from './families/bedrock.ts';
import type { TokenUsage } from './stream-types.ts';
import { IndexedBlocks } from './tool-fragments.ts';

export interface BedrockConverseResult {
  text: string;
  usage?: TokenUsage;
  toolCalls: ToolCall[];
  assistantMessage: JsonObject;
}

interface GrowingBlock {
  kind: 'text' | 'tool' | 'reasoning';
  text: string;
  signature: string;
  /**
   * Raw chunks are kept until the end because base64 texts of separate chunks cannot simply be
   * joined: padding may fall in the middle.
   */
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
  // Case is ignored because events use keys such as throttlingException while SDK error classes
  // are named ThrottlingException. An unknown name gives undefined, as does
  // modelStreamErrorException.
  return STREAM_EXCEPTIONS.find(([name]) => name.toLowerCase() === errorName.toLowerCase())?.[1];
}

function throwStreamException(event: ConverseStreamOutput): void {
  for (const [name] of STREAM_EXCEPTIONS) {
    const exception = event[name];
    // The event key becomes the error's name, from which streamExceptionStatus can find the status
    // again.
    if (exception) throw Object.assign(new Error(exception.message || 'AWS Bedrock 返回流式错误。'), { name });
  }
}

function newBlock(index: number, id?: string, name = ''): GrowingBlock {
  const call = { id: id || `bedrock_call_${index}`, name, arguments: '' };
  return { kind: 'tool', text: '', signature: '', redacted: [], call };
}

function finishedCall({ kind, call }: GrowingBlock): ToolCall[] {
  // A tool that takes no arguments streams none, so its empty text becomes an empty JSON object. A
  // block without a tool name yields no call.
  return kind === 'tool' && call.name ? [{ ...call, arguments: call.arguments || '{}' }] : [];
}

function finishedBlock(block: GrowingBlock): JsonObject[] {
  const { kind, text, signature, redacted } = block;
  if (kind === 'tool') return finishedCall(block).map(bedrockToolUse);
  if (kind === 'reasoning' && redacted.length)
    return [{ reasoningContent: { redactedContent: base64Marker(Buffer.concat(redacted).toString('base64')) } }];
  if (!text) return [];
  return [
    kind === 'text' ? { text } : { reasoningContent: { reasoningText: { text, ...(signature && { signature }) } } },
  ];
}

export async function collectBedrockConverseStream(
  stream: AsyncIterable<ConverseStreamOutput> | Iterable<ConverseStreamOutput>,
  onDelta: (text: string) => void,
): Promise<BedrockConverseResult> {
  const blocks = new IndexedBlocks<GrowingBlock>();
  // Object.assign returns the block it was given, so what callers append lands in the stored block
  // and not in a copy.
  const blockAs = (kind: GrowingBlock['kind'], index = 0) =>
    Object.assign(
      blocks.at(index, () => newBlock(index)),
      { kind },
    );
  let text = '';
  let usage: TokenUsage | undefined;

  for await (const event of stream) {
    const { start, contentBlockIndex: startIndex = 0 } = event.contentBlockStart ?? {};
    // Tool blocks are set up here because their id and name come with the start event. Text and
    // reasoning blocks are made by their first delta.
    if (start?.toolUse) blocks.set(startIndex, newBlock(startIndex, start.toolUse.toolUseId, start.toolUse.name));

    const { delta, contentBlockIndex: index } = event.contentBlockDelta ?? {};
    if (delta?.text !== undefined) {
      blockAs('text', index).text += delta.text;
      text += delta.text;
      onDelta(delta.text);
    } else if (delta?.toolUse?.input) {
      blockAs('tool', index).call.arguments += delta.toolUse.input;
    } else if (delta?.reasoningContent) {
      const block = blockAs('reasoning', index);
      // Text, signature and redacted bytes come in separate deltas; without the fallback the word
      // "undefined" would be appended.
      block.text += delta.reasoningContent.text ?? '';
      block.signature += delta.reasoningContent.signature ?? '';
      if (delta.reasoningContent.redactedContent) block.redacted.push(delta.reasoningContent.redactedContent);
    }

    const counts = event.metadata?.usage;
    if (counts) usage = { inputTokens: counts.inputTokens, outputTokens: counts.outputTokens };
    throwStreamException(event);
  }

  const finished = blocks.inOrder().map(([, block]) => block);
  const assistantMessage = { role: 'assistant', content: finished.flatMap(finishedBlock) };
  return { text, usage, toolCalls: finished.flatMap(finishedCall), assistantMessage };
}
