// Readers of a reply document or stream frame. Gateways wrap the service's own payload in envelopes of their own.

import { asList, asRecord, asText, isFiniteNumber, isRecord, type JsonObject } from '../../../contracts/values.ts';
import type { TokenUsage } from '../stream-types.ts';

const MAX_ENVELOPE_DEPTH = 3;
/**
 * Shared by all readers that find no record, and frozen so that none of them can change it for the
 * others.
 */
const EMPTY: JsonObject = Object.freeze({});

export const recordsOf = (value: unknown): JsonObject[] => asList(value).filter(isRecord);
/**
 * A frame without a usable index is taken to speak of the first item.
 */
export const indexOf = (value: unknown): number => (isFiniteNumber(value) ? value : 0);

function firstRecord(list: unknown): JsonObject {
  return Array.isArray(list) && isRecord(list[0]) ? list[0] : EMPTY;
}
export const firstChoice = (payload: JsonObject) => firstRecord(payload.choices);
export const firstCandidate = (payload: JsonObject) => firstRecord(payload.candidates);
export const firstCandidateContent = (payload: JsonObject) => asRecord(firstCandidate(payload).content);

/** The `text` members of a list of parts, or only of the parts of the given types. */
export function joinedText(parts: unknown, ...types: string[]): string {
  return recordsOf(parts)
    .filter((part) => !types.length || types.includes(asText(part.type)))
    .map((part) => asText(part.text))
    .join('');
}

/** Without the parts in which a model thinks aloud. */
export function joinedAnswer(parts: unknown): string {
  return joinedText(recordsOf(parts).filter(({ thought }) => thought !== true));
}

/** Nearly no frame has one, and a stream has tens of thousands: they skip the walk through the layers. */
const hasEnvelope = (frame: JsonObject) => Boolean(frame.data || frame.result || frame.response || frame.body);

/** The frame, then what its envelopes hold, breadth first. */
export function providerPayloadLayers(frame: JsonObject): JsonObject[] {
  const layers = [frame];
  // Each round opens one more layer. For `{ data: { result: A }, body: B }` the order is the
  // frame, `data`, B, then A. Searches take the first hit, so outer layers win over inner ones.
  for (let level = [frame], depth = 0; depth < MAX_ENVELOPE_DEPTH; depth++) {
    level = level.flatMap(({ data, result, response, body }) => [data, result, response, body].filter(isRecord));
    layers.push(...level);
  }
  return layers;
}

/**
 * The key's presence is enough, even if its value is null or empty.
 */
const holdsReply = (layer: JsonObject) =>
  'choices' in layer ||
  'delta' in layer ||
  'candidates' in layer ||
  'message' in layer ||
  'content' in layer ||
  'output' in layer ||
  'output_text' in layer;

export function providerPayload(frame: JsonObject): JsonObject {
  if (!hasEnvelope(frame)) return frame;
  const layers = providerPayloadLayers(frame);
  // A layer with a reply wins over one that has only usage, however deep it lies: `{ usage, data:
  // { choices } }` gives the inner `data`.
  return layers.find(holdsReply) ?? layers.find((layer) => 'usage' in layer || 'usageMetadata' in layer) ?? frame;
}

/** A message's content counts even when it is empty. */
function contentText(message: unknown, ...types: string[]): string | undefined {
  const { content } = asRecord(message);
  if (typeof content === 'string') return content;
  return Array.isArray(content) ? joinedText(content, ...types) : undefined;
}

function outputText(output: unknown): string {
  const parts = recordsOf(output).flatMap((item) => asList(item.content));
  return joinedText(parts, 'output_text', 'text').trim();
}

/**
 * The order decides when a layer has several of these. Places ending in `|| undefined` pass an
 * empty text on to the next. The two that return `contentText` directly end the search even with
 * an empty string.
 */
const TEXT_PLACES: ((layer: JsonObject) => string | undefined)[] = [
  (layer) => asText(layer.output_text) || undefined,
  (layer) => outputText(layer.output) || undefined,
  (layer) => contentText(firstChoice(layer).message),
  (layer) => joinedText(layer.content, 'text') || undefined,
  (layer) => contentText(layer.message, 'text'),
  (layer) => joinedAnswer(firstCandidateContent(layer).parts) || undefined,
];

export function extractResponseText(document: JsonObject): string {
  // Tries all places on one layer before it opens the next.
  for (const layer of providerPayloadLayers(document)) {
    for (const read of TEXT_PLACES) {
      const text = read(layer);
      if (text !== undefined) return text;
    }
  }
  return '';
}

function layerUsage(layer: JsonObject): TokenUsage | undefined {
  const { response, delta, usage, usageMetadata, prompt_eval_count: promptCount, eval_count: replyCount } = layer;
  const ofResponse = isRecord(response) ? response.usage : undefined;
  const ofDelta = isRecord(delta) ? delta.usage : undefined;
  // Leaves early for the many frames without counts, before any list is built.
  if (!(ofResponse || ofDelta || usage || usageMetadata) && (promptCount ?? replyCount) === undefined) return undefined;

  const places = [ofResponse, asRecord(ofDelta).tokens, usage].map(asRecord);
  const { prompt_tokens: promptTokens, completion_tokens: completionTokens } = asRecord(usage);
  const { promptTokenCount, candidatesTokenCount, thoughtsTokenCount } = asRecord(usageMetadata);
  // The first finite number wins, so a null or missing count in one place falls through to the
  // next.
  const inputs = [...places.map((place) => place.input_tokens), promptTokens, promptTokenCount, promptCount];
  const outputs = [...places.map((place) => place.output_tokens), completionTokens, candidatesTokenCount, replyCount];
  const [inputTokens, answerTokens] = [inputs.find(isFiniteNumber), outputs.find(isFiniteNumber)];
  // Thinking tokens are reported beside the answer's and are added to them: 10 for the answer and
  // 30 for thoughts give 40. Thoughts alone count as well.
  const outputTokens = isFiniteNumber(thoughtsTokenCount) ? (answerTokens ?? 0) + thoughtsTokenCount : answerTokens;
  // One known count is enough for a result; the other then stays undefined.
  return (inputTokens ?? outputTokens) === undefined ? undefined : { inputTokens, outputTokens };
}

export function usageFromPayload(payload: JsonObject): TokenUsage | undefined {
  if (!hasEnvelope(payload)) return layerUsage(payload);
  // Stops at the outermost layer that has counts, so usage repeated further in isn't added a
  // second time.
  for (const layer of providerPayloadLayers(payload)) {
    const usage = layerUsage(layer);
    if (usage) return usage;
  }
  return undefined;
}

/** What the services reported; estimates don't enter. */
export function combinedUsage(a: TokenUsage | undefined, b: TokenUsage | undefined): TokenUsage | undefined {
  // Adding 100 reported input tokens to an estimate leaves 100. With nothing reported the sum is
  // undefined, not zero.
  const reported = [a, b].filter((usage) => usage && !usage.estimate);
  if (!reported.length) return undefined;
  return {
    inputTokens: reported.reduce((sum, usage) => sum + (usage?.inputTokens ?? 0), 0),
    outputTokens: reported.reduce((sum, usage) => sum + (usage?.outputTokens ?? 0), 0),
  };
}
