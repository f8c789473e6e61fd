/*
 * Runs the whole search engine against simulated scholarly sites and checks, source by source,
 * what is sent out and what record or status comes back. Each case opens its own sites, which know
 * one paper, and asks a single source through the engine, so the adapters are tested together with
 * the engine's error handling. A case that needs a special answer replaces an entry in the sites'
 * routes after opening them and before asking.
 */
import { describe, expect, test } from 'vitest';
import type { ResearchSearchInput } from '../../../../contracts/research.ts';
import {
  articlePage,
  CONNECTOR,
  enginesOn,
  type Paper,
  PUBLISHER,
  publisherAddress,
  STRAW_PAPERS,
  startScholarlySites,
} from '../../../testing/scholarly-sites.ts';
import type { ResearchEngineOptions } from '../engine-options.ts';

/**
 * The paper is also placed in arXiv and the connector, so that one fixture serves every source
 * asked for it. The ampersand in the journal makes the comparisons depend on entity decoding
 * wherever a site sends it escaped.
 */
const paper: Paper = {
  ...STRAW_PAPERS.meta,
  journal: 'Soil & Tillage',
  in: [...STRAW_PAPERS.meta.in, 'arxiv', 'connector'],
};
const { title, authors, year, doi, journal, abstract } = paper;
const CNKI_PAGE = 'https://kns.cnki.net/kcms/detail/1.html';

/**
 * The options reach the engine unchanged, which lets a case set keys, connectors or a short
 * time-out.
 */
async function open(options: ResearchEngineOptions = {}) {
  const sites = await startScholarlySites(
    [paper],
    [
      { title, url: CNKI_PAGE, foundBy: /site:cnki\.net/ },
      // This one comes whatever the site filter says.
      { title: `${title} (reprint)`, url: publisherAddress(paper) },
    ],
  );
  const { engine } = enginesOn(sites, options);
  const ask = async (source: string, input: Partial<ResearchSearchInput> = {}) => {
    // With official verification off, the fields and the grade under test come from the source
    // alone. The case's own input is spread last and can override these defaults.
    const { records, sources } = await engine.search({
      query: 'straw carbon',
      sources: [source],
      verifyOfficial: false,
      ...input,
    });
    // The request is the first one the sites recorded, so a case that inspects it asks only once.
    // For PubMed that is the search for identifiers, not the later fetch of the articles.
    return { record: records[0], records, status: sources[0], request: sites.requests[0] };
  };
  return { sites, ask };
}

describe('the open APIs', () => {
  test.each([
    ['pubmed', { doi, journal, pmid: '1000', publishedAt: '2021-03-01', type: 'Journal Article' }],
    ['crossref', { doi, journal, publishedAt: '2021-03-01', citedByCount: 42, url: `https://doi.org/${doi}` }],
    ['arxiv', { journal: 'arXiv', type: 'preprint', url: 'https://arxiv.org/abs/q-bio/1000', openAccess: true }],
    ['openalex', { doi, journal, openAccess: true, sourceIds: { openalex: 'https://openalex.org/W1000' } }],
    ['europe-pmc', { doi, journal, pmid: '1000', citedByCount: 7, type: 'research-article; Journal Article' }],
    ['semantic-scholar', { doi, journal, openAccess: false }],
    ['doaj', { doi, journal, openAccess: true }],
  ])('%s gives the whole record', async (source, fields) => {
    const { record } = await (await open()).ask(source);
    expect(record).toMatchObject({ title, authors, year, abstract, sources: [source], ...fields });
    // toMatchObject ignores additional members, so this separately requires that a field without a
    // value is left out instead of being set to undefined.
    expect(Object.values(record ?? {})).not.toContain(undefined);
  });

  // The limit of 5 becomes a page of 10, because pageSize doubles it. Only the first year is
  // bounded, so sources that are sent a closed range get the year 3000 as its end, while the
  // others get an open one.
  test.each([
    [
      'pubmed',
      {
        sort: 'pub_date',
        retmax: '10',
        term: 'no-till (N/P)? AND ("2018"[Date - Publication] : "3000"[Date - Publication])',
      },
    ],
    ['crossref', { rows: '10', filter: 'from-pub-date:2018-01-01', mailto: 'me@example.org' }],
    ['arxiv', { search_query: 'all:till AND submittedDate:[201801010000 TO 300012312359]', sortBy: 'submittedDate' }],
    [
      'openalex',
      { search: 'no-till (N/P)', per_page: '10', filter: 'from_publication_date:2018-01-01', api_key: 'key' },
    ],
    ['europe-pmc', { query: '(no-till (N/P)) AND FIRST_PDATE:[2018-01-01 TO 3000-12-31]' }],
    ['semantic-scholar', { query: 'no till (N/P)?', year: '2018-' }],
    ['doaj', { path: '/api/search/articles/no-till%20(N%20P)', pageSize: '10' }],
  ])('%s is asked in its own words', async (source, parameters) => {
    const { ask } = await open({ contactEmail: 'me@example.org', openAlexApiKey: 'key' });
    const { request } = await ask(source, { query: 'no-till (N/P)?', yearFrom: 2018, sort: 'recent', limit: 5 });
    // The path is compared along with the parameters because DOAJ carries the query in its path,
    // where the slash of "N/P" has to become a space.
    expect({ path: request?.url.pathname, ...Object.fromEntries(request?.url.searchParams ?? []) }).toMatchObject(
      parameters,
    );
  });

  // The arXiv rows expect filler words and the NOT term to vanish. Single letters survive when the
  // user joins them with AND, but "fertili* N" loses its N. The other rows show punctuation and
  // unbalanced quotes or brackets being removed, or a colon escaped, before the query is sent.
  test.each([
    [
      'arxiv',
      'Deep learning for the soils of China: a review',
      '(all:Deep AND all:learning AND all:soils AND all:China AND all:review)',
    ],
    [
      'arxiv',
      '(straw OR "crop residue") AND Sentinel-2 PM2.5 NOT maize',
      '((all:straw OR (all:crop AND all:residue)) AND all:Sentinel-2 AND all:PM2.5)',
    ],
    ['arxiv', 'C AND N', '(all:C AND all:N)'],
    ['arxiv', 'fertili* N', 'all:fertili*'],
    ['openalex', '秸秆还田有什么影响？', '秸秆还田有什么影响'],
    ['openalex', 'N* fertili* soil', 'N fertili* soil'],
    ['europe-pmc', 'C:N ratio - "straw [return]', 'C N ratio straw return'],
    ['doaj', 'C:N ratio - "straw" (wheat "maize', String.raw`C\:N ratio "straw" wheat maize`],
  ])('%s understands %s', async (source, query, sent) => {
    const { ask } = await open();
    const { request, status } = await ask(source, { query });
    const { pathname, searchParams } = request?.url ?? new URL(PUBLISHER);
    // Finds whichever parameter carries the query for this source. DOAJ has none of them, so its
    // query is decoded from the last segment of the path.
    const key = ['search_query', 'search.exact', 'search', 'query'].find((name) => searchParams.has(name));
    expect(key ? searchParams.get(key) : decodeURIComponent(pathname.split('/').at(-1) ?? '')).toBe(sent);
    expect(status).toMatchObject({ ok: true, count: 1 });
  });

  // Each row has fewer name parts than the one before: first and last name are preferred, then
  // initials with the last name, and the ready-made full name comes last.
  test.each([
    [{ firstName: 'San', lastName: 'Zhang', fullName: 'Zhang S', initials: 'S' }, 'San Zhang'],
    [{ lastName: 'Zhang', fullName: 'Zhang S', initials: 'S' }, 'S Zhang'],
    [{ fullName: 'Zhang S' }, 'Zhang S'],
  ])('Europe PMC names %j', async (author, name) => {
    const { sites, ask } = await open();
    const result = [{ id: '1', title, authorList: { author: [author] } }];
    sites.routes['www.ebi.ac.uk/europepmc/webservices/rest/search'] = { json: { resultList: { result } } };
    expect((await ask('europe-pmc')).record?.authors).toEqual([name]);
  });

  // A free-text range yields only its first year, so "1998 Dec-1999 Jan" becomes the first of
  // January 1998. An empty PubDate gives way to the electronic date, whose day 9 is padded to 09.
  test.each([
    ['<PubDate><MedlineDate>1998 Dec-1999 Jan</MedlineDate></PubDate>', '1998-01-01'],
    [
      '<PubDate/><ArticleDate DateType="Electronic"><Year>2020</Year><Month>07</Month><Day>9</Day></ArticleDate>',
      '2020-07-09',
    ],
  ])('PubMed dates %s', async (date, publishedAt) => {
    const { sites, ask } = await open();
    // Only the fetch is replaced; the preceding search is still answered by the fixture.
    // DateCompleted is a decoy, since reading the first year in the article would give 2025, and
    // the title mixes nested markup with a numeric entity.
    sites.routes['eutils.ncbi.nlm.nih.gov/entrez/eutils/efetch.fcgi'] =
      `<PubmedArticle><PMID>7</PMID><DateCompleted><Year>2025</Year></DateCompleted><ArticleTitle>A <i>b</i> &#x4E2D;</ArticleTitle>${date}</PubmedArticle>`;
    expect((await ask('pubmed')).record).toMatchObject({
      title: 'A b 中',
      publishedAt,
      url: 'https://pubmed.ncbi.nlm.nih.gov/7/',
    });
  });

  // Crossref and PubMed refusals keep the body as detail, whereas arXiv's 502 shows only the
  // status. Errors reported inside an ordinary answer have no HTTP status to classify, hence
  // 'unknown'. The PubMed row echoes the configured key, which must come back as asterisks.
  test.each([
    [
      'crossref',
      'api.crossref.org/works',
      { status: 429, body: 'slow down' },
      'rate-limit',
      'Crossref：HTTP 429 · slow down',
    ],
    ['doaj', 'doaj.org', { status: 403 }, 'access', 'DOAJ：HTTP 403'],
    ['arxiv', 'export.arxiv.org/api/query', { status: 502, body: 'x' }, 'server', 'arXiv：HTTP 502'],
    [
      'arxiv',
      'export.arxiv.org/api/query',
      '<entry><id>http://arxiv.org/api/errors#q</id><title>Error</title></entry>',
      'unknown',
      'arXiv：Error',
    ],
    [
      'pubmed',
      'eutils.ncbi.nlm.nih.gov/entrez/eutils/esearch.fcgi',
      { status: 400, body: 'invalid: s3cret' },
      'unknown',
      'PubMed：HTTP 400 · invalid: ***',
    ],
    [
      'europe-pmc',
      'www.ebi.ac.uk/europepmc/webservices/rest/search',
      { json: { errCode: 1, errMsg: 'bad' } },
      'unknown',
      'Europe PMC：bad',
    ],
  ])('%s fails at %s with %j', async (source, route, answer, errorCategory, error) => {
    const { sites, ask } = await open({ ncbiApiKey: 's3cret' });
    sites.routes[route] = answer;
    // The source counts as configured even though it failed, which separates these cases from a
    // licensed source without a connector.
    expect((await ask(source)).status).toMatchObject({ ok: false, configured: true, errorCategory, error });
  });

  test('the time-out covers a body that never ends', async () => {
    const { sites, ask } = await open({ timeoutMs: 200 });
    // The headers and a first byte arrive at once, so a timer stopped at the response would leave
    // the reading of the body hanging.
    sites.routes['doaj.org'] = (_, response) => void response.writeHead(200).write('{');
    expect((await ask('doaj')).status).toMatchObject({ ok: false, errorCategory: 'timeout' });
  });

  test('a deep search adds the works of OpenAlex authors of that name, and keeps only that name', async () => {
    const { sites, ask } = await open();
    const work = (name: string) => ({
      id: name,
      title: `Work of ${name}`,
      authorships: [{ author: { display_name: name } }],
    });
    // The first author matches only through the alternative name, once its space is ignored. The
    // second differs from the query in one character and must not count.
    const results = [
      { id: 'https://openalex.org/A1', display_name: 'Xiaoming Zeng', display_name_alternatives: ['曾 小明'] },
      { id: 'https://openalex.org/A2', display_name: '曾小亮' },
    ];
    sites.routes['api.openalex.org/authors'] = { json: { results } };
    // Any request other than the one for the first author's works returns somebody else's work,
    // which the result below must not contain.
    sites.routes['api.openalex.org/works'] = ({ url }) => ({
      json: {
        results: [url.searchParams.get('filter') === 'author.id:A1' ? work('Xiaoming Zeng') : work('Someone Else')],
      },
    });
    const { records } = await ask('openalex', { query: '曾小明', deepInstitutional: true });
    expect(records.map((record) => record.title)).toEqual(['Work of Xiaoming Zeng']);
  });
});

describe('sources without an open API', () => {
  test('a connector is sent the query and its key', async () => {
    const { ask } = await open({ connectorUrls: { scopus: CONNECTOR }, connectorApiKeys: { scopus: 'k' } });
    const { record, status, request } = await ask('scopus', { yearTo: 2024 });
    // The exact string also shows that the unset yearFrom is omitted from the body.
    expect(request?.body).toBe('{"query":"straw carbon","yearTo":2024,"sort":"relevance","limit":40}');
    expect(request?.headers).toMatchObject({ authorization: 'Bearer k', 'x-api-key': 'k' });
    expect(record).toMatchObject({ title, authors, doi, evidenceGrade: 'authoritative-database-verified' });
    expect(status).toMatchObject({ exhausted: true, totalAvailable: 1, access: 'licensed-api' });
  });

  test('a licensed source without a connector is unconfigured, not empty', async () => {
    const { status } = await (await open()).ask('scopus');
    expect(status).toMatchObject({ ok: false, configured: false, errorCategory: 'unconfigured' });
  });

  test('a portal is searched through the web, and only its own pages give citations', async () => {
    const { sites, ask } = await open();
    // Serves the article page at the address that the simulated web search gives for CNKI, so that
    // the citation can be read from it.
    sites.routes['kns.cnki.net'] = articlePage(paper);
    const { records, status } = await ask('cnki');
    expect(records).toMatchObject([{ title, authors, doi, journal, year, url: CNKI_PAGE, sources: ['cnki'] }]);
    expect(status?.access).toBe('institutional-session');
    // The reprint turns up for this portal too, but its address belongs to the publisher, so it
    // must not become a Wanfang record.
    expect((await ask('wanfang')).records).toEqual([]);
  });

  test.each([false, true])(
    'a portal has not answered when no search engine has (deep: %s)',
    async (deepInstitutional) => {
      const { sites, ask } = await open();
      // All three search engines share one failing answer. Without it, a portal nobody could
      // search would be hard to tell from a portal with no matches.
      sites.routes['www.bing.com/search'] =
        sites.routes['html.duckduckgo.com'] =
        sites.routes['www.so.com'] =
          { status: 503 };
      expect((await ask('cnki', { deepInstitutional })).status).toMatchObject({ ok: false, errorCategory: 'server' });
    },
  );
});
