/*
 * Scores records against a query and sorts them, best first. Each sort order has its own weighted
 * sum of component scores, worked out in a generator that pauses after each record so that a long
 * list can be handled in slices. A second, separate pass adds a weight for the evidence grade to
 * the stored score and sorts again, so it belongs after the ranking. Both passes build new records
 * and leave the given ones as they were.
 */
import type { EvidenceGrade, ResearchRecord, ResearchSort } from '../../../contracts/research.ts';
import { clamp } from '../../../contracts/values.ts';
import { finishInSlices, type SlicedWork } from '../../guards/sliced-work.ts';
import { jaccard, tokenSet } from '../text-keys.ts';

const RECENCY_SPAN_YEARS = 25;

/** Each gives 0 to 1. */
const COMPONENTS = {
  titleOverlap: ({ title }, query) => jaccard(query, tokenSet(title)),
  abstractOverlap: ({ abstract = '' }, query) => jaccard(query, tokenSet(abstract)),
  // A log scale: 99 citations give 2 / 4 = 0.5, and 9,999 or more give 1. A negative count is
  // taken as 0, which keeps the logarithm defined.
  citation: ({ citedByCount = 0 }) => Math.min(1, Math.log10(Math.max(0, citedByCount) + 1) / 4),
  // Ten years back gives 1 - 10 / 25 = 0.6, and 25 or more give 0. A future year is held at 1, and
  // a missing one scores 0.
  recency: ({ year }) => (year ? clamp(1 - (new Date().getFullYear() - year) / RECENCY_SPAN_YEARS, 0, 1) : 0),
  completeness: ({ doi, abstract, journal, authors }) =>
    [doi, abstract, journal, authors.length].filter(Boolean).length / 4,
  // One source gives 0, two give 0.5, three or more give 1.
  corroboration: ({ sources }) => clamp((sources.length - 1) / 2, 0, 1),
} satisfies Record<string, (record: ResearchRecord, query: Set<string>) => number>;

/**
 * The weights of each sort add up to 1, so a ranked score stays within 0 to 1 whichever sort is
 * used.
 */
const WEIGHTS: Record<ResearchSort, [keyof typeof COMPONENTS, number][]> = {
  relevance: [
    ['titleOverlap', 0.43],
    ['abstractOverlap', 0.18],
    ['citation', 0.1],
    ['recency', 0.07],
    ['completeness', 0.12],
    ['corroboration', 0.1],
  ],
  recent: [
    ['titleOverlap', 0.22],
    ['recency', 0.58],
    ['completeness', 0.1],
    ['corroboration', 0.1],
  ],
  cited: [
    ['titleOverlap', 0.22],
    ['citation', 0.58],
    ['completeness', 0.1],
    ['corroboration', 0.1],
  ],
};

/**
 * A ranked score is at most 1, so a conflict brings it to 0 or below.
 */
const GRADE_WEIGHTS: Record<EvidenceGrade, number> = {
  'publisher-verified': 0.22,
  'database-cross-checked': 0.13,
  'authoritative-database-verified': 0.06,
  candidate: 0,
  conflict: -1,
};

function withScore(record: ResearchRecord, score: number) {
  return { ...record, score: Number(score.toFixed(5)) };
}

function* rank(records: ResearchRecord[], query: Set<string>, sort: ResearchSort): SlicedWork<ResearchRecord[]> {
  const scored = [];
  for (const record of records) {
    const score = WEIGHTS[sort].reduce((sum, [name, weight]) => sum + weight * COMPONENTS[name](record, query), 0);
    scored.push(withScore(record, score));
    yield;
  }
  // The sort itself runs in one piece after the last pause. Equal scores fall back to the citation
  // count.
  return scored.sort((left, right) => right.score - left.score || (right.citedByCount ?? 0) - (left.citedByCount ?? 0));
}

/** Best first. A wide search brings a thousand abstracts, so they are read in slices. */
export function rankRecords(records: ResearchRecord[], query: string, sort: ResearchSort): Promise<ResearchRecord[]> {
  return finishInSlices(rank(records, tokenSet(query), sort));
}

/**
 * Compares dates as text, which suits year-first dates. A missing date counts as the empty string
 * and comes last.
 */
function byLatestDate({ publishedAt: left = '' }: ResearchRecord, { publishedAt: right = '' }: ResearchRecord): number {
  return left === right ? 0 : left < right ? 1 : -1;
}

/** Lifts ranked records by their evidence grade, and sinks those in conflict. */
export function weighByGrade(records: ResearchRecord[]): ResearchRecord[] {
  return records
    .map((record) => withScore(record, (record.score ?? 0) + GRADE_WEIGHTS[record.evidenceGrade ?? 'candidate']))
    .sort((left, right) => right.score - left.score || byLatestDate(left, right));
}
