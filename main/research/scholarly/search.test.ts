import { describe, expect, test } from 'vitest';
import type { RetrievalProgress } from '../../../contracts/retrieval.ts';
import { redirectTo } from '../../testing/local-sites.ts';
import { createGate } from '../../testing/model-service.ts';
import {
  articlePage,
  CONNECTOR,
  enginesOn,
  type Paper,
  publisherAddress,
  STRAW_PAPERS,
  startScholarlySites,
} from '../../testing/scholarly-sites.ts';
import type { ResearchEngineOptions } from './engine-options.ts';
import { exportResearchRecords } from './reference-export.ts';
import { researchStrategy } from './strategy.ts';

const { meta } = STRAW_PAPERS;
const CROSSREF = 'api.crossref.org/works';
const OPENALEX = 'api.openalex.org/works';
const input = { query: 'straw carbon', sources: ['crossref', 'openalex'] };

/**
 * Each call starts its own sites, so routes that one test rewrites and requests that it counts
 * don't reach another. Without arguments the sites know a single paper, `meta`.
 */
async function open(papers: Paper[] = [meta], options?: ResearchEngineOptions) {
  const sites = await startScholarlySites(papers);
  return { sites, ...enginesOn(sites, options) };
}

/**
 * Title, author and DOI all differ by index, so that merging keeps the papers apart. Everything
 * else, such as the year, is shared with `meta`. `numbered(3)` gives the DOIs 10.1234/n0 to
 * 10.1234/n2.
 */
function numbered(count: number): Paper[] {
  return Array.from({ length: count }, (_, index) => ({
    ...meta,
    title: `Straw trial ${index}`,
    authors: [`Author N${index}`],
    doi: `10.1234/n${index}`,
  }));
}

describe('the strategy', () => {
  // `researchStrategy` never calls this function. Its mere presence makes the public portals
  // reachable without a connector.
  const portals = { publicMetadataSearch: async () => [] };
  // The first query holds 土壤, so it is agriculture, and its Han characters bring in the Chinese
  // portals: 14 sources. Without the web search, the eight that need it drop out and six remain.
  // "remote sensing" matches no discipline, so PubMed and Europe PMC are missing, but it is a
  // preprint topic and adds arXiv. Lens is there only because it has a connector.
  test.each([
    [
      '秸秆还田 土壤',
      'systematic',
      portals,
      'pubmed crossref openalex europe-pmc semantic-scholar doaj cnki wanfang google-scholar agris agricola core base vip',
    ],
    ['秸秆还田 土壤', 'systematic', {}, 'pubmed crossref openalex europe-pmc semantic-scholar doaj'],
    [
      'remote sensing',
      'focused',
      { connectorUrls: { lens: CONNECTOR } },
      'crossref arxiv openalex semantic-scholar doaj lens',
    ],
  ] as const)('for %s (%s)', (query, coverage, options, selected) => {
    const strategy = researchStrategy({ query, coverage }, options);
    // The expected order is that of `ALL_SOURCES`, not the order in which the rules name the
    // sources.
    expect(strategy.selected.map(({ source }) => source).join(' ')).toBe(selected);
    // Selected and deferred together hold the whole catalogue once, so this total changes whenever
    // a source is added or removed.
    expect(strategy.selected.length + strategy.deferred.length).toBe(28);
  });
});

describe('a search', () => {
  // The first case has three characters but only one after trimming. `toString` exists on every
  // plain object through its prototype, so a careless lookup by key would take it for a known
  // source.
  test.each([
    [{ query: ' a ' }, '至少 2 个字符'],
    [{ query: 'a'.repeat(501) }, '检索词过长'],
    [{ query: '最新 100 篇文献' }, '检索对象缺失'],
    [{ query: 'straw', yearFrom: 2024, yearTo: 2020 }, '起始年份不能晚于结束年份'],
    [{ query: 'straw', sources: ['toString'] }, '至少选择一个检索来源'],
  ])('refuses %j', async (refused, message) => {
    const { engine, sites } = await open();
    await expect(engine.search(refused)).rejects.toThrow(message);
    // The refusal has to come before any source is contacted.
    expect(sites.requests).toEqual([]);
  });

  test('merges its sources, checks the publisher, and reports each step', async () => {
    const { engine, sites } = await open();
    // Holds back OpenAlex's failure until Crossref has ended. Otherwise the two could finish in
    // either order and the exact list of messages below would not be stable.
    const crossrefEnded = createGate();
    sites.routes[OPENALEX] = () => crossrefEnded.released.then(() => ({ status: 500 }));
    const reports: RetrievalProgress[] = [];
    const response = await engine.search(input, undefined, (report) => {
      reports.push(report);
      // `completedSources` is 0 while both sources run, so the first report that opens the gate is
      // the one for Crossref's end.
      if (report.completedSources) crossrefEnded.release();
    });
    expect(reports.map(({ message }) => message)).toEqual([
      '正在并行查询 Crossref、OpenAlex。',
      '已完成 0/2 个来源；Crossref 正在返回题录。',
      '已完成 0/2 个来源；OpenAlex 正在返回题录。',
      'Crossref 返回 1 条；已完成 1/2 个来源。',
      'OpenAlex 未成功：HTTP 500；其他来源继续。',
      '已去重 1 条；正在通过 DOI 回到期刊或出版社官网核验 1 条。',
      '期刊官网核验 1/1；已通过 1 条。',
      '已发现并去重 1 条，本轮返回 1 条；1/2 个来源可用。',
    ]);
    // The second report comes when Crossref has started and OpenAlex has not, which is why one is
    // still waiting.
    expect(reports[1]?.sources.map(({ status }) => status)).toEqual(['running', 'waiting']);
    expect(response.records).toMatchObject([
      { evidenceGrade: 'publisher-verified', claimable: true, url: publisherAddress(meta) },
    ]);
    // Arrays must match in length here, so there are exactly two reasons: the failed source, and
    // the results not being exhausted, since a failed source counts as not exhausted.
    expect(response.completeness).toMatchObject({
      status: 'partial',
      reasons: ['1 个来源未成功返回', expect.any(String)],
    });
  });

  test('keeps to its years where a source knows none, and compares them before merging', async () => {
    // The same work as the DOAJ one, with the same DOI but an earlier year, so the two would merge
    // if both got through the year filter.
    const preprint = { ...meta, year: 2021, in: ['crossref'] };
    const { engine, sites } = await open([{ ...meta, year: 2022, in: ['doaj'] }, preprint]);
    const ask = async (yearFrom: number) =>
      (await engine.search({ query: 'straw carbon', sources: ['crossref', 'doaj'], yearFrom, verifyOfficial: false }))
        .records;
    // From 2022 on, the 2021 copy is dropped before merging. Were the years compared afterwards,
    // Crossref would show up among the sources of the merged record.
    expect(await ask(2022)).toMatchObject([{ year: 2022, sources: ['doaj'] }]);
    expect(await ask(2023)).toEqual([]);
    // Two searches of two sources each. Publisher checks are off and would otherwise add requests,
    // and the second search is not answered from the cache because its years differ.
    expect(sites.requests).toHaveLength(4);
  });

  test('is complete only when every source is exhausted and nothing was cut', async () => {
    const { engine } = await open(
      numbered(3).map((paper) => ({ ...paper, in: ['connector'] })),
      { connectorUrls: { cabi: CONNECTOR } },
    );
    const completeness = async (limit: number) =>
      (await engine.search({ ...input, sources: ['cabi'], limit })).completeness;
    // All three works are read and returned, and the connector reports itself exhausted, so
    // nothing stands against completeness.
    expect(await completeness(3)).toMatchObject({ status: 'complete', available: 3 });
    // The source still delivers three records under a limit of 2, and the cut happens after
    // merging. That cut is the only reason given, so the source itself still counts as exhausted.
    expect(await completeness(2)).toMatchObject({
      status: 'partial',
      reasons: ['去重后发现 3 条，本轮界面仅返回前 2 条'],
    });
  });

  test('is cached, unless it was stopped or nobody answered', async () => {
    const { engine, sites } = await open();
    // A copy taken before the routes are overwritten, so that the working ones can be put back
    // later.
    const working = { ...sites.routes };
    sites.routes[CROSSREF] = sites.routes[OPENALEX] = { status: 500 };
    expect((await engine.search(input)).completeness.status).toBe('unknown');

    const stop = new AbortController();
    Object.assign(sites.routes, working, { [OPENALEX]: () => undefined });
    // The abort comes with the first completed source. A single search then still resolves: it
    // keeps Crossref's answer and marks OpenAlex as a timeout.
    const stopped = await engine.search(input, stop.signal, ({ completedSources }) => completedSources && stop.abort());
    expect(stopped).toMatchObject({ cached: false, sources: [{ ok: true }, { errorCategory: 'timeout' }] });

    Object.assign(sites.routes, working);
    const fresh = await engine.search(input);
    // Shows that neither the search without answers nor the stopped one was stored, although all
    // three had the same input.
    expect(fresh.cached).toBe(false);
    // Emptying the caller's list must not empty the cached one, so the next search has to bring
    // the record back.
    fresh.records.length = 0;
    expect(await engine.search(input)).toMatchObject({
      cached: true,
      queriedAt: fresh.queriedAt,
      records: [{ doi: meta.doi }],
    });
  });
});

describe('the publisher check', () => {
  // Each case gives what the publisher's page shows: changes laid over `meta`, or raw HTML when it
  // is a string. Then come the expected status and, for a contradiction, a fragment of its
  // message. Differences in spelling or script don't count as contradictions; at worst they leave
  // the check partial.
  test.each<[string, Partial<Paper> | string, string, string?]>([
    ['family name first', { authors: ['Liu, Chang'] }, 'verified'],
    ['a name in another script', { authors: ['刘畅'] }, 'verified'],
    ['the next year', { year: 2022 }, 'verified'],
    ['a title in another script', { title: '秸秆还田提高农田土壤有机碳' }, 'partial'],
    ['a page without metadata', '<title>Redirecting</title>', 'partial'],
    ['a title without its subtitle', { title: 'Straw return' }, 'partial'],
    ['another DOI', { doi: '10.1234/other' }, 'failed', 'DOI 冲突'],
    ['another title', { title: 'Deep learning for protein folding' }, 'failed', '题名'],
    ['another author', { authors: ['Peter Smith'] }, 'failed', '首位作者冲突'],
    ['another year', { year: 2018 }, 'failed', '发表年份冲突'],
  ])('%s', async (_, page, status, conflict) => {
    const { engine, sites } = await open();
    sites.routes['journals.agripress.org'] = typeof page === 'string' ? page : articlePage({ ...meta, ...page });
    const [record] = (await engine.search(input)).records;
    // An empty array matches only an empty array, so the cases without a contradiction also prove
    // that none was reported.
    expect(record?.officialVerification).toMatchObject({
      status,
      conflicts: conflict ? [expect.stringContaining(conflict)] : [],
    });
    // A partial check still leaves the record claimable. In these cases only a contradiction takes
    // that away.
    expect(record?.claimable).toBe(!conflict);
  });

  test('formulas agree however they are set, and each author is exported once', async () => {
    const title = 'Soil CO<sub>2</sub> and N<sub>2</sub>O fluxes at 10<sup>-3</sup> g';
    const shown = { ...meta, title: 'Soil CO2 and N2O fluxes at 10^-3 g', authors: ['Liu, Chang', 'Lu, Meng'] };
    const { engine, sites } = await open([{ ...meta, title }]);
    // Repeats the two authors of the page with the given name first. Read naively, the page would
    // list four people.
    const creators = ['Chang Liu', 'Meng Lu'].map((name) => `<meta name="dc.creator" content="${name}">`);
    sites.routes['journals.agripress.org'] = creators.join('') + articlePage(shown);
    const { records } = await engine.search(input);
    // The index's markup and the page's plain text, `10<sup>-3</sup>` and `10^-3`, have to come
    // out as the same title for the check to pass.
    expect(records).toMatchObject([{ title: shown.title, evidenceGrade: 'publisher-verified' }]);
    // The closing brace right after the second name proves that no author is listed twice.
    expect(exportResearchRecords(records, 'bibtex')).toContain('author = {Liu, Chang and Lu, Meng},');
  });

  test('an index is no publisher, and a page that refuses says nothing about the record', async () => {
    const { engine, sites } = await open();
    // The page agrees with the record in every field, but it is served by doi.org itself and no
    // publisher is ever reached. Matching metadata is not enough there.
    sites.routes['doi.org'] = articlePage(meta);
    expect((await engine.search(input)).records[0]?.evidenceGrade).toBe('conflict');
    sites.routes['doi.org'] = { status: 403 };
    // The changed sources also keep this search from being answered out of the cache.
    const { records } = await engine.search({ ...input, sources: ['crossref', 'pubmed'] });
    // The check failed here too, but a 403 contradicts nothing. The grade therefore falls back on
    // the agreement of the two databases instead of becoming a conflict.
    expect(records).toMatchObject([
      { evidenceGrade: 'database-cross-checked', officialVerification: { status: 'failed' } },
    ]);
  });

  test('arXiv is the publisher of its own preprints, also where it names the later article', async () => {
    const preprint = { ...meta, doi: '10.48550/arxiv.2101.00001', in: ['arxiv', 'openalex'] };
    const { engine, sites } = await open([preprint]);
    sites.routes['doi.org'] = redirectTo('https://arxiv.org/abs/2101.00001');
    // A foreign DOI on the page is a conflict for a journal article, as the table above shows. On
    // arXiv it may name the later published version, so it must not count against the preprint.
    sites.routes['arxiv.org'] = articlePage({ ...preprint, doi: '10.1234/journal' });
    const { records } = await engine.search({ ...input, sources: ['arxiv', 'openalex'] });
    expect(records).toMatchObject([{ claimable: true, officialVerification: { conflicts: [] } }]);
  });

  test('a slow page holds only one of the four places', async () => {
    const { engine, sites } = await open(numbered(9));
    const othersChecked = createGate();
    // The first paper's check can't end until the other eight have. If the checks ran in fixed
    // groups of four, its group would never finish and the test would hang; with four independent
    // places, three keep working through the rest.
    sites.routes['doi.org/10.1234/n0'] = () => othersChecked.released.then(() => ({ status: 404 }));
    const { verification } = await engine.search(input, undefined, ({ verificationCompleted }) => {
      if (verificationCompleted === 8) othersChecked.release();
    });
    // The held page finally answers 404, so it counts as attempted but not as verified.
    expect(verification).toMatchObject({ attempted: 9, publisherVerified: 8 });
  });
});

describe('a batch', () => {
  const queriesOf = (count: number) => Array.from({ length: count }, (_, index) => `straw soil q${index}`);
  // The objective gives the same 14 sources as the first strategy case. Publisher checks are off
  // because these tests are about dealing out queries.
  const batch = { objective: '秸秆还田 土壤', verifyOfficial: false };

  // The fifth query names no subject and is dropped, which leaves four. Each asks two shared
  // sources first, skipped here by `slice(2)`, and the other twelve are dealt out three to a
  // query.
  test('deals the sources out, runs three queries at once and pools their records', async () => {
    const { engine } = await open();
    const reports: RetrievalProgress[] = [];
    const response = await engine.searchBatch(
      { ...batch, queries: [...queriesOf(4), '最新文献'] },
      undefined,
      (report) => reports.push(report),
    );
    expect(
      response.queryResponses.map(({ sources }) =>
        sources
          .slice(2)
          .map(({ source }) => source)
          .join(' '),
      ),
    ).toEqual([
      'pubmed europe-pmc semantic-scholar',
      'doaj cnki wanfang',
      'google-scholar agris agricola',
      'core base vip',
    ]);
    expect(response.queryResponses[0]?.sources[0]?.resultLimit).toBe(29);
    // All queries find the same paper, so the pool holds one record that names six sources.
    expect(response.records.map(({ sources }) => sources.length)).toEqual([6]);
    // Proves both that three queries do run together and that there are never more.
    expect(Math.max(...reports.map((report) => report.batch?.activeQueries.length ?? 0))).toBe(3);
    expect(reports.at(-1)).toMatchObject({
      completedSources: 14,
      message: '批量检索完成：4/4 组已返回，累计 1 条唯一题录；14 个来源提供结果。',
    });
  });

  test('asks Chinese portals in Chinese, the others in English, and counts whom it asked', async () => {
    const { engine } = await open();
    const queries = ['秸秆还田 土壤', 'straw soil carbon', 'straw soil nitrogen'];
    const { queryResponses, completeness } = await engine.searchBatch({ ...batch, queries });
    // The three Chinese portals go to the only Chinese query. The other nine are split between the
    // two English ones, five and four.
    expect(
      queryResponses.map(({ sources }) =>
        sources
          .slice(2)
          .map(({ source }) => source)
          .join(' '),
      ),
    ).toEqual([
      'cnki wanfang vip',
      'pubmed europe-pmc semantic-scholar doaj google-scholar',
      'agris agricola core base',
    ]);
    // Each source counts once, however many queries asked it: 2 shared and 12 dealt out make 14,
    // whereas counting per query would give 5 + 7 + 6 = 18.
    expect(completeness).toMatchObject({ sourcesAttempted: 14, sourcesSucceeded: 14 });
  });

  // Three queries run at once, so three requests can leave before the first refusal is known. A
  // 403 allows no more than those, while a 500 gets one further try. The remaining queries of the
  // twelve skip the source.
  test.each([
    [403, 3],
    [500, 4],
  ])('stops asking a source that answers %i after %i queries', async (status, asked) => {
    const { engine, sites } = await open();
    sites.routes[OPENALEX] = { status };
    const { sources, completeness } = await engine.searchBatch({ ...batch, queries: queriesOf(12) });
    expect(sites.requests.filter(({ url }) => url.hostname === 'api.openalex.org')).toHaveLength(asked);
    expect(sources.filter(({ circuitOpen }) => circuitOpen)).toMatchObject([{ source: 'openalex', ok: false }]);
    expect(completeness.reasons).toContain('OpenAlex 因重复失败已熔断');
  });

  test('a paper that one query refuted is not citable through the unchecked copy of another', async () => {
    // Its publisher page shows another DOI, so any check of this paper ends in a conflict.
    const refuted = { ...STRAW_PAPERS.longTerm, onPage: { doi: '10.1234/other' } };
    const { engine } = await open([{ ...meta, foundBy: /meta/ }, refuted]);
    // The first query finds both papers, the second only the refuted one.
    const queries = [meta.title, 'straw incorporation'];
    const { records, queryResponses } = await engine.searchBatch({
      objective: '秸秆还田',
      queries,
      verificationBudget: 0,
    });
    // Here the paper comes second and was left unchecked, so this copy still looks citable.
    expect(queryResponses[0]?.records[1]).toMatchObject({ doi: refuted.doi, claimable: true });
    // In the pooled list the conflict found by the other query must win over the unchecked copy.
    expect(records.find(({ doi }) => doi === refuted.doi)).toMatchObject({
      evidenceGrade: 'conflict',
      claimable: false,
      officialVerification: { status: 'failed' },
    });
  });

  // With six queries and three places, some are still waiting when the first source completes.
  // Unlike a single search, which returns what it has when stopped, a batch rejects.
  test('rejects when it is stopped while queries wait', async () => {
    const { engine } = await open();
    const stop = new AbortController();
    const stopped = engine.searchBatch(
      { ...batch, queries: queriesOf(6) },
      stop.signal,
      ({ completedSources }) => completedSources && stop.abort(),
    );
    await expect(stopped).rejects.toMatchObject({ name: 'AbortError' });
  });
});
