// Plays the seven open scholarly APIs, the DOI resolver, a publisher, AGROVOC and the web search engines, under their names.

import { ResearchEngine, type ResearchEngineOptions, webAccess } from '../research/research.ts';
import { WebResearchEngine } from '../research/web-research.ts';
import { type LocalSites, type SiteAnswer, type SiteRequest, type SiteRoute, startLocalSites } from './local-sites.ts';

export const PUBLISHER = 'https://journals.agripress.org';
export const CONNECTOR = 'https://connector.library.edu.cn/search';

export interface Paper {
  title: string;
  /** Given name, a blank, family name. */
  authors: string[];
  year: number;
  journal: string;
  doi: string;
  abstract?: string;
  /** The sources that know it; by default Crossref and OpenAlex. */
  in?: string[];
  /** Found only by queries that match. */
  foundBy?: RegExp;
  /** What the publisher's page says otherwise. */
  onPage?: Partial<Paper>;
}

export interface WebHit {
  title: string;
  url: string;
  snippet?: string;
  foundBy?: RegExp;
}

const escaped = (text = '') => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
const element = (name: string, text?: string | number) => (text ? `<${name}>${escaped(String(text))}</${name}>` : '');
const xml = (body: string): SiteAnswer => ({ headers: { 'content-type': 'application/xml' }, body });
const named = ({ authors }: Paper) => authors.map((name) => ({ name }));

function nameParts(name: string) {
  const words = name.split(' ');
  return { family: words.pop(), given: words.join(' ') };
}

function invertedIndex(text = ''): Record<string, number[]> {
  const index: Record<string, number[]> = {};
  text.split(' ').forEach((word, position) => (index[word] ??= []).push(position));
  return index;
}

function pubmedArticle(paper: Paper, pmid: string): string {
  const authors = paper.authors
    .map(nameParts)
    .map(
      ({ given, family }) => `<Author ValidYN="Y">${element('LastName', family)}${element('ForeName', given)}</Author>`,
    );
  return `<PubmedArticle><MedlineCitation><PMID Version="1">${pmid}</PMID>
    <DateRevised><Year>2026</Year><Month>11</Month><Day>30</Day></DateRevised>
    <Article><Journal><JournalIssue><PubDate><Year>${paper.year}</Year><Month>Mar</Month></PubDate></JournalIssue>${element('Title', paper.journal)}</Journal>
    ${element('ArticleTitle', paper.title)}<Abstract>${element('AbstractText', paper.abstract)}</Abstract><AuthorList>${authors.join('')}</AuthorList>
    <PublicationTypeList><PublicationType UI="D016428">Journal Article</PublicationType></PublicationTypeList></Article></MedlineCitation>
    <PubmedData><ReferenceList><Reference><ArticleIdList><ArticleId IdType="doi">10.9999/cited</ArticleId></ArticleIdList></Reference></ReferenceList>
    <ArticleIdList><ArticleId IdType="doi">${paper.doi}</ArticleId></ArticleIdList></PubmedData></PubmedArticle>`;
}

export function articlePage({ title, authors, year, journal, doi, abstract }: Paper): string {
  const fields = [
    ['title', title],
    ...authors.map((name) => ['author', name]),
    ['doi', doi],
    ['journal_title', journal],
    ['publication_date', `${year}/03/01`],
  ];
  const meta = fields.map(([name, content]) => `<meta name="citation_${name}" content="${escaped(content)}">`);
  return `<html><head>${element('title', title)}${meta.join('')}</head><body>${element('h1', title)}${element('p', authors.join(', '))}${element('p', abstract)}</body></html>`;
}

export function publisherAddress({ doi }: Paper): string {
  return `${PUBLISHER}/article/${doi}`;
}

function apiRoutes(papers: Paper[]): Record<string, SiteRoute> {
  const pmidOf = (paper: Paper) => String(1000 + papers.indexOf(paper));
  const found = (source: string, query: string | null) =>
    papers.filter(
      (paper) => (paper.in ?? ['crossref', 'openalex']).includes(source) && (paper.foundBy?.test(query ?? '') ?? true),
    );
  const api =
    (source: string, queryKey: string, answer: (hits: Paper[]) => SiteAnswer) =>
    ({ url }: SiteRequest) =>
      answer(found(source, url.searchParams.get(queryKey)));
  return {
    'eutils.ncbi.nlm.nih.gov/entrez/eutils/esearch.fcgi': api('pubmed', 'term', (hits) => ({
      json: { esearchresult: { idlist: hits.map(pmidOf) } },
    })),
    'eutils.ncbi.nlm.nih.gov/entrez/eutils/efetch.fcgi': ({ url }) => {
      const wanted = papers.filter((paper) => url.searchParams.get('id')?.split(',').includes(pmidOf(paper)));
      return xml(
        `<PubmedArticleSet>${wanted.map((paper) => pubmedArticle(paper, pmidOf(paper))).join('')}</PubmedArticleSet>`,
      );
    },
    'api.crossref.org/works': api('crossref', 'query.bibliographic', (hits) => {
      const items = hits.map((paper) => ({
        DOI: paper.doi.toUpperCase(),
        title: [escaped(paper.title)],
        author: paper.authors.map(nameParts),
        'container-title': [escaped(paper.journal)],
        published: { 'date-parts': [[paper.year, 3]] },
        abstract: element('jats:p', paper.abstract),
        'is-referenced-by-count': 42,
        type: 'journal-article',
      }));
      return { json: { message: { items } } };
    }),
    'export.arxiv.org/api/query': api('arxiv', 'search_query', (hits) => {
      const entries = hits.map(
        (
          paper,
        ) => `<entry><id>http://arxiv.org/abs/q-bio/${pmidOf(paper)}v2</id>${element('title', paper.title)}${element('summary', paper.abstract)}
          <published>${paper.year}-03-01T00:00:00Z</published>${paper.authors.map((name) => `<author>${element('name', name)}</author>`).join('')}</entry>`,
      );
      return xml(`<feed><title>arXiv Query</title>${entries.join('')}</feed>`);
    }),
    'api.openalex.org/authors': { json: { results: [] } },
    'api.openalex.org/works': ({ url }) => {
      const [search, exact] = [url.searchParams.get('search'), url.searchParams.get('search.exact')];
      if (/[?*]/.test(search ?? '')) return { status: 400, json: { error: 'Wildcards need search.exact' } };
      const results = found('openalex', search ?? exact).map((paper) => ({
        id: `https://openalex.org/W${pmidOf(paper)}`,
        doi: `https://doi.org/${paper.doi}`,
        title: paper.title,
        publication_year: paper.year,
        authorships: paper.authors.map((name) => ({ author: { display_name: name } })),
        primary_location: { source: { display_name: paper.journal } },
        abstract_inverted_index: invertedIndex(paper.abstract),
        open_access: { is_oa: true },
      }));
      return { json: { results } };
    },
    'www.ebi.ac.uk/europepmc/webservices/rest/search': api('europe-pmc', 'query', (hits) => {
      const result = hits.map((paper) => ({
        id: pmidOf(paper),
        source: 'MED',
        doi: paper.doi,
        title: paper.title,
        authorList: { author: paper.authors.map((fullName) => ({ fullName })) },
        journalInfo: { journal: { title: paper.journal } },
        pubTypeList: { pubType: ['research-article', 'Journal Article'] },
        pubYear: String(paper.year),
        abstractText: paper.abstract,
        citedByCount: '7',
      }));
      return { json: { resultList: { result } } };
    }),
    'api.semanticscholar.org/graph/v1/paper/search': api('semantic-scholar', 'query', (hits) => {
      const data = hits.map((paper) => ({
        paperId: pmidOf(paper),
        title: paper.title,
        authors: named(paper),
        year: paper.year,
        venue: paper.journal,
        externalIds: { DOI: paper.doi },
        abstract: paper.abstract,
        openAccessPdf: { url: '' },
      }));
      return { json: data.length ? { data } : { total: 0 } };
    }),
    'doaj.org': ({ url }) => {
      const query = decodeURIComponent(url.pathname);
      const namesField = /(?<!\\):/.test(query);
      const results = (namesField ? [] : found('doaj', query)).map((paper) => ({
        id: pmidOf(paper),
        bibjson: {
          title: paper.title,
          year: String(paper.year),
          author: named(paper),
          journal: { title: paper.journal },
          identifier: [{ type: 'DOI', id: paper.doi }],
          abstract: paper.abstract,
        },
      }));
      return { json: { results } };
    },
    [new URL(CONNECTOR).hostname]: ({ body }) => {
      const records = found('connector', JSON.parse(body).query);
      return { json: { records, total: records.length } };
    },
  };
}

function publisherRoutes(papers: Paper[]): Record<string, SiteRoute> {
  return {
    'doi.org': ({ url }) => ({ status: 302, headers: { location: `${PUBLISHER}/article${url.pathname}` } }),
    [new URL(PUBLISHER).hostname]: ({ url }) => {
      const paper = papers.find(({ doi }) => url.pathname === `/article/${doi}`);
      return paper ? articlePage({ ...paper, ...paper.onPage }) : { status: 404 };
    },
  };
}

function webSearchRoutes(hits: WebHit[]): Record<string, SiteRoute> {
  return {
    'www.bing.com/search': ({ url }) => {
      const items = hits
        .filter(({ foundBy }) => foundBy?.test(url.searchParams.get('q') ?? '') ?? true)
        .map(
          (hit) =>
            `<item>${element('title', hit.title)}${element('link', hit.url)}${element('description', hit.snippet)}</item>`,
        );
      return xml(`<rss><channel>${items.join('')}</channel></rss>`);
    },
    'html.duckduckgo.com': '<html></html>',
    'www.so.com': '<html></html>',
  };
}

export const SOIL_CONCEPT = 'http://aims.fao.org/aos/agrovoc/c_7156';
const RDF_VALUE = 'http://www.w3.org/1999/02/22-rdf-syntax-ns#value';

const AGROVOC_ROUTES: Record<string, SiteRoute> = {
  'agrovoc.fao.org/browse/rest/v1/search/': ({ url }) => ({
    json: { results: url.searchParams.get('vocab') === 'agrovoc' ? [{ uri: SOIL_CONCEPT, prefLabel: '土壤' }] : [] },
  }),
  'agrovoc.fao.org/browse/rest/v1/data/': {
    json: {
      graph: [
        {
          uri: SOIL_CONCEPT,
          prefLabel: [
            { lang: 'fr', value: 'sol' },
            { lang: 'en', value: 'soil' },
          ],
          altLabel: { lang: 'zh', value: '土' },
          broader: [{ uri: 'http://aims.fao.org/aos/agrovoc/c_330979' }],
          'skos:definition': [{ uri: 'def:en' }, { uri: 'def:zh' }],
          'dct:modified': { value: '2024-05-06T10:00:00' },
        },
        { uri: 'def:en', [RDF_VALUE]: { lang: 'en', value: 'The upper layer of earth in which plants grow.' } },
        { uri: 'def:zh', [RDF_VALUE]: { lang: 'zh', value: '陆地表面能够生长植物的疏松表层。' } },
      ],
    },
  },
};

/** `routes` of the result can be changed at any time, to make a service fail or hang. */
export function startScholarlySites(papers: Paper[], webHits: WebHit[] = []): Promise<LocalSites> {
  return startLocalSites({
    ...apiRoutes(papers),
    ...publisherRoutes(papers),
    ...webSearchRoutes(webHits),
    ...AGROVOC_ROUTES,
  });
}

/** The real engines on those sites. */
export function enginesOn({ fetch, lookup }: LocalSites, options: ResearchEngineOptions = {}) {
  const web = new WebResearchEngine({ fetch, lookup });
  const engine = new ResearchEngine({ fetch, ...webAccess(web), ...options });
  const services = {
    researchSearch: engine.search.bind(engine),
    researchBatchSearch: engine.searchBatch.bind(engine),
    webSearch: web.search.bind(web),
  };
  return { engine, services };
}

export const STRAW_PAPERS = {
  meta: {
    title: 'Straw return increases soil organic carbon in croplands: a global meta-analysis',
    authors: ['Chang Liu', 'Meng Lu', 'Jun Cui'],
    year: 2021,
    journal: 'Global Change Biology',
    doi: '10.1111/gcb.12517',
    abstract:
      'We synthesized 176 field studies. Straw return significantly increased soil organic carbon by 12.8% (P < 0.05) compared with straw removal. Crop yield increased by 7.5%. However, methane emissions from rice paddies increased by 110.7%.',
    in: ['crossref', 'openalex', 'pubmed', 'europe-pmc', 'semantic-scholar', 'doaj'],
  },
  longTerm: {
    title: 'Long-term straw incorporation & aggregate-associated carbon in a wheat-maize rotation',
    authors: ['Hui Zhao', 'Anna Müller'],
    year: 2018,
    journal: 'Soil & Tillage Research',
    doi: '10.1016/s0167-1987(18)00044-2',
    abstract:
      'After 8 years, straw incorporation raised the soil organic carbon stock of the 0-20 cm layer by 3.2 Mg ha-1 and reduced bulk density by 6%. Macroaggregate formation led to greater carbon protection.',
  },
  chinese: {
    title: '秸秆还田对黑土有机碳及其组分的影响',
    authors: ['王建国', '李晓明'],
    year: 2022,
    journal: '土壤学报',
    doi: '10.11766/trxb202201',
    abstract: '连续10年定位试验表明，秸秆深翻还田使黑土有机碳含量提高了15.3%，微生物量碳提高28.6%。',
    foundBy: /秸秆/,
  },
  nullEffect: {
    title: 'No significant effect of straw return on subsoil organic carbon in sandy soils',
    authors: ['David Powlson'],
    year: 2019,
    journal: 'Agronomy Journal',
    doi: '10.2134/agronj2019.0146',
    abstract:
      'In 25 long-term experiments, straw return had no significant effect on soil organic carbon below 30 cm (p = 0.41).',
    foundBy: /no significant/,
  },
} satisfies Record<string, Paper>;

const STRAW_QUERIES = [
  { query: 'straw return soil organic carbon meta-analysis', stance: 'support', purpose: '国际综合证据' },
  { query: '秸秆还田 土壤有机碳 长期定位试验', stance: 'neutral', purpose: '中文田间试验' },
  { query: 'straw return soil organic carbon no significant effect', stance: 'challenge', purpose: '寻找零效应与反证' },
];
const STRAW_OBJECTIVE = '秸秆还田对土壤有机碳的影响';

/** A question about those papers, and the calls by which a model looks for them. */
export const STRAW_RUN = {
  prompt: '秸秆还田对土壤有机碳有什么影响？请检索文献',
  plan: {
    name: 'plan_retrieval',
    arguments: {
      objective: STRAW_OBJECTIVE,
      contextResolution: '无指代',
      mode: 'systematic',
      queries: STRAW_QUERIES.map((query) => ({ ...query, channel: 'research' })),
      deduplicateBy: ['doi'],
      completionCriteria: ['正反两方面都有正式题录'],
    },
  },
  batch: {
    name: 'research_search_batch',
    arguments: { objective: STRAW_OBJECTIVE, queries: STRAW_QUERIES.map(({ query }) => query) },
  },
};
