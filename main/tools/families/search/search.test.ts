/*
 * Runs the search tools in a tool workspace against scholarly sites started for the test. `open`
 * joins the sites, the research engines and a terminology engine into one set of services, and
 * hands back a runner, the sites and a switch that takes the network away. The tests then look at
 * refusals made before a request goes out, at the difference between no hits and no answers, and
 * at the shape and size of what the model gets.
 */
import { describe, expect, test } from 'vitest';
import {
  articlePage,
  enginesOn,
  type Paper,
  PUBLISHER,
  publisherAddress,
  STRAW_PAPERS,
  startScholarlySites,
} from '../../../testing/scholarly-sites.ts';
import { TerminologyEngine } from '../../../research/terminology.ts';
import { toolWorkspace } from '../../testing.ts';

const { meta, longTerm } = STRAW_PAPERS;

/**
 * Starts fresh sites on each call, so a test that cuts the network or changes a route does not
 * disturb another. The web page given beside the papers is found by the exact query `straw news`
 * and by no longer one.
 */
async function open(papers: Paper[] = []) {
  const sites = await startScholarlySites(papers, [
    { title: meta.title, url: publisherAddress(meta), foundBy: /^straw news$/ },
  ]);
  const terms = new TerminologyEngine({ fetch: (url, init) => sites.fetch(url, init) });
  // `search` is handed over as a bare function, so it is bound to keep its engine as `this`.
  const services = { ...enginesOn(sites).services, terminologySearch: terms.search.bind(terms) };
  const workspace = toolWorkspace();
  // Parses the output as well, so a tool whose output is not JSON fails here whatever the test
  // goes on to check.
  const run = async (name: string, args: object) => {
    const result = await workspace.run(name, args, services);
    return { ...result, data: JSON.parse(result.output) };
  };
  // Overwrites the routes that exist at the time of the call, so it has to come after the sites
  // have been opened and any extra route has been set.
  const cutNetwork = () => Object.keys(sites.routes).forEach((route) => (sites.routes[route] = { status: 503 }));
  return { sites, run, cutNetwork };
}

test.each([
  ['research_search', { query: '今年最新 100 篇文献' }, '检索对象缺失'],
  ['research_search', { query: 'straw', limit: 2.5 }, 'limit 必须是 1–20 之间的整数。'],
  ['research_search_batch', { objective: '秸秆还田', queries: ['最新论文'] }, '至少需要 1 条含真实对象的检索式'],
  ['web_search', { query: '最新论文' }, '网页检索对象缺失'],
  ['investigate_academic_person', { name: '张伟是谁' }, '请仅传入需核验的完整姓名。'],
  ['agent_reach_query', {}, '当前运行环境未启用 Agent Reach。'],
])('%s refuses %j', async (name, args, message) => {
  const { sites, run } = await open();
  await expect(run(name, args)).rejects.toThrow(message);
  // An empty request log shows that the refusal came from the arguments or the absent service,
  // before the network was used.
  expect(sites.requests).toEqual([]);
});

test.each([
  ['research_search', { query: '秸秆 无效应' }],
  ['research_search_batch', { objective: '秸秆还田', queries: ['秸秆 无效应'] }],
  ['web_search', { query: '最新政策' }],
])('%s fails when nobody answers, but not for lack of hits', async (name, args) => {
  // The intact sites answer without a hit, which counts as a completed search. The second `open`
  // gives the same query sites that all answer 503, and that counts as failed.
  expect((await (await open()).run(name, args)).failed).toBe(false);
  const { run, cutNetwork } = await open();
  cutNetwork();
  expect((await run(name, args)).failed).toBe(true);
});

describe('outputs', () => {
  test('research_search parts citable records from the rest', async () => {
    // The page of `longTerm` says 2001 while its search record says 2018. That conflict moves it
    // to the candidates, and `meta` stays citable.
    const { run } = await open([meta, { ...longTerm, onPage: { year: 2001 } }]);
    const { data, label, detail } = await run('research_search', { query: 'straw soil' });
    expect(label).toBe('检索完成：straw soil');
    expect(detail).toContain('期刊官网 1 条，冲突 1 条。当前回答可直接使用 1 条，1 条需继续');
    expect(data.formalRecords).toMatchObject([{ doi: meta.doi, abstract: meta.abstract, independentSourceCount: 6 }]);
    expect(data.candidateRecordsNotForCitation).toMatchObject([{ reason: '发表年份冲突：检索记录 2018，官方页 2001' }]);
  });

  test.each([
    ['research_search', { query: 'straw soil' }],
    ['research_search_batch', { objective: 'straw soil', queries: ['straw soil'] }],
  ])('%s tells each fact of a record once', async (name, args) => {
    const { sites, run } = await open([meta]);
    const institutions = ['Nanjing Agricultural University', 'Hunan University', 'Academy of Sciences'];
    const tags = institutions.map(
      (institution) => `<meta name="citation_author_institution" content="${institution}">`,
    );
    // Routes are keyed by host name. The publisher's page is replaced by the same article with
    // three institution tags added, so the institutions have a source to be read from.
    sites.routes[new URL(PUBLISHER).hostname] = articlePage(meta) + tags.join('');
    const { data, output } = await run(name, args);
    expect(data.formalRecords[0].officialVerification).toMatchObject({
      status: 'verified',
      publisherUrl: publisherAddress(meta),
      publisherDomain: new URL(PUBLISHER).hostname,
    });
    // Splitting the output at a quoted value gives one piece more than there are occurrences,
    // hence the minus 1. The second author is expected twice, the other facts once. Pairing the
    // count with the fact makes a failure name the fact.
    for (const fact of [meta.title, meta.authors[1], meta.journal, ...institutions])
      expect([fact, output.split(JSON.stringify(fact)).length - 1]).toEqual([fact, fact === meta.authors[1] ? 2 : 1]);
    expect(data).not.toHaveProperty('strategy');
  });

  test('a large batch keeps every record, and drops abstracts from the last one up', async () => {
    const queries = ['straw q0', 'straw q1', 'straw q2', 'straw q3', 'straw q4', 'straw q5'];
    // 300 papers fall on six queries by index, 50 for each: paper 7 answers to `q1`. Distinct
    // authors and DOIs keep them apart as records, and the ninefold abstracts make the output too
    // long to keep whole.
    const papers = Array.from({ length: 300 }, (_, index) => ({
      ...longTerm,
      authors: [`Author N${index}`],
      doi: `10.1234/n${index}`,
      abstract: longTerm.abstract.repeat(9),
      foundBy: new RegExp(`q${index % queries.length}`),
    }));
    const { run } = await open(papers);
    const { output, data } = await run('research_search_batch', {
      objective: 'straw',
      queries,
      targetRecords: 300,
      verifyOfficial: false,
    });
    // The lower bound shows that trimming stops close to the limit and does not drop more
    // abstracts than it must.
    expect(output.length).toBeGreaterThan(298_000);
    expect(output.length).toBeLessThanOrEqual(300_000);
    // Turns the records into a string such as `aaa--`. The lookahead demands 300 characters, and
    // the rest demands abstracts first and gaps after, so a gap in the middle would fail.
    expect(data.formalRecords.map(({ abstract }: Paper) => (abstract ? 'a' : '-')).join('')).toMatch(
      /^(?=.{300}$)a+-+$/,
    );
    expect(data.notice).toContain('省略部分题录的摘要');
  });

  test('web_search reads the top pages', async () => {
    // `domains` is a string here, not a list, and is left out of the search input. The missing
    // freshness becomes `any`.
    const { data, detail } = await (await open([meta])).run('web_search', {
      query: 'straw news',
      domains: 'ignored.org',
    });
    expect(data).toMatchObject({
      freshness: 'any',
      records: [{ discoveryProviders: ['bing-rss'], page: { ok: true } }],
    });
    expect(detail).toContain('返回 1 条，已读取 1 个原页。');
  });

  test('terminology_search reports a failure of the service without failing', async () => {
    const { run, cutNetwork } = await open();
    cutNetwork();
    const { failed, detail } = await run('terminology_search', { query: '土壤' });
    // This tool sets no `failed` member, so it is undefined and the trouble shows in the detail
    // alone.
    expect([failed, detail]).toEqual([undefined, 'AGROVOC 返回 0 个概念；服务异常：HTTP 503。']);
  });
});
