/*
 * Exercises page reading from the address to the finished record, against local sites in place of
 * the internet. The first tests cover address clean-up and the guard against private networks on
 * their own; the others call `readPage` on an engine and check redirects, charsets, limits,
 * time-outs and the fallback client. `reader` starts the sites and wires their `fetch` and
 * `lookup` into a new engine, so the tests share no state.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { endlessPage, redirectTo, type SiteRoute, startLocalSites } from '../../testing/local-sites.ts';
import { testLookup } from '../../testing/local-network.ts';
import { normalizedUrl } from './addresses.ts';
import { assertPublicUrl } from './public-network.ts';
import { WebResearchEngine, type WebResearchOptions } from './web-research-engine.ts';

const GBK_WHEAT = Buffer.from('d0a1c2f3', 'hex');
/**
 * The number in the path is the count of redirects still to come: `/5` takes exactly five to reach
 * `/0`, and `/6` is one too many.
 */
const hops: SiteRoute = ({ url }) =>
  url.pathname === '/0' ? '到达' : redirectTo(`/${Number(url.pathname.slice(1)) - 1}`);
const typed = (type: string, body: string | Uint8Array) => ({ headers: { 'content-type': type }, body });

async function reader(routes: Record<string, SiteRoute>, options: WebResearchOptions = {}) {
  const { fetch, lookup } = await startLocalSites(routes);
  return new WebResearchEngine({ fetch, lookup, ...options });
}

test('an address loses its fragment and its tracking', () => {
  expect(normalizedUrl('HTTP://A.Example/p?UTM_source=x&id=a%20b#top')).toBe('http://a.example/p?id=a+b');
  expect(normalizedUrl('https://a.example/?gclid=1')).toBe('https://a.example/');
  expect(normalizedUrl('ftp://a.example/')).toBeUndefined();
});

test.each([
  ...['localhost', 'nas.local', '2130706433', '10.1.2.3', '172.31.0.1', '100.64.0.1', '0.0.0.0', '239.1.1.1'].map(
    (host) => [host, '不允许读取本机或私有网络地址。'],
  ),
  ['intranet.example', '目标域名解析到私有或不可用网络地址。'],
  ['[::ffff:7f00:1]', 'ENOTFOUND'],
])('the guard refuses %s', async (host, refusal) => {
  await expect(assertPublicUrl(`http://${host}/`, { lookup: testLookup })).rejects.toThrow(refusal);
});

test.each([
  [['198.18.0.7', '2001:db8::1'], true],
  [['::ffff:192.168.1.1'], false],
  [['FD12::1'], false],
  [['fe80::1%eth0'], false],
  [[], false],
])('a name that resolves to %j passes: %s', async (addresses, passes) => {
  const checked = assertPublicUrl('http://fdroid.example/', { lookup: async () => addresses });
  expect(await checked.then(Boolean, () => false)).toBe(passes);
});

test('an IPv6 literal is refused even when the resolver answers for every name', async () => {
  for (const host of ['[::1]', '[::ffff:7f00:1]']) {
    await expect(assertPublicUrl(`http://${host}/`, { lookup: async () => ['198.18.0.7'] })).rejects.toThrow('私有');
  }
});

// The client needs 300 ms to start and the time-out is 50 ms, so the read succeeds only if the
// clock starts after `startClient` is done.
test("a client's slow start isn't charged to the time-out", async () => {
  const start = sleep(300);
  const fetch = () => start.then(() => new Response('到达'));
  const engine = new WebResearchEngine({ fetch, startClient: () => start, lookup: testLookup, timeoutMs: 50 });
  expect((await engine.readPage('http://a.example/')).text).toBe('到达');
});

// The last two rows exceed 100,000 bytes and are therefore parsed in the worker. The 50,000 `<br>`
// tags also need more than the first round of tag reading, yet their short text isn't marked as
// truncated.
test.each<[string, SiteRoute, object]>([
  ['five redirects', hops, { url: 'http://a.example/5', finalUrl: 'http://a.example/0', text: '到达' }],
  ["the header's charset", typed('text/plain; charset=GBK', GBK_WHEAT), { text: '小麦' }],
  ['Windows-1252', typed('text/plain; charset=windows-1252', Buffer.from([0x35, 0x96, 0x37])), { text: '5–7' }],
  [
    "the page's charset",
    typed(
      'text/html',
      Buffer.concat([Buffer.from('<meta http-equiv="Content-Type" content="text/html; charset=gb2312">'), GBK_WHEAT]),
    ),
    { text: '小麦' },
  ],
  ['JSON', typed('application/ld+json', '{ "a": [1, 2] }'), { text: '{"a":[1,2]}' }],
  ['long markup', `<title>长</title>${'<br>'.repeat(50_000)}尾`, { title: '长', text: '长 尾', truncated: false }],
  ['a long text', '字'.repeat(80_000), { text: '字'.repeat(60_000), truncated: true }],
])('reads a page with %s', async (_, route, page) => {
  expect(await (await reader({ '*': route })).readPage('http://a.example/5#x')).toMatchObject(page);
});

// A 302 without a target isn't followed and fails like any other bad status.
test.each<[string, SiteRoute]>([
  ['网页重定向超过 5 次。', hops],
  ['不允许读取本机或私有网络地址。', redirectTo('http://127.0.0.1/')],
  ['网页读取失败（HTTP 302）。', { status: 302 }],
  ['暂不支持直接读取 image/png。', typed('image/png', 'x')],
  ['页面超过 5 MB 读取上限。', endlessPage],
])('fails with %s', async (message, route) => {
  await expect((await reader({ '*': route })).readPage('http://a.example/6')).rejects.toThrow(message);
});

// One site never answers and the other stalls after its first byte, so the time-out must cover
// both the headers and the body.
test('a time-out is an ordinary error, and only the stop signal an abort', async () => {
  const engine = await reader(
    {
      'silent.example': () => undefined,
      'stalling.example': (_, response) => void response.writeHead(200, { 'content-type': 'text/plain' }).write('x'),
    },
    { timeoutMs: 200 },
  );
  for (const host of ['silent', 'stalling']) {
    await expect(engine.readPage(`http://${host}.example/`)).rejects.toMatchObject({
      name: 'Error',
      message: expect.stringContaining('超时'),
    });
  }
  // The caller's signal fires at 10 ms, well before the engine's own 200 ms.
  await expect(engine.readPage('http://silent.example/', AbortSignal.timeout(10))).rejects.toMatchObject({
    name: 'AbortError',
  });
});

test('the fallback client takes over a cancelled redirect and all later hops', async () => {
  const { fetch, lookup } = await startLocalSites({ '*': hops });
  let primaryCalls = 0;
  // Only the first call reports a cancelled redirect. Had the primary client been asked for a
  // later hop, the first read would have failed too; the second read shows that other errors don't
  // reach the fallback.
  const primary = () => Promise.reject(new Error(primaryCalls++ === 0 ? 'Redirect was cancelled' : 'net::ERR_FAILED'));
  const engine = new WebResearchEngine({ fetch: primary, redirectFallbackFetch: fetch, lookup });
  expect((await engine.readPage('http://a.example/2')).text).toBe('到达');
  await expect(engine.readPage('http://a.example/2')).rejects.toThrow('ERR_FAILED');
});
