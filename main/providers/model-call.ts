/*
 * Holds the state of one model request and decides how its tools reach the model: as native tools
 * or as a text protocol in the system prompt. `beginModelCall` picks the starting transport from
 * the settings and earlier rejections; `systemText` and `nativeTools` read it anew when called, so
 * one switch changes both. Refusals gather in `refused` during the call and outlive it only
 * through `rememberRefusals`. `callResult` turns a decoded reply into the same result shape for
 * either transport.
 */
import { randomUUID } from 'node:crypto';
import { refusals } from '../../contracts/refusals.ts';
import type { ProviderConfig } from '../../contracts/settings.ts';
import type { AgentToolDefinition } from '../../contracts/tools.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { baseSystemInstructions } from './base-instructions.ts';
import {
  isNativeToolRejection,
  nativeToolCapabilityKey,
  rejectedNativeToolProfiles,
} from './capabilities/native-tool-support.ts';
import { rememberCacheMarkRefusal, takesCacheMarks } from './capabilities/prompt-cache-support.ts';
import {
  type NativeReasoningPlan,
  nativeReasoningPlan,
  rememberNativeReasoningRejection,
} from './capabilities/reasoning-support.ts';
import { ProviderRequestError } from './provider-errors.ts';
import { FAMILIES } from './provider-families.ts';
import type {
  DecodedReply,
  ProviderStreamCallbacks,
  ProviderStreamInput,
  ProviderStreamResult,
  ReplyEnding,
} from './stream-types.ts';
import {
  effectiveActionLimit,
  endsActions,
  type HostActionParseResult,
  parseHostTextToolActions,
  textToolProtocolInstruction,
} from './text-actions.ts';

/** One request to a model, with what it has given up so far. */
export interface ModelCall extends ProviderStreamCallbacks {
  readonly provider: ProviderConfig;
  readonly apiKey: string;
  readonly instructions: string;
  /** The conversation in the family's shape. */
  readonly items: JsonObject[];
  readonly tools: readonly AgentToolDefinition[];
  readonly actionLimit: number;
  /**
   * Goes into the protocol text and is needed again to parse the reply, so it must stay the same
   * for the whole call.
   */
  readonly textToolNonce: string;
  readonly wantsPriorityTier: boolean;
  readonly reasoningPlan?: NativeReasoningPlan;
  readonly notices: string[];
  readonly refused: Set<'cache' | 'reasoning' | 'tools'>;
  /** A run with tools sends its whole conversation again and again; a single question isn't worth a mark. */
  readonly marksCache: boolean;
  toolTransport: 'native' | 'text';
}

export function beginModelCall(
  provider: ProviderConfig,
  apiKey: string,
  input: ProviderStreamInput,
  { signal, onDelta }: ProviderStreamCallbacks,
): ModelCall {
  const { conversation, wire } = FAMILIES[provider.protocol];
  const { tools = [] } = input;
  const isFast = input.speedMode === 'fast';
  const speedNotice = `当前 ${provider.name} 的 ${provider.protocol} 协议没有可验证的优先服务层，已按标准速度运行。`;
  // An explicit `text` or `native` setting wins; only other settings consult the rejections
  // remembered under this provider's key.
  const needsTextProtocol =
    provider.toolTransport === 'text' ||
    (provider.toolTransport !== 'native' && rejectedNativeToolProfiles.has(nativeToolCapabilityKey(provider)));
  // A list given by the caller is used even when empty, since `??` falls back to the history only
  // for null or undefined. Without tools the transport is `native` even under a `text` setting,
  // which keeps the protocol text out of the prompt. A fast run gets either the priority tier or a
  // notice, never both.
  return {
    provider,
    apiKey,
    signal,
    onDelta,
    instructions: baseSystemInstructions(input.professionalProfile, input.additionalInstructions),
    items:
      input[conversation.list] ?? input.history.map(({ role, content }) => conversation.textMessage(role, content)),
    tools,
    actionLimit: effectiveActionLimit(input.toolActionLimit),
    textToolNonce: input.textToolNonce ?? randomUUID(),
    wantsPriorityTier: isFast && Boolean(wire?.hasPriorityTier),
    reasoningPlan: nativeReasoningPlan(provider, input.reasoningEffort, input.verbosity),
    notices: isFast && !wire?.hasPriorityTier ? [speedNotice] : [],
    refused: new Set(),
    marksCache: tools.length > 0 && takesCacheMarks(provider),
    toolTransport: tools.length && needsTextProtocol ? 'text' : 'native',
  };
}

export function systemText({ instructions, toolTransport, tools, textToolNonce, actionLimit }: ModelCall): string {
  if (toolTransport === 'native') return instructions;
  return `${instructions}\n\n${textToolProtocolInstruction(tools, textToolNonce, actionLimit)}`;
}

/**
 * Empty in text mode, so tools aren't offered in both ways at once. This also lets
 * `switchToTextProtocol` succeed at most once per call.
 */
export function nativeTools(call: ModelCall): readonly AgentToolDefinition[] {
  return call.toolTransport === 'native' ? call.tools : [];
}

/** Switches the call to the text action protocol when this failure refuses its native tools and it may switch. */
export function switchToTextProtocol(call: ModelCall, status: number | undefined, detail: string): boolean {
  const maySwitch = nativeTools(call).length > 0 && call.provider.toolTransport !== 'native';
  if (!maySwitch || !isNativeToolRejection(status, detail)) return false;
  call.toolTransport = 'text';
  call.refused.add('tools');
  return true;
}

/** Only after a success: a request that is too long or malformed fails with such words too, and proves nothing. */
export function rememberRefusals({ provider, refused, reasoningPlan }: ModelCall): void {
  if (refused.has('cache')) rememberCacheMarkRefusal(provider);
  if (refused.has('tools')) rejectedNativeToolProfiles.add(nativeToolCapabilityKey(provider));
  if (refused.has('reasoning') && reasoningPlan) rememberNativeReasoningRejection(provider, reasoningPlan);
}

export function callResult(call: ModelCall, reply: DecodedReply): ProviderStreamResult {
  const { toolTransport, notices } = call;
  // Spreading `false` adds nothing, so `capabilityDowngrade` is absent rather than empty when
  // there are no notices.
  const outcome = { toolTransport, ...(notices.length > 0 && { capabilityDowngrade: notices.join(' ') }) };
  if (toolTransport === 'native') return { ...reply, ...outcome };

  // Both native fields are left out of a text-mode result; its actions are parsed from the reply's
  // text instead.
  const { assistantToolMessage: _message, nativeContinuation: _continuation, ...kept } = reply;
  const actions = parseHostTextToolActions(reply.text, call.textToolNonce, call.tools, call.actionLimit);
  // `kept` comes first so that the parsed `text` and `toolCalls` replace the reply's raw ones.
  return {
    ...kept,
    ...outcome,
    text: actions.visibleText,
    toolCalls: actions.calls,
    textToolNonce: call.textToolNonce,
    textToolAssistantText: actions.assistantText,
    textToolProtocolRejection: isCutEnvelope(reply, actions) ? refusals.argumentsCutOff() : actions.rejectionReason,
  };
}

/**
 * Reaching the output limit doesn't prove a cut by itself: the parser must also have rejected the
 * envelope, and the text must lack the ending that `endsActions` looks for. A complete but invalid
 * envelope thus keeps the parser's own reason.
 */
const isCutEnvelope = ({ ending }: DecodedReply, { rejectionReason, assistantText }: HostActionParseResult) =>
  ending === 'output-limit' && rejectionReason !== undefined && !endsActions(assistantText);

/** Asking again for what the model's own rules forbid would only cost. */
/** Why a service says that it gave no answer. Asking again would cost the same and end the same. */
const REASONS_FOR_NO_ANSWER: Record<ReplyEnding, string> = {
  refused: '模型依据其安全规则没有回答。可以换一种说法，或换用其他模型。',
  'output-limit': '模型把输出上限用在了思考上，没有写出回答。可以调低推理强度，或把任务分成几步。',
};

/**
 * A known `ending` overrides the caller's message and `retryable` flag; both count only when the
 * service gave no reason.
 */
export function emptyReplyError({ ending }: DecodedReply, message: string, retryable: boolean): ProviderRequestError {
  return ending
    ? new ProviderRequestError(REASONS_FOR_NO_ANSWER[ending])
    : new ProviderRequestError(message, retryable);
}

/** A refused envelope counts: the model is asked to repair it. */
export function holdsActions({ toolCalls, textToolProtocolRejection }: ProviderStreamResult): boolean {
  return toolCalls.length > 0 || textToolProtocolRejection !== undefined;
}
