// What an API family has to say about itself. Everything else in this room is the same for all families.

import type { HistoryMessage } from '../../../contracts/run.ts';
import type { AuthMode, ProviderConfig } from '../../../contracts/settings.ts';
import type { AgentToolDefinition, ToolCall } from '../../../contracts/tools.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import type { DecodedReply, ProviderConversationState } from '../stream-types.ts';

export interface ConversationShape {
  list: keyof ProviderConversationState;
  textMessage(role: HistoryMessage['role'], text: string): JsonObject;
  visualMessage(blocks: JsonObject[], text: string): JsonObject;
  toolCallTurn(reply: DecodedReply): JsonObject[];
  toolResult(call: Pick<ToolCall, 'id' | 'name'>, output: string, failed: boolean): JsonObject;
  /** Present where the results of a round go back together, as one message. */
  resultsTurn?(results: JsonObject[]): JsonObject;
  /** The assistant's turn before a host audit. `items` is a copy of what the model sent, and may be empty. */
  draftTurn(items: JsonObject[], draft: string): JsonObject[];
  /** Present where a turn's own items are kept for the next turn. May change `items`, which is a copy. */
  withFinalText?(items: JsonObject[], text: string): JsonObject[];
}

export type ImageDetail = 'low' | 'high';

export interface VisualShape {
  textBlock(text: string): JsonObject;
  imageBlock(mimeType: string, base64: string, detail: ImageDetail): JsonObject;
  /** Absent where PDF pages have to go as images. `ordinal` counts the documents of a message from 1. */
  pdfBlock?(name: string, base64: string, ordinal: number): JsonObject;
}

/** Reads the frames of one streamed reply. */
export interface ReplyReader {
  /** The frame's visible text; throws when it reports a failure. `payload` is the frame without envelopes. */
  read(frame: JsonObject, payload: JsonObject): string;
  finish(reply: Pick<DecodedReply, 'text' | 'usage' | 'ending'>): DecodedReply;
}

export interface ContextControl {
  /** The request with more context, after the service found its input too long; nothing when there is no more. */
  enlarge(body: JsonObject, provider: ProviderConfig): JsonObject | undefined;
  /** Called when the service has answered the body. */
  keep(body: JsonObject, provider: ProviderConfig): void;
}

export interface HttpWire {
  url(provider: ProviderConfig): string;
  /** What the authentication mode `auto` means here. */
  keyMode: Exclude<AuthMode, 'auto'>;
  headers?: Record<string, string>;
  hasPriorityTier?: true;
  streamsJsonLines?: true;
  body(provider: ProviderConfig, system: string, items: JsonObject[]): JsonObject;
  /** Makes the service reuse the beginning of an earlier request, where it doesn't do so by itself. */
  cacheFields?: JsonObject;
  /** Sets the limits that follow from the rest of the body. Called before every sending. */
  withLimits?(body: JsonObject, provider: ProviderConfig): JsonObject;
  /** For a service that sets up as much context as the request says. */
  context?: ContextControl;
  toolFields(tools: readonly AgentToolDefinition[], actionLimit: number): JsonObject;
  /** The members of `body` that change when the system text does. */
  systemFields(system: string, body: JsonObject): JsonObject;
  /**
   * The `type` of the frames that hold a piece of the reply and nothing else, where the family has one. Nearly all of a
   * stream are such frames: they are searched neither for envelopes nor for token counts.
   */
  pieceType?: string;
  createReader(): ReplyReader;
  /** Reads a reply that came as one JSON document. */
  readDocument(document: JsonObject, payload: JsonObject): Omit<DecodedReply, 'text'>;
}

export interface ProviderFamily {
  conversation: ConversationShape;
  visual: VisualShape;
  /** Absent where a client library makes the request. */
  wire?: HttpWire;
}

export const plainMessage: ConversationShape['textMessage'] = (role, content) => ({ role, content });
export const typedText = (text: string): JsonObject => ({ type: 'text', text });
export const dataUrl = (mimeType: string, base64: string) => `data:${mimeType};base64,${base64}`;

/** The model's own items stand in the conversation, with any reasoning they carry; the draft only without them. */
export function ownItemsOrDraft(textMessage: ConversationShape['textMessage']): ConversationShape['draftTurn'] {
  return (items, draft) => (items.length ? items : [textMessage('assistant', draft)]);
}
