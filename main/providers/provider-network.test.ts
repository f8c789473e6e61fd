/*
 * Covers the two routes to a service, direct and through the system's proxy: when the second is
 * tried, how long its success is remembered, what an error says and how a proxy is found. The
 * first test uses real local sockets, while the others pass in senders, a clock, an environment or
 * command output. Remembered hosts outlive a test, so one that relies on the memory needs a host
 * of its own.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { discoverProviderCatalog } from './provider-catalog.ts';
import { fetchWithSystemNetworkFallback, type HttpSender } from './provider-network.ts';
import { systemProxyFor } from './system-proxy.ts';
import { ask, serviceFor } from './test-calls.ts';

afterEach(() => vi.unstubAllEnvs());

test('a service that only the proxy can reach answers through it', async () => {
  const service = await serviceFor({ text: ['经过', '代理'], pauseMs: 5 });
  const tunnels: unknown[] = [];
  const proxy = createServer().on('connect', (request, client) => {
    tunnels.push(request.url);
    // Whatever address the client asks for, the tunnel ends at the local service.
    const upstream = connect(Number(new URL(service.origin).port), '127.0.0.1');
    // The client waits for this answer before it sends anything through the tunnel.
    client.write('HTTP/1.1 200 OK\r\n\r\n');
    client.on('error', () => upstream.destroy()).pipe(upstream);
    upstream.on('error', () => client.destroy()).pipe(client);
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void proxy.close());
  vi.stubEnv('http_proxy', `127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  vi.stubEnv('no_proxy', 'other.test');

  // An address that refuses at once, needs no name server, and is not exempt from the proxy.
  expect((await ask(service.provider('direct', { baseUrl: 'http://0.0.0.0:2/v1' }))).text).toBe('经过代理');
  const baseUrl = 'http://0.0.0.0:2/v1';
  const catalog = { id: 'p', protocol: 'openai-compatible', baseUrl, model: '', requiresApiKey: false } as const;
  expect((await discoverProviderCatalog(catalog)).live).toBe(true);
  // One tunnel for the question and one for the catalog; a direct attempt doesn't show up here.
  expect(tunnels).toEqual(['0.0.0.0:2', '0.0.0.0:2']);
});

test('a host that only the system route reached is asked that way first, for ten minutes', async () => {
  const tried: string[] = [];
  const clock = { ms: 0 };
  const dead: HttpSender = async (_url, _init, hasNext) => {
    tried.push(hasNext ? 'hurried' : 'patient');
    throw new Error('dead');
  };
  const working: HttpSender = async () => {
    tried.push('system');
    return new Response();
  };
  const ask = () => fetchWithSystemNetworkFallback('https://walled.test/v1', {}, dead, working, () => clock.ms);
  for (const minutes of [0, 1, 9, 10]) {
    clock.ms = minutes * 60_000;
    await ask();
  }
  // At minute 0 the direct route fails and the system's is remembered until 600,000 ms. Minutes 1
  // and 9 go straight to it without extending that time. At minute 10 the clock is no longer below
  // the limit, so the direct route is tried first again.
  expect(tried.join(' ')).toBe('hurried system system system hurried system');
});

test('two failures are reported together, without the key; a stop is not tried again', async () => {
  const refused = () => Promise.reject(new Error('fetch failed', { cause: { code: 'ECONNREFUSED' } }));
  const leaking = vi.fn(() => Promise.reject(new Error('bad header sk-abcdef123456-xyz')));
  // The first error is named by the code in its `cause`, the second by its message with the key
  // cut out.
  await expect(fetchWithSystemNetworkFallback('', {}, refused, leaking)).rejects.toThrow(
    '常规通道 ECONNREFUSED；系统通道 bad header sk-[redacted]',
  );
  await expect(fetchWithSystemNetworkFallback('', { signal: AbortSignal.abort() }, refused, leaking)).rejects.toThrow(
    'fetch failed',
  );
  // That one call belongs to the first request: after an abort the second route isn't asked.
  expect(leaking).toHaveBeenCalledOnce();
});

test.each([
  ['https://api.example.com', 'http://proxy:1'],
  ['https://notlab.cn', 'http://proxy:1'],
  ['https://gpu:8443', 'http://proxy:1'],
  ['https://gpu:9000', undefined],
  ['https://a.lab.cn', undefined],
  ['https://10.1.2.3', undefined],
  ['http://localhost:11434', undefined],
  ['http://127.0.0.2', undefined],
  ['http://[::1]:1234', undefined],
])('the environment sends %s through %s', async (url, proxy) => {
  // `.lab.cn` covers `a.lab.cn` but not `notlab.cn`, and `gpu:9000` exempts that port alone, so
  // `gpu:8443` still uses the proxy. Loopback addresses bypass it without being listed.
  const env = { ALL_PROXY: 'proxy:1', NO_PROXY: '.lab.cn, 10.0.0.0/8,gpu:9000' };
  expect(await systemProxyFor(new URL(url), { env })).toBe(proxy);
});

// The three outputs say the same in different forms: HTTPS goes through port 2 of `h`, and
// 192.168.x.x is exempt. The Windows value also lists port 1 for HTTP, which must not be picked
// here.
test.each([
  [
    'win32',
    '    ProxyEnable    REG_DWORD    0x1\r\n    ProxyServer    REG_SZ    http=h:1;https=h:2\r\n    ProxyOverride    REG_SZ    192.168.*;<local>\r\n',
  ],
  [
    'darwin',
    '<dictionary> {\n  ExceptionsList : <array> {\n    0 : *.local\n    1 : 192.168.0.0/16\n  }\n  HTTPSEnable : 1\n  HTTPSPort : 2\n  HTTPSProxy : h\n}',
  ],
  [
    'linux',
    [" mode 'manual'", " ignore-hosts ['a', '192.168.0.0/16']", ".https host 'h'", '.https port 2']
      .map((line) => `org.gnome.system.proxy${line}`)
      .join('\n'),
  ],
] as const)('the settings of %s name a proxy and its exceptions', async (platform, output) => {
  // The empty environment leaves the platform's settings as the source of the proxy.
  const proxyFor = (url: string) => systemProxyFor(new URL(url), { env: {}, platform, run: async () => output });
  expect(await proxyFor('https://api.example.com')).toBe('http://h:2');
  expect(await proxyFor('https://192.168.1.5')).toBeUndefined();
});
