// Reads a provider's own model list, in whichever of the known dialects it comes.

import type { ProviderCatalogModel } from '../../../contracts/providers.ts';
import { MAX_CONTEXT_BUDGET_TOKENS, MIN_CONTEXT_BUDGET_TOKENS } from '../../../contracts/settings.ts';
import { asList, asRecord, asText, isFiniteNumber, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import { recordsOf } from '../reply/payload.ts';

/**
 * Applied after sorting, so the undated and oldest models are the ones cut.
 */
const MAX_LIVE_MODELS = 120;
const MAX_EFFORTS = 8;
const MAX_EFFORT_LENGTH = 24;
/**
 * Matches anywhere in the id and in either case, so `gpt-image-1` is left out because of `image`.
 */
const EXCLUDED_MODEL =
  /embedding|embed-|moderation|whisper|transcri|tts|audio|speech|realtime|image|veo|video|dall-e|rerank/i;

const firstText = (...values: unknown[]) => values.find((value) => typeof value === 'string');
/**
 * `false` is an answer too: an earlier `false` wins over a later `true`, so the order of the
 * arguments is the order of precedence.
 */
const firstFlag = (...values: unknown[]) => values.find((value) => typeof value === 'boolean');

/**
 * A single string may hold several entries: `text, image|file` gives `text`, `image` and `file`.
 */
function stringList(value: unknown): string[] {
  const entries = typeof value === 'string' ? value.split(/[,|]/) : asList(value);
  return entries.map((entry) => trimmedText(entry)).filter(Boolean);
}

/** An empty list says nothing. */
function listNames(list: unknown[], pattern: RegExp): boolean | undefined {
  return list.length ? list.some((entry) => pattern.test(asText(entry))) : undefined;
}

/**
 * The two limits act differently: a count below the minimum is dropped as unknown, while one above
 * the maximum is lowered to it. Numeric strings are accepted.
 */
function clampContext(value: unknown): number | undefined {
  const tokens = typeof value === 'string' ? Number(value) : value;
  if (!isFiniteNumber(tokens) || tokens < MIN_CONTEXT_BUDGET_TOKENS) return undefined;
  return Math.min(MAX_CONTEXT_BUDGET_TOKENS, Math.round(tokens));
}

/**
 * Numbers are read as Unix seconds: 1_700_000_000 becomes `2023-11-14T22:13:20.000Z`. The check
 * comes before the conversion because `toISOString` throws on an invalid date.
 */
function toIsoDate(value: unknown): string | undefined {
  const date = new Date(isFiniteNumber(value) ? value * 1_000 : asText(value));
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString();
}

/**
 * A row is turned away just for what it states. One with neither list passes, since `undefined` is
 * not `false`; a list of endpoints without any chat entry fails.
 */
function generatesText(row: JsonObject): boolean {
  const methods = asList(row.supportedGenerationMethods ?? row.supported_actions);
  return (
    row.is_deprecated !== true &&
    listNames(asList(row.endpoints), /chat/i) !== false &&
    listNames(methods, /generateContent|generateMessage/i) !== false
  );
}

/**
 * Whatever the row doesn't state comes out as `undefined`, and `liveModel` strips those members.
 */
function modelFields(row: JsonObject): Omit<ProviderCatalogModel, 'id' | 'source'> {
  const reasoning = asRecord(row.reasoning);
  const capabilities = asRecord(row.capabilities);
  const efforts = stringList(asList(reasoning.supported_efforts)).slice(0, MAX_EFFORTS);
  // Services put modalities in different places, so the five are pooled. They decide vision only
  // if neither explicit vision flag is a boolean.
  const modalities = [
    row.input_modalities,
    row.modalities,
    row.supported_inputs,
    asRecord(row.architecture).input_modalities,
    capabilities.input_modalities,
  ].flatMap(stringList);
  // The pattern is anchored, so `parallel_tool_calls` alone doesn't count. A filled list without a
  // match gives `false`, an empty one `undefined`.
  const takesToolParameters = listNames(asList(row.supported_parameters), /^(?:tools|tool_choice|function_calling)$/i);
  return {
    label: firstText(row.display_name, row.displayName),
    contextBudgetTokens: clampContext(row.context_length ?? row.max_input_tokens ?? row.inputTokenLimit),
    createdAt: toIsoDate(row.created ?? row.created_at),
    reasoningEfforts: efforts.length ? efforts : undefined,
    defaultReasoningEffort: trimmedText(reasoning.default_effort, MAX_EFFORT_LENGTH) || undefined,
    reasoningRequired: firstFlag(reasoning.mandatory),
    supportsReasoningBudget: firstFlag(reasoning.supports_max_tokens),
    supportsNativeTools: firstFlag(capabilities.function_calling, row.supports_tools, takesToolParameters),
    supportsVision: firstFlag(
      capabilities.vision,
      row.supports_vision,
      listNames(modalities, /image|vision|pdf|file/i),
    ),
  };
}

function liveModel(row: JsonObject): ProviderCatalogModel[] {
  // `models/gemini-2.5-pro` becomes `gemini-2.5-pro`, and the exclusion pattern is tested on the
  // shortened id.
  const id = (firstText(row.id, row.name, row.baseModelId) ?? '').replace(/^models\//, '').trim();
  if (!id || EXCLUDED_MODEL.test(id) || !generatesText(row)) return [];
  const known = Object.entries(modelFields(row)).filter(([, value]) => value !== undefined);
  // An array of one or none lets `flatMap` convert and filter in a single pass.
  return [{ id, ...Object.fromEntries(known), source: 'live' }];
}

const creationTime = ({ createdAt }: ProviderCatalogModel) =>
  createdAt ? Date.parse(createdAt) : Number.MIN_SAFE_INTEGER;

/** Newest first; undated models follow in the service's order. */
export function parseLiveModels(body: unknown): ProviderCatalogModel[] {
  const { data, models } = asRecord(body);
  return recordsOf(Array.isArray(data) ? data : models)
    .flatMap(liveModel)
    .sort((a, b) => creationTime(b) - creationTime(a))
    .slice(0, MAX_LIVE_MODELS);
}
