// Scholarly records as the model sees them: those it may cite, and those it may only follow up.

import { isFormalRecord, type OfficialVerification, type ResearchRecord } from '../../../../contracts/research.ts';

const MAX_ABSTRACT_CHARS = 1_500;

type CopiedFields = Omit<
  ResearchRecord,
  'id' | 'publishedAt' | 'pmcid' | 'type' | 'sources' | 'sourceIds' | 'score' | 'officialVerification'
>;

export interface FormalRecordEntry extends CopiedFields {
  /** Source ids; a record that was read from a page has that page's domain. */
  sources: string[];
  independentSourceCount: number;
  officialVerification?: Omit<OfficialVerification, 'status'> & {
    status: OfficialVerification['status'] | 'database-verified' | 'candidate';
  };
}

export interface CandidateRecordEntry extends Pick<ResearchRecord, 'title' | 'doi' | 'url' | 'evidenceGrade'> {
  reason: string;
}

/** What a publisher has confirmed stands in the record itself. */
function checkOf({ officialVerification: check }: ResearchRecord): OfficialVerification | undefined {
  if (check?.status !== 'verified') return check;
  return {
    ...check,
    publisherTitle: undefined,
    publisherAuthors: undefined,
    publisherAuthorDetails: undefined,
    publisherAffiliations: undefined,
    publisherJournal: undefined,
  };
}

/** The article's list of institutions, unless the authors' own entries name them all. */
function affiliationsOf({ affiliations = [], authorDetails = [] }: ResearchRecord): ResearchRecord['affiliations'] {
  const ofAuthors = new Set(authorDetails.flatMap((author) => author.affiliations));
  return affiliations.every(({ name }) => ofAuthors.has(name)) ? undefined : affiliations;
}

export function formalEntries(records: ResearchRecord[]): FormalRecordEntry[] {
  return records.filter(isFormalRecord).map((record) => ({
    title: record.title,
    authors: record.authors,
    authorDetails: record.authorDetails,
    affiliations: affiliationsOf(record),
    affiliationMappingStatus: record.affiliationMappingStatus,
    affiliationMappingComplete: record.affiliationMappingComplete,
    year: record.year,
    journal: record.journal,
    doi: record.doi,
    pmid: record.pmid,
    abstract: record.abstract?.slice(0, MAX_ABSTRACT_CHARS),
    citedByCount: record.citedByCount,
    url: record.url,
    openAccess: record.openAccess,
    sources: record.sources,
    independentSourceCount: record.sources.length,
    evidenceGrade: record.evidenceGrade,
    claimable: record.claimable,
    officialVerification: checkOf(record),
  }));
}

export function candidateEntries(records: ResearchRecord[], fallbackReason: string): CandidateRecordEntry[] {
  return records
    .filter((record) => !isFormalRecord(record))
    .map(({ title, doi, url, evidenceGrade, officialVerification: check }) => ({
      title,
      doi,
      url,
      evidenceGrade,
      reason: check?.conflicts.join('；') || check?.error || fallbackReason,
    }));
}
