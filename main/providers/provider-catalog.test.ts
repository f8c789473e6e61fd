/*
 * Tests the provider probe and the model catalog against a real HTTP server on the loopback
 * address. Each case tells the listing helper which paths answer and with what, and gets back a
 * provider that points at that server together with the requests it received. The probe cases
 * check which address is used and how failures are worded; the catalog cases check merging,
 * caching and fallback notes. Two further tests compare the preset tables and parse live rows
 * without any server.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { providerDefaults } from '../../contracts/provider-presets.ts';
import type { CatalogProvider } from '../../contracts/providers.ts';
import { parseLiveModels } from './catalog/live-models.ts';
import { presets } from './catalog/presets.ts';
import { discoverProviderCatalog } from './provider-catalog.ts';
import { probeProvider } from './provider-probe.ts';

// The Bedrock test changes an environment variable, which would otherwise leak into later tests.
afterEach(() => vi.unstubAllEnvs());

/** A path that is not listed never gets an answer. */
async function listing(
  answers: Record<string, [status: number, body: unknown]>,
  fields: Partial<CatalogProvider> = {},
) {
  // Filled while the test runs, so its length tells a cached answer from a new request.
  const requests: IncomingMessage[] = [];
  const server = createServer((request, response) => {
    requests.push(request);
    const [status, body] = answers[request.url ?? ''] ?? [];
    // A string goes out as it is, which lets a case send HTML or broken JSON; anything else is
    // serialized.
    if (status) response.writeHead(status).end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  // Port 0 lets the system choose a free port, so it can be read only after the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Requests that got no answer keep their connections open, and close alone would wait for them.
  onTestFinished(() => server.close().closeAllConnections());
  const baseUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  const provider: CatalogProvider = {
    id: 'p',
    protocol: 'direct',
    baseUrl,
    model: 'b',
    requiresApiKey: true,
    ...fields,
  };
  return { provider, requests };
}

describe('probe', () => {
  test('goes on to the second address of a direct provider and reads both list dialects', async () => {
    const models = [{ name: 'models/b' }, { name: 'c', supportedGenerationMethods: ['embedContent'] }];
    // The 404 on the first path sends the probe on to the second. There the repeated "a" is listed
    // once, "models/b" loses its prefix and "c", which can only embed, is dropped.
    const { provider } = await listing({
      '/v1/models': [404, ''],
      '/models': [200, { data: [{ id: 'a' }, { id: 'a' }], models }],
    });
    expect(await probeProvider(provider, 'key')).toMatchObject({
      ok: true,
      models: ['a', 'b'],
      configuredModelAvailable: true,
    });
  });

  // Without an answer the short timeout of 50 ms decides. The 401 shows that a line break in the
  // body becomes a space, and the last two rows that the message comes from the second address
  // once the first gave no usable list.
  test.each<[Record<string, [number, string]>, string, string, number?]>([
    [{}, '', '尚未配置 API Key。'],
    [{}, 'key', '连接超时。', 50],
    [{ '/v1/models': [401, 'bad\nkey'] }, 'key', 'HTTP 401 · bad key'],
    [{ '/v1/models': [200, 'x'], '/models': [200, '<html>'] }, 'key', '端点返回了网页而不是模型 JSON。'],
    [{ '/v1/models': [405, ''], '/models': [200, 'x'] }, 'key', '端点返回非 JSON 数据 · x'],
  ])('%j with the key "%s" reports %s', async (answers, key, error, timeoutMs) => {
    const { provider } = await listing(answers);
    expect(await probeProvider(provider, key, timeoutMs)).toMatchObject({ ok: false, models: [], error });
  });

  test('lists the current text models of Bedrock', async () => {
    // The first name must be trimmed, the second is dropped as legacy and the third as blank,
    // which leaves only "b".
    const modelSummaries = [
      { modelId: ' b ' },
      { modelId: 'old', modelLifecycle: { status: 'LEGACY' } },
      { modelId: ' ' },
    ];
    const { provider } = await listing({ '/foundation-models?byOutputModality=TEXT': [200, { modelSummaries }] });
    // Leads the Bedrock request to the local server instead of the real service.
    vi.stubEnv('AWS_ENDPOINT_URL_BEDROCK', provider.baseUrl);
    const secret = JSON.stringify({ accessKeyId: 'id', secretAccessKey: 'secret', region: 'us-east-1' });
    expect(await probeProvider({ ...provider, protocol: 'bedrock' }, secret)).toMatchObject({
      ok: true,
      models: ['b'],
    });
  });
});

describe('catalog', () => {
  test('merges the live list before the presets and keeps it until it is forced', async () => {
    // Dated models come first, newest before older, then the undated one. The speech model is left
    // out, and the missing preset and the configured "b" follow the live rows.
    const data = [
      { id: 'undated' },
      { id: 'deepseek-v4-flash', created: 1 },
      { id: 'new', created: 2 },
      { id: 'TTS-1' },
    ];
    const { provider, requests } = await listing(
      { '/api/tags': [200, { data }] },
      { id: 'deepseek', protocol: 'ollama' },
    );
    const snapshot = await discoverProviderCatalog(provider, 'key');
    expect(snapshot).toMatchObject({ live: true, source: 'live-api+official-presets' });
    expect(snapshot.models.map(({ id }) => id)).toEqual([
      'new',
      'deepseek-v4-flash',
      'undated',
      'deepseek-v4-pro',
      'b',
    ]);
    expect(requests[0]?.headers.authorization).toBe('Bearer key');

    // Emptying the returned list must not reach the cache: the next call still finds five models
    // and sends no second request.
    snapshot.models.length = 0;
    expect((await discoverProviderCatalog(provider, 'key')).models).toHaveLength(5);
    expect(requests).toHaveLength(1);
    await discoverProviderCatalog(provider, 'key', true);
    expect(requests).toHaveLength(2);
  });

  // The first row asks for a key and needs no server. The openrouter rows go online without one,
  // and each problem comes back as a note beside the configured model.
  test.each<[Record<string, [number, string]>, string, string, number?]>([
    [{}, 'p', '配置 API Key 后可获取该账号实际可用的模型。'],
    [{}, 'openrouter', '在线刷新未完成：在线模型目录请求超时。', 50],
    [{ '/models': [500, 'down'] }, 'openrouter', '在线刷新未完成：HTTP 500 · down'],
    [{ '/models': [200, '[]'] }, 'openrouter', '在线接口未返回可用的文本生成模型，已保留官方推荐项。'],
  ])('%j for %s notes %s', async (answers, id, error, timeoutMs) => {
    const { provider } = await listing(answers, { id });
    expect(await discoverProviderCatalog(provider, '', false, timeoutMs)).toMatchObject({
      error,
      models: [{ id: 'b' }],
    });
  });

  test('a configured preset address is listed once, first', async () => {
    // The address equals a preset once its trailing slash is gone. It keeps the first place of the
    // configured entry but takes the label of the preset.
    const { endpoints } = await discoverProviderCatalog({
      id: 'deepseek',
      protocol: 'direct',
      baseUrl: 'https://api.deepseek.com/v1/',
      model: '',
      requiresApiKey: true,
    });
    expect(endpoints.map(({ label }) => label)).toEqual(['DeepSeek v1 兼容地址', 'DeepSeek OpenAI 兼容 API']);
  });

  test('the first endpoint of each preset is the address with which the store starts', () => {
    // Two separate tables hold these addresses, and this fails as soon as one is changed without
    // the other.
    const defaults = Object.fromEntries(providerDefaults().map(({ id, baseUrl }) => [id, baseUrl]));
    expect(Object.fromEntries(Object.entries(presets).map(([id, { endpoints }]) => [id, endpoints[0]?.[0]]))).toEqual(
      defaults,
    );
  });

  test('a live row keeps only what it says', () => {
    const models = [
      { name: 'models/g', displayName: 'G', inputTokenLimit: '10000000', created: 1e20 },
      {
        id: 'o',
        context_length: 4096,
        supported_parameters: ['tools'],
        architecture: { input_modalities: 'text|image' },
      },
      { id: 'r', reasoning: { supported_efforts: [' low ', ''], mandatory: false }, capabilities: { vision: false } },
      { name: 'e', endpoints: ['embed'] },
      { name: 'd', is_deprecated: true },
    ];
    // The strict comparison also fails on keys that are present but undefined. The limit sent as
    // text is read as a number and cut from 10,000,000 to 2,000,000, the impossible date is
    // ignored, and the embedding and deprecated rows are gone.
    expect(parseLiveModels({ models })).toStrictEqual([
      { id: 'g', label: 'G', contextBudgetTokens: 2_000_000, source: 'live' },
      { id: 'o', supportsNativeTools: true, supportsVision: true, source: 'live' },
      { id: 'r', reasoningEfforts: ['low'], reasoningRequired: false, supportsVision: false, source: 'live' },
    ]);
  });
});
