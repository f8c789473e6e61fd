// The scholarly sources, one record each. Their order here is the catalogue order.

export type SourceAccess =
  'open-official-api' | 'scholarly-index' | 'licensed-api' | 'authorized-connector' | 'institutional-session';

/**
 * One row of the catalogue. `domain` is optional because only portal rows carry one;
 * `portalDomain` makes the compiler insist on it for them.
 */
export interface SourceEntry {
  label: string;
  /** For rows that name many sources side by side. */
  shortLabel?: string;
  /** Decides the road: an adapter of its own, a configured connector only, or a connector or else the web search. */
  group: 'open' | 'licensed' | 'portal';
  /**
   * Does not follow from `group`: AGRICOLA is a portal with 'open-official-api', while OpenAlex is
   * in the open group with 'scholarly-index'. Test `group` to choose the road, not this field.
   */
  access: SourceAccess;
  /** The page on which a person searches this source; `{query}` stands for the encoded query. */
  searchPage: string;
  /** Why a strategy asks it. */
  reason: string;
  /** A portal's records are sought on the web under this domain. */
  domain?: string;
  /** Its word counts toward a record's evidence grade. */
  isStrong?: true;
  /** Shows more inside the user's campus network or login, so a deep search asks it in several ways. */
  usesSession?: true;
}

/**
 * Shared by the PubMed and Europe PMC rows, so both give the same reason.
 */
const LIFE_SCIENCES = '生命、生态与农业交叉题录';
const AGRICULTURE = '农业专门数据库';
const REPOSITORIES = '机构仓储与开放全文版本发现';

/**
 * `as const` keeps 'licensed' a literal type. Widened to string, it would fail the `satisfies`
 * check on the catalogue and could not sort the ids into groups.
 */
const licensed = { group: 'licensed', access: 'licensed-api', reason: '已配置的机构/订阅数据库' } as const;
/**
 * Rows spread this first and then add their own fields, so a field written after the spread wins.
 * Each row built on it also gets `usesSession`.
 */
const chinesePortal = {
  group: 'portal',
  access: 'authorized-connector',
  reason: '中文期刊、学位与会议题录',
  usesSession: true,
} as const;
/**
 * Sets no `usesSession`, unlike the Chinese portals, so rows built on it do not count as session
 * sources.
 */
const publisherPortal = { group: 'portal', access: 'scholarly-index', reason: '出版社或专业平台补充入口' } as const;

/**
 * The keys are the source ids, and the types and lists below derive from them, so a new row
 * extends them all. `satisfies` checks each row against SourceEntry while `as const` keeps its
 * literal values. An id that looks like a whole number would break the order, since JavaScript
 * lists such keys first.
 */
const CATALOGUE = {
  pubmed: {
    label: 'PubMed',
    group: 'open',
    access: 'open-official-api',
    searchPage: 'https://pubmed.ncbi.nlm.nih.gov/?term={query}',
    reason: LIFE_SCIENCES,
    isStrong: true,
  },
  crossref: {
    label: 'Crossref',
    group: 'open',
    access: 'open-official-api',
    searchPage: 'https://search.crossref.org/?q={query}',
    reason: '出版社 DOI 与题录主干',
    isStrong: true,
  },
  arxiv: {
    label: 'arXiv',
    group: 'open',
    access: 'open-official-api',
    searchPage: 'https://arxiv.org/search/?query={query}&searchtype=all',
    reason: '相关预印本与版本记录',
    isStrong: true,
  },
  openalex: {
    label: 'OpenAlex',
    group: 'open',
    access: 'scholarly-index',
    searchPage: 'https://openalex.org/works?search={query}',
    reason: '跨学科作品与引文补全',
  },
  'europe-pmc': {
    label: 'Europe PMC',
    group: 'open',
    access: 'open-official-api',
    searchPage: 'https://europepmc.org/search?query={query}',
    reason: LIFE_SCIENCES,
  },
  'semantic-scholar': {
    label: 'Semantic Scholar',
    group: 'open',
    access: 'scholarly-index',
    searchPage: 'https://www.semanticscholar.org/search?q={query}',
    reason: '跨库语义发现与引用补全',
  },
  doaj: {
    label: 'DOAJ',
    group: 'open',
    access: 'open-official-api',
    searchPage: 'https://doaj.org/search/articles?ref=homepage-box&q={query}',
    reason: '开放获取期刊补漏',
    isStrong: true,
  },

  'web-of-science': {
    ...licensed,
    label: 'Web of Science',
    searchPage: 'https://www.webofscience.com/wos/woscc/basic-search',
    isStrong: true,
  },
  scopus: {
    ...licensed,
    label: 'Scopus',
    searchPage: 'https://www.scopus.com/results/results.uri?sort=plf-f&src=s&st1={query}',
    isStrong: true,
  },
  'science-direct': {
    ...licensed,
    label: 'ScienceDirect',
    searchPage: 'https://www.sciencedirect.com/search?qs={query}',
    isStrong: true,
  },
  dimensions: {
    ...licensed,
    label: 'Dimensions',
    searchPage: 'https://app.dimensions.ai/discover/publication?search_text={query}',
  },
  lens: { ...licensed, label: 'The Lens', searchPage: 'https://www.lens.org/lens/search/scholar/list?q={query}' },
  cabi: {
    ...licensed,
    label: 'CAB Abstracts',
    searchPage: 'https://www.cabidigitallibrary.org/action/doSearch?AllField={query}',
  },
  proquest: { ...licensed, label: 'ProQuest', searchPage: 'https://www.proquest.com/results?q={query}' },
  ebsco: {
    ...licensed,
    label: 'EBSCO',
    searchPage: 'https://search.ebscohost.com/login.aspx?direct=true&bquery={query}',
  },

  cnki: {
    ...chinesePortal,
    label: 'CNKI',
    searchPage: 'https://kns.cnki.net/kns8s/defaultresult/index?kw={query}',
    domain: 'cnki.net',
    isStrong: true,
  },
  wanfang: {
    ...chinesePortal,
    label: '万方',
    searchPage: 'https://s.wanfangdata.com.cn/paper?q={query}',
    domain: 'wanfangdata.com.cn',
    isStrong: true,
  },
  'google-scholar': {
    label: 'Google Scholar',
    group: 'portal',
    access: 'authorized-connector',
    searchPage: 'https://scholar.google.com/scholar?q={query}',
    reason: '跨平台补漏，不作为唯一证据',
    domain: 'scholar.google.com',
    usesSession: true,
  },
  agris: {
    label: 'FAO AGRIS',
    group: 'portal',
    access: 'scholarly-index',
    searchPage: 'https://agris.fao.org/search/en?query={query}',
    reason: AGRICULTURE,
    domain: 'agris.fao.org',
  },
  agricola: {
    label: 'USDA AGRICOLA',
    group: 'portal',
    access: 'open-official-api',
    searchPage: 'https://search.nal.usda.gov/discovery/search?query=any,contains,{query}&vid=01NAL_INST:MAIN',
    reason: AGRICULTURE,
    domain: 'nal.usda.gov',
  },
  core: {
    label: 'CORE',
    group: 'portal',
    access: 'scholarly-index',
    searchPage: 'https://core.ac.uk/search?q={query}',
    reason: REPOSITORIES,
    domain: 'core.ac.uk',
  },
  base: {
    label: 'BASE',
    group: 'portal',
    access: 'scholarly-index',
    searchPage: 'https://www.base-search.net/Search/Results?lookfor={query}',
    reason: REPOSITORIES,
    domain: 'base-search.net',
  },
  vip: {
    ...chinesePortal,
    label: '维普',
    searchPage: 'https://qikan.cqvip.com/Qikan/Search/Index?key={query}',
    domain: 'cqvip.com',
  },
  'springer-link': {
    ...publisherPortal,
    label: 'SpringerLink',
    searchPage: 'https://link.springer.com/search?query={query}',
    domain: 'link.springer.com',
  },
  wiley: {
    ...publisherPortal,
    label: 'Wiley Online Library',
    shortLabel: 'Wiley',
    searchPage: 'https://onlinelibrary.wiley.com/action/doSearch?AllField={query}',
    domain: 'onlinelibrary.wiley.com',
  },
  'taylor-francis': {
    ...publisherPortal,
    label: 'Taylor & Francis',
    searchPage: 'https://www.tandfonline.com/action/doSearch?AllField={query}',
    domain: 'tandfonline.com',
  },
  sage: {
    ...publisherPortal,
    label: 'SAGE Journals',
    shortLabel: 'SAGE',
    searchPage: 'https://journals.sagepub.com/action/doSearch?AllField={query}',
    domain: 'journals.sagepub.com',
  },
  jstor: {
    ...publisherPortal,
    label: 'JSTOR',
    searchPage: 'https://www.jstor.org/action/doBasicSearch?Query={query}',
    domain: 'jstor.org',
  },
} as const satisfies Record<string, SourceEntry>;

/**
 * The union of the catalogue's keys, so renaming a key makes the compiler point out typed uses of
 * the old id.
 */
export type ResearchSource = keyof typeof CATALOGUE;
/**
 * Maps each id to itself if its group matches and to `never` if not, then indexes the map with all
 * ids to get a union, in which `never` vanishes. For 'open', pubmed yields 'pubmed' and scopus
 * yields nothing.
 */
type InGroup<Group> = {
  [Id in ResearchSource]: (typeof CATALOGUE)[Id]['group'] extends Group ? Id : never;
}[ResearchSource];
export type OpenSource = InGroup<'open'>;
/**
 * Each id in this union has a row with a `domain`, which is what lets `portalDomain` return a
 * plain string.
 */
export type PortalSource = InGroup<'portal'>;

/**
 * The same object under a wider type. Here optional fields such as `domain` or `isStrong` can be
 * read for any source, whereas the literal type knows them only on rows that declare them.
 */
export const RESEARCH_SOURCES: Record<ResearchSource, SourceEntry> = CATALOGUE;

/**
 * Accepts the exact key only: 'pubmed' passes, 'PubMed' does not. `Object.hasOwn` ignores
 * inherited names, so 'constructor' is refused, which the `in` operator would accept.
 */
export function isResearchSource(value: unknown): value is ResearchSource {
  return typeof value === 'string' && Object.hasOwn(CATALOGUE, value);
}

/**
 * `Object.keys` is typed as plain strings; the guard drops nothing here but gives the array its
 * type. Importers share this one array, so sort a copy and not the array itself.
 */
export const ALL_SOURCES = Object.keys(CATALOGUE).filter(isResearchSource);

/**
 * Narrows the id for the compiler as well as testing it, so a true result allows use where an
 * OpenSource is required.
 */
export function isOpenSource(source: ResearchSource): source is OpenSource {
  return CATALOGUE[source].group === 'open';
}

/**
 * Returns a plain boolean, so unlike its two neighbours it does not narrow the type of the id.
 */
export function licensedSource(source: ResearchSource): boolean {
  return CATALOGUE[source].group === 'licensed';
}

/**
 * Call this before `portalDomain`, which accepts only the narrowed id.
 */
export function publicPortal(source: ResearchSource): source is PortalSource {
  return CATALOGUE[source].group === 'portal';
}

/**
 * A portal row added without a `domain` stops this line from compiling, so the gap shows up before
 * a search runs without a domain.
 */
export function portalDomain(source: PortalSource): string {
  return CATALOGUE[source].domain;
}

/**
 * Gives the full label even where a short one exists: wiley yields "Wiley Online Library", not
 * "Wiley".
 */
export function sourceLabel(source: ResearchSource): string {
  return CATALOGUE[source].label;
}

/** Percent-encodes a query. A cut through a character leaves half of it, on which the encoder would throw. */
export function encodeQuery(query: string): string {
  // With the `u` flag a complete surrogate pair counts as one character and does not match, so
  // only stray halves are removed. An intact emoji survives and is encoded; "ab" followed by half
  // an emoji becomes "ab".
  return encodeURIComponent(query.replace(/\p{Surrogate}/gu, ''));
}

/**
 * For pubmed, the query "rice blast" ends the address in "term=rice%20blast". Web of Science has
 * no placeholder, so its page comes back unchanged and the query is lost. `replace` fills one
 * placeholder, and no row has more. It also gives `$` a special meaning in the replacement, but
 * encoding has already turned that into %24.
 */
export function sourceQueryUrl(source: ResearchSource, query: string): string {
  return CATALOGUE[source].searchPage.replace('{query}', encodeQuery(query));
}
