/*
 * Answers which endpoints and models a provider offers, by merging its live model list with
 * built-in presets and the user's configuration. A request without a required key gets the presets
 * at once; otherwise a cached snapshot is returned, or the live list is fetched under a time limit
 * and merged. Successful snapshots stay in a map shared by the whole module for ten minutes.
 * Callers receive their own copies, and a failed fetch turns into a note on the presets.
 */
import { errorMessage } from '../../contracts/errors.ts';
import {
  type CatalogProvider,
  normalizeProviderBaseUrl,
  type ProviderCatalogEndpoint,
  type ProviderCatalogModel,
  type ProviderCatalogSnapshot,
} from '../../contracts/providers.ts';
import { withoutSecrets } from '../base/secret-quotes.ts';
import { withinLimits } from '../base/time-limit.ts';
import { listBedrockModels } from './aws-bedrock.ts';
import { parseLiveModels } from './catalog/live-models.ts';
import { MODEL_LIST_TIMEOUT_MS, modelListHeaders, modelListUrl, withBodyExcerpt } from './catalog/model-list.ts';
import { presets } from './catalog/presets.ts';
import { fetchWithSystemNetworkFallback } from './provider-network.ts';

const CACHE_LIFETIME_MS = 600_000;
const MAX_DETAIL_LENGTH = 180;
/**
 * These providers are asked even without a key, although they may require one for other calls.
 */
const PUBLIC_MODEL_LISTS = ['openrouter'];
const CONFIGURED_LABEL = '当前配置';

interface LiveList {
  models: ProviderCatalogModel[];
  /** A reading of the monotonic clock. */
  answeredAtMs: number;
}

const cache = new Map<string, { expiresAt: number; snapshot: ProviderCatalogSnapshot }>();

/**
 * Needs no network, so it serves both as the answer when nothing live is available and as the base
 * onto which a live list is merged.
 */
function fallbackSnapshot(provider: CatalogProvider): ProviderCatalogSnapshot {
  const { endpoints: presetEndpoints = [], models: presetModels = [] } = presets[provider.id] ?? {};
  const configuredUrl = normalizeProviderBaseUrl(provider.baseUrl);
  const endpoints = new Map<string, ProviderCatalogEndpoint>();
  endpoints.set(configuredUrl, { baseUrl: configuredUrl, label: CONFIGURED_LABEL, source: 'configured' });
  // Setting a key that a Map already holds keeps its position. A preset equal to the configured
  // address therefore stays first, but with the preset's label and source.
  for (const [baseUrl, label] of presetEndpoints) endpoints.set(baseUrl, { baseUrl, label, source: 'official-preset' });

  const models = presetModels.map(
    ([id, label, contextBudgetTokens]): ProviderCatalogModel => ({
      id,
      label,
      contextBudgetTokens,
      source: 'official-preset',
    }),
  );
  const configuredModel = provider.model.trim();
  // The configured model stays selectable even if no preset knows it. A blank one adds nothing.
  if (configuredModel && !models.some(({ id }) => id === configuredModel))
    models.push({ id: configuredModel, label: CONFIGURED_LABEL, source: 'configured' });
  return {
    providerId: provider.id,
    fetchedAt: new Date().toISOString(),
    live: false,
    source: 'official-presets',
    endpoints: [...endpoints.values()],
    models,
  };
}

function modelHeaders(provider: CatalogProvider, apiKey: string): Record<string, string> {
  const headers: Record<string, string> = modelListHeaders(provider, apiKey, 'Quillfen/0.39 model-catalog');
  if (provider.authMode === 'none') delete headers['anthropic-version'];
  return headers;
}

async function fetchLiveList(provider: CatalogProvider, apiKey: string, signal: AbortSignal): Promise<LiveList> {
  if (provider.protocol === 'bedrock') {
    const listed = await listBedrockModels(provider.baseUrl, apiKey, signal);
    return { models: listed.map((model) => ({ ...model, source: 'live' })), answeredAtMs: performance.now() };
  }
  const headers = modelHeaders(provider, apiKey);
  const response = await fetchWithSystemNetworkFallback(modelListUrl(provider), { headers, signal });
  // Read before the body is consumed, so the latency leaves out downloading and parsing the list.
  const answeredAtMs = performance.now();
  if (!response.ok)
    throw new Error(withBodyExcerpt(`HTTP ${response.status}`, await response.text(), MAX_DETAIL_LENGTH));
  return { models: parseLiveModels(await response.json()), answeredAtMs };
}

async function liveSnapshot(
  provider: CatalogProvider,
  apiKey: string,
  timeoutMs: number,
): Promise<ProviderCatalogSnapshot> {
  const start = performance.now();
  const live = await withinLimits({ timeout: { ms: timeoutMs, message: '在线模型目录请求超时。' } }, (signal) =>
    fetchLiveList(provider, apiKey, signal),
  );
  const fallback = fallbackSnapshot(provider);
  // Live rows go in first and presets only fill the gaps, so for an id known to both the
  // provider's own data wins.
  const models = new Map(live.models.map((model) => [model.id, model]));
  for (const model of fallback.models) if (!models.has(model.id)) models.set(model.id, model);

  const isBedrock = provider.protocol === 'bedrock';
  const emptyNote = isBedrock
    ? 'Bedrock 未返回可用的文本模型，已保留官方推荐项。'
    : '在线接口未返回可用的文本生成模型，已保留官方推荐项。';
  // The live fields must come after the spread fallback to replace its values. Spreading false
  // adds nothing, so the error key exists only when the live list was empty; such an answer still
  // counts as live.
  return {
    ...fallback,
    live: true,
    source: isBedrock || presets[provider.id]?.models ? 'live-api+official-presets' : 'live-api',
    models: [...models.values()],
    latencyMs: Math.round(live.answeredAtMs - start),
    ...(!live.models.length && { error: emptyNote }),
  };
}

/** The provider's own model list merged with the recommendations. Never rejects: a problem is a note on the presets. */
export async function discoverProviderCatalog(
  provider: CatalogProvider,
  apiKey = '',
  force = false,
  timeoutMs = MODEL_LIST_TIMEOUT_MS,
): Promise<ProviderCatalogSnapshot> {
  if (!apiKey && provider.requiresApiKey && !PUBLIC_MODEL_LISTS.includes(provider.id))
    return { ...fallbackSnapshot(provider), error: '配置 API Key 后可获取该账号实际可用的模型。' };

  // Holds whether there is an API key, not the key itself, so the secret does not end up in the
  // map. Lists fetched with and without one are kept apart.
  const key = [provider.id, provider.protocol, normalizeProviderBaseUrl(provider.baseUrl), Boolean(apiKey)].join('\n');
  // Forcing skips only the reading: the new result still replaces the entry.
  const cached = force ? undefined : cache.get(key);
  if (cached && cached.expiresAt > Date.now()) return structuredClone(cached.snapshot);
  try {
    const snapshot = await liveSnapshot(provider, apiKey, timeoutMs);
    // The caller gets the original and the cache a copy, so later changes to the one do not show
    // in the other. The lifetime counts from the arrival of the answer.
    cache.set(key, { expiresAt: Date.now() + CACHE_LIFETIME_MS, snapshot: structuredClone(snapshot) });
    return snapshot;
  } catch (error) {
    // A failure is not cached, so the next call tries again. The message may quote the provider's
    // response, so the API key is taken out before it is shown.
    return { ...fallbackSnapshot(provider), error: `在线刷新未完成：${withoutSecrets(errorMessage(error), [apiKey])}` };
  }
}
