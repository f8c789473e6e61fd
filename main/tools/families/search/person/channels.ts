// One search of the literature and up to twelve of the web, all at once.

import type { ResearchSourceStatus } from '../../../../../contracts/research.ts';
import { portalDomain } from '../../../../../contracts/research-sources.ts';
import { distinct } from '../../../../../contracts/values.ts';
import type { ToolContext } from '../../../define-tool.ts';
import { searchLiterature } from '../literature-search.ts';
import type { CandidateRecordEntry, FormalRecordEntry } from '../record-entries.ts';
import { searchWeb } from '../web-search.ts';
import type { Person } from './person.ts';
import type { WebRecord } from './web-records.ts';

/**
 * Each entry becomes a web query of its own, restricted to that domain by the site: operator.
 */
const PUBLICATION_SITES = [portalDomain('cnki'), portalDomain('wanfang'), portalDomain('vip'), 'chinaagrisci.com'];

export interface ChannelFindings {
  webQueries: string[];
  formalRecords: FormalRecordEntry[];
  candidates: CandidateRecordEntry[];
  researchSources: ResearchSourceStatus[];
  /** One for each address. */
  webRecords: WebRecord[];
  /** The tool's name, for each search that failed. */
  failedChannels: string[];
  hasAllFailed: boolean;
}

/** The web search keeps only results that hold a quoted name. */
export function quotedQuery({ name }: Person, addition = ''): string {
  return `"${name}" ${addition}`.trim();
}

export const DEFENCE_WORDS = '答辩 研究生';

/**
 * The empty addition yields the bare quoted name. Without any hints there are seven queries: the
 * name, the defence words, the soil query and four sites. Three institutions and two collaborators
 * bring that to twelve. Equal additions are merged first, so no query is sent twice.
 */
function webQueriesOf(person: Person): string[] {
  const additions = [
    '',
    ...person.institutionHints.slice(0, 3),
    DEFENCE_WORDS,
    ...person.collaboratorHints.slice(0, 2).map((hint) => `${hint} 论文`),
    '土壤 论文',
    ...PUBLICATION_SITES.map((domain) => `site:${domain}`),
  ];
  return distinct(additions).map((addition) => quotedQuery(person, addition));
}

/**
 * Three hints of each kind make at most six variants, which stays within the eight that
 * searchLiterature accepts. It also checks the limit against its own bounds of 1 to 20.
 */
function literatureArguments({ name, institutionHints, collaboratorHints, maxPublications }: Person) {
  return {
    query: name,
    queryVariants: [...institutionHints.slice(0, 3), ...collaboratorHints.slice(0, 3)].map((hint) => `${name} ${hint}`),
    limit: maxPublications,
    deepInstitutional: true,
  };
}

export async function searchAllChannels(person: Person, context: ToolContext): Promise<ChannelFindings> {
  const webQueries = webQueriesOf(person);
  // A search that throws is a failed channel like any other, and stops none of the rest.
  const unanswered = () => ({ output: undefined, failed: true });
  // Promise.all returns results in the order of its input, whichever search ends first, so the
  // literature is always at the front and the rest are web searches.
  const [literature, ...web] = await Promise.all([
    searchLiterature(literatureArguments(person), context).catch(unanswered),
    ...webQueries.map((query) =>
      searchWeb({ query, freshness: 'any', fetchPages: 2, limit: 10 }, context).catch(unanswered),
    ),
  ]);
  const webRecords = web.flatMap(({ output }) => output?.records ?? []);
  // A name is entered once for each failed search, so web_search can occur several times.
  // hasAllFailed relies on these repeats; removing duplicates here would break it.
  const failedChannels = [
    ...(literature.failed ? ['research_search'] : []),
    ...web.flatMap(({ failed }) => (failed ? 'web_search' : [])),
  ];
  // Failure and output are independent: a search marked as failed may still bring records, and
  // these are kept. Among web records with the same url the first one stays, in the order of the
  // queries. With seven web queries, hasAllFailed needs eight failures, the literature search
  // included.
  return {
    webQueries,
    formalRecords: literature.output?.formalRecords ?? [],
    candidates: literature.output?.candidateRecordsNotForCitation ?? [],
    researchSources: literature.output?.sources ?? [],
    webRecords: webRecords.filter((record, index) => webRecords.findIndex(({ url }) => url === record.url) === index),
    failedChannels,
    hasAllFailed: failedChannels.length > web.length,
  };
}
