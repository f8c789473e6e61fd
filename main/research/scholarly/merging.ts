// Two records are one work when they share a DOI, or when first author, year and title agree closely.

import type { ResearchRecord } from '../../../contracts/research.ts';
import { distinct } from '../../../contracts/values.ts';
import { authorKey, jaccard, longer, oneHoldsTheOther, tokenSet } from '../text-keys.ts';
import { normalizeDoi, stableId, withoutAbsent } from './record-text.ts';

const MIN_TITLE_SIMILARITY = 0.9;

export type Merge = (target: ResearchRecord, incoming: ResearchRecord) => ResearchRecord;

export const mergeRecord: Merge = (target, incoming) =>
  withoutAbsent({
    ...target,
    title: longer(target.title, incoming.title),
    authors: longer(target.authors, incoming.authors),
    year: target.year ?? incoming.year,
    publishedAt: target.publishedAt ?? incoming.publishedAt,
    journal: longer(target.journal, incoming.journal),
    doi: target.doi ?? incoming.doi,
    pmid: target.pmid ?? incoming.pmid,
    pmcid: target.pmcid ?? incoming.pmcid,
    abstract: longer(target.abstract, incoming.abstract),
    citedByCount: Math.max(target.citedByCount ?? 0, incoming.citedByCount ?? 0) || undefined,
    type: target.type ?? incoming.type,
    url: target.url ?? incoming.url,
    openAccess: target.openAccess || incoming.openAccess,
    sources: distinct([...target.sources, ...incoming.sources]),
    sourceIds: { ...target.sourceIds, ...incoming.sourceIds },
  });

/** A record of the merged list, with what comparing it needs. */
class Work {
  readonly author: string;
  private titleTokens?: Set<string>;

  constructor(readonly record: ResearchRecord) {
    this.author = authorKey(record.authors[0]);
  }

  private get tokens(): Set<string> {
    return (this.titleTokens ??= tokenSet(this.record.title));
  }

  isSameAs(other: Work): boolean {
    const [{ year, title }, { year: otherYear, title: otherTitle }] = [this.record, other.record];
    return (
      this.author === other.author &&
      (!year || !otherYear || Math.abs(year - otherYear) <= 1) &&
      jaccard(this.tokens, other.tokens) >= MIN_TITLE_SIMILARITY &&
      // 氮素平衡 and 磷素平衡, or Part 1 and Part 2, are similar enough, yet neither holds the other.
      oneHoldsTheOther(title, otherTitle)
    );
  }
}

class MergedList {
  readonly works: Work[] = [];
  private readonly byDoi = new Map<string, number>();
  /** Positions in rising order. A merge may change a first author, so a position can stand under a former one too. */
  private readonly byAuthor = new Map<string, number[]>();

  positionOf(work: Work): number | undefined {
    const { doi } = work.record;
    const indexed = doi === undefined ? undefined : this.byDoi.get(doi);
    return indexed ?? this.byAuthor.get(work.author)?.find((position) => this.works[position]?.isSameAs(work));
  }

  put(position: number, work: Work): void {
    const formerAuthor = this.works[position]?.author;
    this.works[position] = work;
    if (work.record.doi) this.byDoi.set(work.record.doi, position);
    if (!work.author || work.author === formerAuthor) return;
    const positions = this.byAuthor.get(work.author) ?? [];
    positions.splice(positions.findLastIndex((known) => known < position) + 1, 0, position);
    this.byAuthor.set(work.author, positions);
  }
}

function normalizedCopy(record: ResearchRecord): ResearchRecord {
  const copy = { ...record, sources: distinct(record.sources) };
  const doi = normalizeDoi(record.doi);
  if (doi) copy.doi = doi;
  else if ('doi' in copy) delete copy.doi;
  return copy;
}

/** The distinct works in order of first appearance, each under its stable id. */
export function deduplicateResearchRecords(records: readonly ResearchRecord[], merge = mergeRecord): ResearchRecord[] {
  const list = new MergedList();
  for (const record of records) {
    const work = new Work(normalizedCopy(record));
    const position = list.positionOf(work) ?? list.works.length;
    const known = list.works[position];
    list.put(position, known ? new Work(merge(known.record, work.record)) : work);
  }
  return list.works.map(({ record }) => Object.assign(record, { id: stableId(record) }));
}
