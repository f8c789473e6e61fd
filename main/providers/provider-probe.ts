/*
 * Asks a provider for its model list to learn whether its address and key work, and turns a
 * failure into a result instead of an exception. `probeProvider` sets the time limit and measures
 * the delay, `fetchModelIds` tries the addresses in order, and `listedModelIds` reads the ids from
 * either form of list.
 */
import { errorMessage } from '../../contracts/errors.ts';
import type { CatalogProvider, ProviderProbeResult } from '../../contracts/providers.ts';
import { asList, asRecord, asText, distinct, parseJson } from '../../contracts/values.ts';
import { withoutSecrets } from '../base/secret-quotes.ts';
import { withinLimits } from '../base/time-limit.ts';
import { listBedrockModels } from './aws-bedrock.ts';
import { MODEL_LIST_TIMEOUT_MS, modelListHeaders, modelListUrl, withBodyExcerpt } from './catalog/model-list.ts';
import { directEndpoints } from './families/versioned-address.ts';
import { responseLooksLikeHtml } from './provider-errors.ts';
import { fetchWithSystemNetworkFallback } from './provider-network.ts';
import { recordsOf } from './reply/payload.ts';

const MAX_MODELS = 200;
const MAX_DETAIL_LENGTH = 240;

function listedModelIds(payload: unknown): string[] {
  const { data, models } = asRecord(payload);
  // An entry that names no methods is kept, since nothing says that it can't generate; one that
  // names others but not `generateContent` is dropped.
  const generating = recordsOf(models).filter((model) => {
    const methods = asList(model.supportedGenerationMethods);
    return !methods.length || methods.includes('generateContent');
  });
  // `models/abc` becomes `abc`, and an entry without a name falls back to its display name. Ids
  // that come out empty are left for `probeProvider` to filter.
  return [
    ...recordsOf(data).map(({ id }) => asText(id)),
    ...generating.map(({ name, displayName }) => asText(name).replace(/^models\//, '') || asText(displayName)),
  ];
}

async function fetchModelIds(provider: CatalogProvider, apiKey: string, signal: AbortSignal): Promise<string[]> {
  const { protocol, baseUrl } = provider;
  if (protocol === 'bedrock') return (await listBedrockModels(baseUrl, apiKey, signal)).map(({ id }) => id);

  const headers = modelListHeaders(provider, apiKey, 'Quillfen/0.5 provider-probe');
  let failure = '未找到可用的模型目录端点。';
  for (const url of protocol === 'direct' ? directEndpoints(baseUrl, '/models') : [modelListUrl(provider)]) {
    const response = await fetchWithSystemNetworkFallback(url, { headers, signal });
    const body = await response.text();
    if (!response.ok) {
      failure = withBodyExcerpt(`HTTP ${response.status}`, body, MAX_DETAIL_LENGTH);
      // 404 and 405 suggest a wrong path, so the next address is worth a try; any other error
      // status, such as 401, ends the search with its own message.
      if (response.status !== 404 && response.status !== 405) break;
    } else if (responseLooksLikeHtml(response, body)) {
      failure = '端点返回了网页而不是模型 JSON。';
    } else {
      const payload = parseJson(body);
      // The first body that parses ends the search, even when it lists no models.
      if (payload !== undefined) return listedModelIds(payload);
      failure = withBodyExcerpt('端点返回非 JSON 数据', body, MAX_DETAIL_LENGTH);
    }
  }
  throw new Error(failure);
}

/** Whether the provider answers with this key and offers the configured model. Never rejects. */
export async function probeProvider(
  provider: CatalogProvider,
  apiKey = '',
  timeoutMs = MODEL_LIST_TIMEOUT_MS,
): Promise<ProviderProbeResult> {
  const failed = { providerId: provider.id, ok: false, models: [] };
  if (provider.requiresApiKey && !apiKey) return { ...failed, latencyMs: 0, error: '尚未配置 API Key。' };
  const start = performance.now();
  const latencyMs = () => Math.round(performance.now() - start);
  try {
    // One limit covers all addresses together, not each of them.
    const ids = await withinLimits({ timeout: { ms: timeoutMs, message: '连接超时。' } }, (signal) =>
      fetchModelIds(provider, apiKey, signal),
    );
    const models = distinct(ids.filter((id) => id.trim())).slice(0, MAX_MODELS);
    // For an empty list this is `false`, and spreading that adds nothing: the field stays absent,
    // because the service said nothing about its models.
    const availability = models.length > 0 && { configuredModelAvailable: models.includes(provider.model) };
    return { providerId: provider.id, ok: true, latencyMs: latencyMs(), models, ...availability };
  } catch (error) {
    // The message may quote a response body, and that could repeat the key.
    return { ...failed, latencyMs: latencyMs(), error: withoutSecrets(errorMessage(error), [apiKey]) };
  }
}
