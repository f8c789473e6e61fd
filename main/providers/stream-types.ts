import type { HistoryMessage } from '../../contracts/run.ts';
import type { ReasoningEffort, SpeedMode, Verbosity } from '../../contracts/task.ts';
import type { AgentToolDefinition, ToolCall } from '../../contracts/tools.ts';
import type { JsonObject } from '../../contracts/values.ts';

/** One conversation in the item shapes of the API families. A request sends only the list of its own family. */
export interface ProviderConversationState {
  responseInput: JsonObject[];
  chatMessages: JsonObject[];
  anthropicMessages: JsonObject[];
  googleContents: JsonObject[];
}

export interface ProviderStreamInput extends Partial<ProviderConversationState> {
  /** Sent where the family's own list is absent. */
  history: HistoryMessage[];
  professionalProfile: string;
  tools?: readonly AgentToolDefinition[];
  /** How many tool actions one reply may carry. */
  toolActionLimit?: number;
  /**
   * Marks the envelopes of the text action protocol. Kept for a whole conversation, it lets the service reuse the tool
   * catalogue; without it each call makes its own.
   */
  textToolNonce?: string;
  additionalInstructions?: string;
  reasoningEffort: ReasoningEffort;
  verbosity: Verbosity;
  speedMode: SpeedMode;
}

export interface ProviderStreamCallbacks {
  signal: AbortSignal;
  /** A piece may end in half a surrogate pair. */
  onDelta: (text: string) => void;
}

export interface TokenUsage {
  inputTokens?: number;
  outputTokens?: number;
  /** Stands alone, where the service reported nothing: good enough for a price, not for a token limit. */
  estimate?: { inputTokens: number; outputTokens: number };
}

/** Why a reply is not whole. */
export type ReplyEnding = 'output-limit' | 'refused';

/** What a family reads from a reply. */
export interface DecodedReply {
  text: string;
  usage?: TokenUsage;
  /** Absent when the reply is whole. After `output-limit`, `isCutOff` tells which call must not run. */
  ending?: ReplyEnding;
  toolCalls: ToolCall[];
  rawOutput?: JsonObject[];
  assistantToolMessage?: JsonObject;
  anthropicContent?: JsonObject[];
  googleContent?: JsonObject;
  /** The items to keep as the provider-native record of this reply. */
  nativeContinuation?: JsonObject[];
}

export interface ProviderStreamResult extends DecodedReply {
  /** Tells the user which optional capabilities the call went without. */
  capabilityDowngrade?: string;
  toolTransport: 'native' | 'text';
  /** Under the text protocol: what no tool result may show to the model. */
  textToolNonce?: string;
  /** The model's whole text, action envelope included. */
  textToolAssistantText?: string;
  textToolProtocolRejection?: string;
}
