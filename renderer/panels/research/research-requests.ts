// What the page asks of the desktop, and what stands in for it when the page is opened outside the application.

import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { ResearchRecord, ResearchSearchInput, ResearchSearchResponse } from '../../../contracts/research.ts';
import { isResearchSource, RESEARCH_SOURCES, sourceQueryUrl } from '../../../contracts/research-sources.ts';
import type { TerminologyRecord } from '../../../contracts/terminology.ts';

/**
 * Both the desktop bridge and the demo satisfy this type, so the hooks that receive it need not
 * know which one they are calling.
 */
export type ResearchRequests = Pick<
  DesktopBridge,
  'searchResearch' | 'searchTerminology' | 'listResearchLibrary' | 'saveResearchRecord' | 'removeResearchRecord'
>;

/**
 * Sample records are graded as candidates and marked not claimable, so that demo data does not
 * pass for verified literature.
 */
function sampleRecord(id: string, title: string, year: number): ResearchRecord {
  return {
    id,
    title,
    authors: ['示例作者'],
    year,
    journal: '演示题录',
    abstract: '这是演示数据，不对应真实文献。桌面版会检索真实数据库并回查期刊官网。',
    sources: ['crossref'],
    sourceIds: {},
    evidenceGrade: 'candidate',
    claimable: false,
  };
}

const SAMPLE_RECORDS = [
  sampleRecord('demo:1', '长期秸秆还田对农田土壤有机碳的影响', 2024),
  sampleRecord('demo:2', 'Soil organic carbon under conservation tillage', 2023),
];

/**
 * The rest pattern takes the id out for the URI and leaves the names as preferred: c_7156 yields a
 * URI ending in agrovoc/c_7156 and the pair 土壤 and soil. The empty alternative and definition
 * objects lead the terms tab to its texts for missing data.
 */
const SAMPLE_CONCEPTS: TerminologyRecord[] = [
  { id: 'c_7156', zh: '土壤', en: 'soil' },
  { id: 'c_7170', zh: '土壤肥力', en: 'soil fertility' },
].map(({ id, ...preferred }) => ({
  uri: `http://aims.fao.org/aos/agrovoc/${id}`,
  preferred,
  alternative: {},
  definition: {},
  source: 'AGROVOC',
}));

/**
 * The query does not filter anything: both sample records come back for whatever is asked. Each
 * known source reports success with a count of 2, and its queryUrl is built from the real query.
 * The partial status makes the outcome panel show its cautious wording and the reason given here.
 */
function sampleResponse({ query, sort = 'relevance', sources = [] }: ResearchSearchInput): ResearchSearchResponse {
  const count = SAMPLE_RECORDS.length;
  return {
    query,
    sort,
    queriedAt: new Date().toISOString(),
    records: SAMPLE_RECORDS,
    sources: sources.filter(isResearchSource).map((source) => ({
      source,
      ok: true,
      count,
      durationMs: 0,
      configured: true,
      access: RESEARCH_SOURCES[source].access,
      queryUrl: sourceQueryUrl(source, query),
      exhausted: false,
      resultLimit: count,
      attemptedQueries: [query],
    })),
    durationMs: 0,
    cached: false,
    completeness: {
      status: 'partial',
      returned: count,
      discovered: count,
      sourcesAttempted: sources.length,
      sourcesSucceeded: sources.length,
      reasons: ['演示数据不代表完整检索结果'],
    },
    verification: {
      attempted: 0,
      publisherVerified: 0,
      databaseCrossChecked: 0,
      databaseVerified: 0,
      candidates: count,
      conflicts: 0,
    },
    strategy: { profile: '演示', coverage: 'focused', scope: 'both', selected: [], deferred: [] },
  };
}

function demoRequests(): ResearchRequests {
  // The list belongs to one call of demoRequests and is gone once that object is dropped. Saving
  // and removing assign a new array instead of changing the old one, so React notices the
  // difference, and both answer with the whole library, which is what useSavedRecords puts in
  // place of its records. Saving does not look for duplicates; the hook asks for it when the
  // record is not yet saved.
  let saved: ResearchRecord[] = [];
  return {
    searchResearch: async (input) => sampleResponse(input),
    searchTerminology: async ({ query, language = 'zh' }) => ({
      query,
      language,
      records: SAMPLE_CONCEPTS,
      durationMs: 0,
      cached: false,
      source: { name: 'AGROVOC', ok: true },
    }),
    listResearchLibrary: async () => saved,
    saveResearchRecord: async (record) => (saved = [record, ...saved]),
    removeResearchRecord: async (id) => (saved = saved.filter((record) => record.id !== id)),
  };
}

/**
 * Called once per mounted page, as the initializer of its state, so a demo library lasts as long
 * as the page.
 */
export function researchRequests(): ResearchRequests {
  return window.quillfen ?? demoRequests();
}
