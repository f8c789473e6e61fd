// A portal without a connector is searched through the web, restricted to its own domain.

import { type PortalSource, portalDomain, sourceQueryUrl } from '../../../contracts/research-sources.ts';
import { singleSpaced } from '../single-spaced.ts';
import { isWithinDomain, type WebResearchEngine } from '../web-research.ts';
import type { DeepSearchOutcome, PortalMetadataItem, ResearchEngineOptions } from './engine-options.ts';
import { folded } from '../text-keys.ts';

const MAX_RESULTS = 12;
const PAGES_READ = 3;

interface PortalQuery {
  source: PortalSource;
  query: string;
  limit: number;
  signal?: AbortSignal;
}

async function searchPublicResearchMetadata(
  web: WebResearchEngine,
  { source, query, limit, signal }: PortalQuery,
): Promise<PortalMetadataItem[]> {
  const { records, sources } = await web.search(
    {
      query,
      domains: [portalDomain(source)],
      limit: Math.min(MAX_RESULTS, limit),
      fetchPages: PAGES_READ,
      freshness: 'any',
    },
    signal,
  );
  // Without a network the portal has not answered "nothing": it has not answered.
  if (!records.length && !sources.some(({ ok }) => ok)) throw new Error(sources[0]?.error);
  // The search engines sometimes ignore the restriction, and a page from elsewhere is no word of this portal's.
  const ownRecords = records.filter((record) => isWithinDomain(record.domain, portalDomain(source)));
  return ownRecords.map(({ title, url, snippet, publishedAt, page }) => ({
    title,
    url,
    snippet,
    publishedAt: page?.publishedAt ?? publishedAt,
    citation: page?.citation,
  }));
}

async function searchInDepth(web: WebResearchEngine, search: PortalQuery): Promise<DeepSearchOutcome> {
  const { source, query, limit } = search;
  const outcomes = await Promise.allSettled(
    [query, `"${query}"`, `${query} 论文`].map((variant) =>
      searchPublicResearchMetadata(web, { ...search, query: variant }),
    ),
  );
  if (outcomes.every((outcome) => outcome.status === 'rejected')) throw outcomes[0]?.reason;
  const items = new Map<string, PortalMetadataItem>();
  for (const item of outcomes.flatMap((outcome) => (outcome.status === 'fulfilled' ? outcome.value : []))) {
    const key = `${item.url}|${singleSpaced(folded(item.title))}`;
    if (!items.has(key)) items.set(key, item);
  }
  return { records: [...items.values()].slice(0, limit), queryUrl: sourceQueryUrl(source, query) };
}

/** The options through which the scholarly engine reaches publishers and portals. */
export function webAccess(web: WebResearchEngine): ResearchEngineOptions {
  return {
    officialPageReader: (url, signal) => web.readPage(url, signal),
    publicMetadataSearch: (source, query, limit, signal) =>
      searchPublicResearchMetadata(web, { source, query, limit, signal }),
    institutionalMetadataSearch: (source, query, limit, signal) => searchInDepth(web, { source, query, limit, signal }),
  };
}
