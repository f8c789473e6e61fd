/*
 * Turns whatever the stored settings hold as providers into a complete list of provider
 * configurations. Each record is read field by field against a fallback, which is the preset with
 * the same id or else a blank provider, and an old local Ollama entry is then converted. Presets
 * that no stored record covers are appended after the stored ones.
 */
import {
  AUTH_MODES,
  PROVIDER_PROTOCOLS,
  type ProviderConfig,
  REASONING_TRANSPORTS,
  TOOL_TRANSPORTS,
  VISION_TRANSPORTS,
} from '../../../contracts/settings.ts';
import { type JsonObject, oneOf, trimmedText } from '../../../contracts/values.ts';
import { readContextBudget } from '../context-budget.ts';
import { distinctBoundedStrings, filledText, readRecords, withoutAbsent } from '../stored-values.ts';
import { blankProvider, OLLAMA_BASE_URL, providerDefaults } from '../../../contracts/provider-presets.ts';

export const MAX_MODEL_ID_LENGTH = 300;
const MAX_SELECTED_MODELS = 64;
const RETIRED_PROVIDER_ID = 'qianfan';
const OLLAMA_COMPATIBLE_URL = /^http:\/\/(127\.0\.0\.1|localhost):11434\/v1\/?$/i;

export function cleanSelectedModels(value: unknown): string[] {
  return distinctBoundedStrings(value, MAX_SELECTED_MODELS, MAX_MODEL_ID_LENGTH);
}

const textOr = (value: unknown, fallback: string) => (typeof value === 'string' ? value : fallback);
const flagOr = (value: unknown, fallback: boolean) => (typeof value === 'boolean' ? value : fallback);

/** Reads a stored entry; `fallback` supplies its id and whatever it lacks. */
export function readProvider(stored: JsonObject, fallback: ProviderConfig): ProviderConfig {
  // A bad field falls back on its own, so it does not cost the rest of the entry. The three
  // transports and `authMode` fall back to 'auto' rather than to the preset, and `configured`
  // needs a literal true.
  const provider: ProviderConfig = withoutAbsent({
    id: fallback.id,
    name: textOr(stored.name, fallback.name),
    protocol: oneOf(PROVIDER_PROTOCOLS, stored.protocol, fallback.protocol),
    baseUrl: textOr(stored.baseUrl, fallback.baseUrl),
    model: textOr(stored.model, fallback.model),
    selectedModels: cleanSelectedModels(stored.selectedModels),
    draftModel: trimmedText(stored.draftModel, MAX_MODEL_ID_LENGTH),
    configured: stored.configured === true,
    custom: flagOr(stored.custom, fallback.custom),
    requiresApiKey: flagOr(stored.requiresApiKey, fallback.requiresApiKey),
    region: oneOf(['international', 'domestic', 'local'], stored.region, fallback.region),
    contextBudgetTokens: readContextBudget(stored.contextBudgetTokens) ?? fallback.contextBudgetTokens,
    reasoningTransport: oneOf(REASONING_TRANSPORTS, stored.reasoningTransport, 'auto'),
    toolTransport: oneOf(TOOL_TRANSPORTS, stored.toolTransport, 'auto'),
    visionTransport: oneOf(VISION_TRANSPORTS, stored.visionTransport, 'auto'),
    authMode: oneOf(AUTH_MODES, stored.authMode, 'auto'),
    encryptedApiKey: filledText(stored.encryptedApiKey),
  });
  // A configured entry must offer its model for selection: `model: 'm'` with an empty list becomes
  // `['m']`. An entry that is not configured may keep an empty list.
  if (provider.configured && provider.selectedModels.length === 0) {
    provider.selectedModels = cleanSelectedModels([provider.model]);
  }
  return provider;
}

/** Older versions reached the local Ollama server through its compatibility layer. */
function withNativeOllama(provider: ProviderConfig): ProviderConfig {
  const { id, custom, protocol, baseUrl } = provider;
  // All four conditions must hold, so a custom provider, or one moved to another protocol or
  // address, keeps its own connection.
  const isOld = id === 'ollama' && !custom && protocol === 'openai-compatible' && OLLAMA_COMPATIBLE_URL.test(baseUrl);
  return isOld ? { ...provider, protocol: 'ollama', baseUrl: OLLAMA_BASE_URL } : provider;
}

export function readProviders(value: unknown): ProviderConfig[] {
  const presets = providerDefaults();
  const providers = readRecords(value, (stored) => {
    const id = filledText(stored.id);
    // A record without a usable id has nothing to match a preset by, so it yields no provider,
    // like the retired id.
    if (!id || id === RETIRED_PROVIDER_ID) return undefined;
    return withNativeOllama(readProvider(stored, presets.find((preset) => preset.id === id) ?? blankProvider(id)));
  });
  // The comparison by id lets a stored entry take the place of its preset instead of standing
  // beside it.
  return [...providers, ...presets.filter((preset) => !providers.some(({ id }) => id === preset.id))];
}
