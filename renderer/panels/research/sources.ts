/*
 * Decides which literature sources are offered, which are selected at first and how they are
 * labelled, and picks the portal page for a deep search. Labels and addresses come from
 * RESEARCH_SOURCES and sourceQueryUrl in the contracts.
 */
import { RESEARCH_SOURCES, type ResearchSource, sourceQueryUrl } from '../../../contracts/research-sources.ts';

/** Open indexes first, then agriculture, Chinese databases, subscriptions and publishers. */
export const SOURCE_TOGGLES: ResearchSource[] = [
  'crossref',
  'openalex',
  'semantic-scholar',
  'pubmed',
  'europe-pmc',
  'doaj',
  'arxiv',
  'agris',
  'agricola',
  'core',
  'base',
  'cnki',
  'wanfang',
  'vip',
  'google-scholar',
  'web-of-science',
  'scopus',
  'dimensions',
  'lens',
  'cabi',
  'science-direct',
  'springer-link',
  'wiley',
  'taylor-francis',
  'sage',
  'jstor',
  'proquest',
  'ebsco',
];

/**
 * The search fields start with this very array, so code that edits a selection must copy it first.
 */
export const DEFAULT_SOURCES: ResearchSource[] = [
  'pubmed',
  'crossref',
  'arxiv',
  'openalex',
  'europe-pmc',
  'semantic-scholar',
  'doaj',
  'cnki',
  'wanfang',
  'google-scholar',
];

export function shortSourceLabel(source: ResearchSource): string {
  return RESEARCH_SOURCES[source].shortLabel ?? RESEARCH_SOURCES[source].label;
}

export function sourceLine(sources: ResearchSource[]): string {
  return sources.map(shortSourceLabel).join(' + ');
}

/** The search page of the selected portal that suits the query's language best. */
export function deepSearchUrl(query: string, selected: ResearchSource[]): string {
  // One Han character is enough to put the Chinese portals first. With pubmed and wanfang
  // selected, "土壤 pH" goes to wanfang and "soil pH" to pubmed. If none of the candidates is
  // selected, Google Scholar is used anyway.
  const chinesePortals: ResearchSource[] = /\p{Script=Han}/u.test(query) ? ['cnki', 'wanfang'] : [];
  const portals: ResearchSource[] = [...chinesePortals, 'google-scholar', 'pubmed'];
  return sourceQueryUrl(portals.find((portal) => selected.includes(portal)) ?? 'google-scholar', query);
}
