import type { ToolCall } from '../../../contracts/tools.ts';
import { asRecord, asText, isRecord, type JsonObject, parseJson } from '../../../contracts/values.ts';
import { ProviderRequestError } from '../provider-errors.ts';
import type { ReplyEnding } from '../stream-types.ts';

const MAX_ARGUMENTS_LENGTH = 200_000;
const MAX_NAME_LENGTH = 160;

/** Whatever is no JSON object counts as no arguments. */
export function parsedToolArguments(text: string): JsonObject {
  return asRecord(parseJson(text));
}

/** For the conversation: a service that parses earlier arguments would refuse all of it for one broken call. */
export function wholeArguments(text: string): string {
  return isRecord(parseJson(text)) ? text : '{}';
}

export function argumentsText(value: unknown): string {
  return typeof value === 'string' ? value : JSON.stringify(value ?? {});
}

/** Some services send a name in pieces, others send all of it so far in every frame. */
export function mergeStreamFragment(current: string, incoming: string, maximum = 32_000): string {
  return (incoming.startsWith(current) ? incoming : current + incoming).slice(0, maximum);
}

/** Never deduplicates: "55" after "55" is the number 5555. */
export function appendStreamArguments(current: string, incoming: string): string {
  if (current.length + incoming.length > MAX_ARGUMENTS_LENGTH)
    throw new ProviderRequestError('流式工具参数超过 200000 字符，已停止执行以避免截断参数。');
  return current + incoming;
}

/** What a stream builds up side by side, each under its index. */
export class IndexedBlocks<Block> extends Map<number, Block> {
  at(index: number, create: () => Block): Block {
    let block = this.get(index);
    if (block === undefined) this.set(index, (block = create()));
    return block;
  }

  inOrder(): [number, Block][] {
    return [...this].sort(([a], [b]) => a - b);
  }
}

/** Gathers tool calls that arrive as `{id, function: {name, arguments}}` fragments. */
export class ToolFragments {
  private readonly calls = new IndexedBlocks<ToolCall>();

  get count(): number {
    return this.calls.size;
  }

  add(index: number, fragment: JsonObject): void {
    const call = this.calls.at(index, () => ({ id: `call_${index}`, name: '', arguments: '' }));
    const { name, arguments: piece } = asRecord(fragment.function);
    call.id = asText(fragment.id) || call.id;
    call.name = mergeStreamFragment(call.name, asText(name), MAX_NAME_LENGTH);
    if (typeof piece === 'string') call.arguments = appendStreamArguments(call.arguments, piece);
    else if (piece !== undefined && piece !== null) call.arguments = JSON.stringify(piece);
  }

  /** A call without arguments is whole, unless the output limit came just when they should have followed. */
  toolCalls(ending?: ReplyEnding): ToolCall[] {
    const calls = this.calls.inOrder().flatMap(([, call]) => (call.name ? [call] : []));
    return calls.map((call, index) => {
      const isCutOff = ending === 'output-limit' && index === calls.length - 1;
      return { ...call, arguments: call.arguments || (isCutOff ? '' : '{}') };
    });
  }
}
