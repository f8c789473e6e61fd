import { expect, test } from 'vitest';
import type { RetrievalProgress } from '../../../../contracts/retrieval.ts';
import { redirectTo, type SiteRoute, startLocalSites } from '../../../testing/local-sites.ts';
import { webSearchContext } from '../evidence-block.ts';
import type { WebSearchInput } from '../records.ts';
import { WebResearchEngine, type WebResearchOptions } from '../web-research-engine.ts';
import { sourceKind } from './source-kind.ts';

const feed = (...items: [title: string, link: string][]) =>
  `<rss>${items.map(([title, link]) => `<item><title><![CDATA[${title}]]></title><link>${link}</link></item>`).join('')}</rss>`;

async function search(routes: Record<string, SiteRoute>, input: WebSearchInput, options: WebResearchOptions = {}) {
  const { fetch, lookup, requests } = await startLocalSites(routes);
  const reports: RetrievalProgress[] = [];
  const engine = new WebResearchEngine({ fetch, redirectFallbackFetch: fetch, lookup, ...options });
  const response = await engine.search(input, undefined, (progress) => reports.push(progress));
  // Requests are filtered when this is called, so it sees everything the sites have received up to
  // then.
  return { response, reports, requestsTo: (host: string) => requests.filter(({ url }) => url.hostname === host) };
}

// Names match at a dot only: `sun.org` isn't `un.org`, and `signature.com` isn't `nature.com`. A
// leading `news.` doesn't outweigh the `edu.cn` ending.
test.each(
  Object.entries({
    'un.org': 'official',
    'sun.org': 'general',
    'news.cau.edu.cn': 'official',
    'link.springer.com': 'academic',
    'signature.com': 'general',
    'bbc.co.uk': 'news',
  }),
)('%s is %s', (domain, kind) => expect(sourceKind(domain)).toBe(kind));

// Bing and 360 both find the ministry's page, once with a tracking parameter and a trailing slash
// and once without. The two must become one record that lists both providers and carries the title
// from 360. The result on `x.example` falls to the domain filter.
test('a Chinese search merges, ranks, filters and reads', async () => {
  const { response, reports, requestsTo } = await search(
    {
      'www.bing.com': feed(
        ['小麦价格行情', 'https://shop.example/a'],
        ['小麦价格', 'https://www.moa.gov.cn/p/?utm_source=x'],
        ['无关', 'https://x.example/'],
      ),
      'www.so.com': `<li class="res-list"><h3 class="res-title"><a href="https://www.so.com/link?m=1" data-mdurl="https://www.moa.gov.cn/p"><em>小</em><em>麦</em>价格公告</a></h3><p class="res-desc">最低收购价</p></li>
        <li class="res-list"><a href="https://www.so.com/link?m=2">小麦价格</a></li>`,
      'www.moa.gov.cn': '<meta name="date" content="2026-03-05">每斤 1.19 元',
    },
    {
      query: ' 小麦　价格 ',
      freshness: 'week',
      fetchPages: 5,
      domains: ['HTTPS://MOA.gov.cn/x', 'moa.gov.cn', 'shop.example'],
    },
  );
  // The ideographic space becomes a plain one, and the two spellings of the ministry's domain
  // collapse into a single `site:` term.
  expect(Object.fromEntries(requestsTo('www.bing.com')[0]?.url.searchParams ?? [])).toEqual({
    q: '小麦 价格 (site:moa.gov.cn OR site:shop.example)',
    format: 'rss',
    count: '24',
    mkt: 'zh-CN',
    filters: 'ex1:"ez2"',
  });
  // `shop.example` has no route, so its page fails with a 404 while the record itself stays.
  expect(response.records).toMatchObject([
    {
      title: '小麦价格公告',
      snippet: '最低收购价',
      providers: ['bing-rss', 'so360'],
      score: 0.825,
      page: { ok: true, excerpt: '每斤 1.19 元' },
    },
    { domain: 'shop.example', score: 0.7175, page: { ok: false, error: '网页读取失败（HTTP 404）。' } },
  ]);
  expect(reports[0]).toMatchObject({
    message: '正在并行查询 Bing、360 搜索。',
    sources: [{ status: 'waiting' }, { status: 'waiting' }],
  });
  // Both attempts to read a page count as completed, but only the successful one as verified.
  expect(reports.at(-1)).toMatchObject({
    phase: 'completed',
    verificationCompleted: 2,
    publisherVerified: 1,
    message: '实时网页检索返回 2 条；已读取 1 个来源原页。',
  });
  expect(webSearchContext(response)).toMatch(
    /1\. 小麦价格公告\n {3}URL: .*\n {3}域名: moa.gov.cn；类型: official；发布时间: 2026-03-05.*；发现源: bing-rss\+so360/,
  );
});

// The first DuckDuckGo result is an advertisement, so only two of its three links count. Its
// snippet must not slide on to the next result, which has none. A 307 repeats the method and the
// body, so the Tavily key in the body has to be held back as well as the Brave key in the header.
test('an English search asks all keyed providers, and no key follows a redirect to another origin', async () => {
  const { response, requestsTo } = await search(
    {
      'html.duckduckgo.com': `<a class="result__a" href="https://duckduckgo.com/l/?uddg=https%3A%2F%2Fduckduckgo.com%2Fy.js%3Fad_domain%3Dshop.example">Soil carbon, buy now</a>
        <a class="result__snippet">advertisement</a><a class="result__a" href="https://bare.example/">Bare</a>
        <a class="result__a" href="//duckduckgo.com/l/?uddg=https%3A%2F%2Fsoil.example%2Fa&amp;rut=1">Soil</a><a class="result__snippet"><b>carbon</b></a>`,
      'www.bing.com': { status: 403 },
      'api.search.brave.com': redirectTo('https://mirror.example/', 307),
      'api.tavily.com': redirectTo('https://mirror.example/', 307),
      'mirror.example': {
        json: {
          web: { results: [{ title: 'Soil', url: 'https://soil.example/a' }] },
          results: [{ title: 'Soil', url: 'https://soil.example/a/' }],
        },
      },
    },
    { query: 'soil carbon', freshness: 'any' },
    { braveApiKey: 'brave-secret', tavilyApiKey: 'tavily-secret' },
  );
  expect(response.sources.map(({ provider, count, error }) => [provider, error ?? count])).toEqual([
    ['duckduckgo', 2],
    ['bing-rss', 'HTTP 403'],
    ['brave', 1],
    ['tavily', 1],
  ]);
  // The two spellings of the soil address, with and without a trailing slash, are one record.
  expect(response.records.map(({ url, snippet, score }) => [url, snippet, score])).toEqual([
    ['https://soil.example/a', 'carbon', 0.7675],
    ['https://bare.example/', '', 0.0675],
  ]);
  // A 403 isn't tried again, unlike the empty feed in the next test.
  expect(requestsTo('www.bing.com')).toHaveLength(1);
  expect(requestsTo('api.search.brave.com')[0]?.headers['x-subscription-token']).toBe('brave-secret');
  expect(requestsTo('api.tavily.com')[0]?.body).toContain('tavily-secret');
  expect(JSON.stringify(requestsTo('mirror.example'))).not.toContain('secret');
});

// An empty feed is a source that worked and found nothing, so it stays `ok` after its second
// request; the bot check does not.
test('a bot check is a failed source, and an empty feed is asked for once more', async () => {
  const { response, reports, requestsTo } = await search(
    { 'html.duckduckgo.com': '<form id="challenge-form"></form>', 'www.bing.com': feed() },
    { query: 'soil' },
  );
  expect(response.sources.map(({ ok }) => ok)).toEqual([false, true]);
  expect(requestsTo('www.bing.com')).toHaveLength(2);
  expect(reports.at(-1)?.message).toBe('当前检索式尚未取得网页结果；1/2 个发现源已响应，需要更换或放宽检索式。');
});

/**
 * Each visit takes one answer off the list: an empty page first, then a result. A third visit
 * would find the list used up.
 */
const firstVisits = ['', '<li class="res-list"><a href="https://a.example/">小麦</a></li>'];

// A number as the outcome is the count of records, a string the error. A blank answer earns one
// more visit; a request for a human check or a plain statement that nothing was found is final.
test.each<[string, SiteRoute, string | number, number]>([
  ['answers the second visit', () => firstVisits.shift(), 1, 2],
  ['stays silent', ' ', '360 搜索没有返回内容。', 2],
  ['asks for a person', redirectTo('https://qcaptcha.so.com/?ret=1'), '360 搜索要求人机验证，未返回结果。', 1],
  ['finds nothing', '<p>抱歉，未找到相关结果</p>', 0, 1],
])('360 %s', async (_, answer, outcome, visits) => {
  const { response, requestsTo } = await search(
    { 'www.bing.com': feed(), 'www.so.com': answer, 'qcaptcha.so.com': '<form></form>' },
    { query: '小麦' },
  );
  expect(response.sources.map(({ error, count }) => error ?? count)).toEqual([0, outcome]);
  expect(requestsTo('www.so.com')).toHaveLength(visits);
});

// The first title matches all the unquoted words but lacks the name, so it must go.
test('a quoted name keeps only the records that hold it', async () => {
  const { response } = await search(
    { 'www.bing.com': feed(['土壤学教授名单', 'https://a.example/'], ['张三', 'https://b.example/']) },
    { query: '“张三” 土壤学教授名单' },
  );
  expect(response.records.map(({ title }) => title)).toEqual(['张三']);
});

// The site offers the notice only to a query that starts with `site:` and its home page to all
// others. The notice among the records therefore proves that a second, narrower search was made.
test("the ministry's own notices are asked for when none was found", async () => {
  const { response } = await search(
    {
      'www.bing.com': ({ url }) =>
        feed([
          '酸化耕地治理',
          url.searchParams.get('q')?.startsWith('site:') ? 'https://www.moa.gov.cn/n' : 'https://www.moa.gov.cn/',
        ]),
    },
    { query: '农业农村部 酸化耕地' },
  );
  expect(response.records.map(({ url }) => url)).toContain('https://www.moa.gov.cn/n');
});

// One character is too few and 501 are too many. The `%#` puts the row's index in the test name,
// not the long query.
test.each([
  ['土', '请输入至少 2 个字符的检索词。'],
  ['土'.repeat(501), '网页检索式不能超过 500 个字符。'],
])('a query of the wrong length is refused (%#)', async (query, refusal) => {
  // This engine has no local sites behind it, so the refusal has to come before a request is sent.
  await expect(new WebResearchEngine().search({ query })).rejects.toThrow(refusal);
});
