// The conversation of one provider attempt: built once, then only appended to.

import type { PreparedTurn, ProviderNativeInput } from '../../contracts/run.ts';
import type { ProviderConfig, ProviderProtocol } from '../../contracts/settings.ts';
import type { ToolCall } from '../../contracts/tools.ts';
import type { JsonObject } from '../../contracts/values.ts';
import type { ConversationShape } from './families/family.ts';
import type { MultimodalContent } from './multimodal/records.ts';
import { FAMILIES } from './provider-families.ts';
import type { ProviderConversationState, ProviderStreamResult } from './stream-types.ts';
import { hostToolResultsText } from './text-actions.ts';

export type { ProviderConversationState };

type TurnInput = Pick<PreparedTurn, 'history' | 'providerNativeInput'>;
type ProviderIdentity = Pick<ProviderConfig, 'id' | 'model' | 'protocol'>;

/** The protocols whose own items are kept from turn to turn. */
export function isNativeProtocol(protocol: ProviderProtocol): protocol is ProviderNativeInput['protocol'] {
  // Being able to put a final text into its items is what makes a family native, so adding
  // `withFinalText` to one also makes `appender` keep its turn items.
  return FAMILIES[protocol].conversation.withFinalText !== undefined;
}

/** The provider's own shape for its list, and the usual one for each of the other three. */
function listShapes(own: ConversationShape): ConversationShape[] {
  // One protocol stands for each list. For bedrock, which uses `chatMessages`, its own shape takes
  // the place of the `openai-compatible` one and the other three stay.
  return (['openai-responses', 'openai-compatible', 'anthropic', 'google'] as const)
    .map((protocol) => FAMILIES[protocol].conversation)
    .map((shape) => (shape.list === own.list ? own : shape));
}

/** Items that another provider or model recorded can't be replayed here. */
function storedItems(
  { providerNativeInput: native }: TurnInput,
  provider: ProviderIdentity,
  list: ConversationShape['list'],
) {
  const isOwn =
    native?.protocol === provider.protocol && native.providerId === provider.id && native.model === provider.model;
  // The other lists get `undefined` and are built from history, as the items fit just the list of
  // the protocol that recorded them.
  return isOwn && FAMILIES[native.protocol].conversation.list === list ? native.items : undefined;
}

/** Found by role, since stored items stand in the place of single history messages. */
function replaceCurrentUserMessage(items: JsonObject[], message: JsonObject): void {
  // Needs an item with the role `user`: without one the index is -1, and `splice(-1, 1)` takes the
  // last item.
  items.splice(
    items.findLastIndex(({ role }) => role === 'user'),
    1,
    message,
  );
}

/**
 * Each list starts as a text rendering of the history, except that the provider's own list takes
 * its stored items when they match. The current prompt is then rewritten in place, which has to
 * happen before any turn is appended, since the last user item is taken for the prompt.
 */
export function providerInputState(
  prepared: TurnInput,
  provider: ProviderIdentity,
  visual: Omit<MultimodalContent, 'cache'>,
  includeVisual: boolean,
  fallbackNotice = '',
): ProviderConversationState {
  const own = FAMILIES[provider.protocol].conversation;
  const shapes = listShapes(own);
  const state: ProviderConversationState = {
    responseInput: [],
    chatMessages: [],
    anthropicMessages: [],
    googleContents: [],
  };
  for (const shape of shapes) {
    // `structuredClone(undefined)` gives `undefined`, so `??` still falls back to the history. The
    // clone keeps later splices and pushes out of the stored items.
    state[shape.list] =
      structuredClone(storedItems(prepared, provider, shape.list)) ??
      prepared.history.map(({ role, content }) => shape.textMessage(role, content));
  }

  const prompt = prepared.history.findLast(({ role }) => role === 'user');
  if (!prompt) return state;
  // A fallback notice replaces the visual one. With no records, one skipped file and the notice
  // `。注`, the prompt `二` becomes `二。注`; with nothing recorded or skipped it stays as it is.
  const suffix = fallbackNotice || (visual.records.length || visual.skipped.length ? visual.notice : '');
  const text = prompt.content + suffix;
  if (includeVisual && visual.blocks.length) {
    replaceCurrentUserMessage(state[own.list], own.visualMessage(visual.blocks, text));
  } else if (suffix) {
    for (const shape of shapes) replaceCurrentUserMessage(state[shape.list], shape.textMessage('user', text));
  }
  return state;
}

function appender(protocol: ProviderProtocol, state: ProviderConversationState, responseTurnItems?: JsonObject[]) {
  return (...items: JsonObject[]) => {
    // Cloned here and again below, so that an edit of the conversation can't reach the items kept
    // for later turns, or the other way round.
    state[FAMILIES[protocol].conversation.list].push(...structuredClone(items));
    if (isNativeProtocol(protocol)) responseTurnItems?.push(...structuredClone(items));
  };
}

/** The rest of a round whose calls are in the conversation: each call needs its result before anything else. */
export interface ToolTurn {
  appendToolResult(this: void, call: Pick<ToolCall, 'id' | 'name'>, output: string, failed: boolean): void;
  /** Appends what was collected, where results go back as one message. */
  appendResultsTurn(this: void): void;
}

/** Appends the assistant's tool-call turn. */
export function beginToolTurn(
  protocol: ProviderProtocol,
  state: ProviderConversationState,
  result: ProviderStreamResult,
  responseTurnItems?: JsonObject[],
): ToolTurn {
  const native = FAMILIES[protocol].conversation;
  const shape = result.toolTransport === 'text' ? textProtocolShape(native, result) : native;
  const append = appender(protocol, state, responseTurnItems);
  const collected: JsonObject[] = [];
  // The calls go in at once, so that results appended through the returned object follow them.
  append(...shape.toolCallTurn(result));
  return {
    appendToolResult(call, output, failed) {
      const item = shape.toolResult(call, output, failed);
      // Shapes with a `resultsTurn` answer all calls of the round in one message, so their results
      // wait here until `appendResultsTurn`; the others go into the conversation right away.
      if (shape.resultsTurn) collected.push(item);
      else append(item);
    },
    appendResultsTurn() {
      // `splice(0)` empties the list as it hands it over, so a second call appends nothing.
      if (shape.resultsTurn && collected.length) append(shape.resultsTurn(collected.splice(0)));
    },
  };
}

/** Content that came to know the nonce could write actions for the model to repeat. */
const HIDDEN_NONCE = '（已隐去）';

function textProtocolShape(shape: ConversationShape, result: ProviderStreamResult): ConversationShape {
  const { textToolNonce: nonce } = result;
  return {
    ...shape,
    // Overrides the tool methods alone: the list and the message form stay the provider's own, and
    // both calls and results travel as ordinary text messages. An empty or absent nonce must skip
    // the replacement below, because `replaceAll` with an empty search text would put the marker
    // around every character.
    toolCallTurn: () => [shape.textMessage('assistant', result.textToolAssistantText || result.text)],
    toolResult: ({ id, name }, output, failed) => ({
      id,
      name,
      status: failed ? 'error' : 'success',
      output: nonce ? output.replaceAll(nonce, HIDDEN_NONCE) : output,
    }),
    resultsTurn: (results) => shape.textMessage('user', hostToolResultsText(results)),
  };
}

export function appendProviderAuditTurn(
  protocol: ProviderProtocol,
  state: ProviderConversationState,
  assistantDraft: string,
  auditInstruction: string,
  responseOutputItems: JsonObject[] | undefined,
  responseTurnItems?: JsonObject[],
): void {
  const shape = FAMILIES[protocol].conversation;
  // The shape decides what to use: Anthropic replays the recorded items, Ollama writes the draft
  // as text. The clone lets it change the items without touching the caller's.
  const draft = shape.draftTurn(structuredClone(responseOutputItems ?? []), assistantDraft);
  appender(protocol, state, responseTurnItems)(...draft, shape.textMessage('user', auditInstruction));
}

/**
 * The tags and the blank line set the user's words apart from the explanation, which tells the
 * model that this newest request has priority while the run goes on.
 */
export function activeSteeringInstruction(prompt: string): string {
  return [
    '<quillfen_active_run_steering>',
    '用户在当前任务仍在运行时发送了下面的调整方向。这是当前对话中最新、具有优先级的用户要求；不中断当前运行，从下一个模型/工具边界开始按它调整后续动作与最终答复。',
    '',
    prompt,
    '</quillfen_active_run_steering>',
  ].join('\n');
}

/**
 * Call this after the results of open tool calls are appended: it adds a user message, which would
 * otherwise come between a call and its result.
 */
export function appendActiveSteeringTurn(
  protocol: ProviderProtocol,
  state: ProviderConversationState,
  prompt: string,
  responseTurnItems?: JsonObject[],
): void {
  const message = FAMILIES[protocol].conversation.textMessage('user', activeSteeringInstruction(prompt));
  appender(protocol, state, responseTurnItems)(message);
}

/** A copy of the model's last items that carries the audited text in place of its draft. */
export function nativeItemsWithFinalText(
  protocol: ProviderProtocol,
  items: JsonObject[] | undefined,
  finalText: string,
): JsonObject[] {
  const copy = structuredClone(items ?? []);
  // `withFinalText` may edit its argument, as that is already a copy. A family without it gives
  // the copy back unchanged, and missing items count as an empty list.
  return FAMILIES[protocol].conversation.withFinalText?.(copy, finalText) ?? copy;
}

export function responseItemsWithFinalText(rawOutput: JsonObject[] | undefined, finalText: string): JsonObject[] {
  return nativeItemsWithFinalText('openai-responses', rawOutput, finalText);
}
