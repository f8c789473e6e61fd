/*
 * Turns what is known of a record into one evidence grade, and counts records by grade. `graded`
 * computes the grade and derives `claimable` from it in the same step, so that the two can't
 * disagree. The summary reads the stored grades, so records have to pass through `graded` first.
 */
import {
  type EvidenceGrade,
  isFormalRecord,
  type ResearchRecord,
  type ResearchVerificationSummary,
} from '../../../contracts/research.ts';
import { RESEARCH_SOURCES } from '../../../contracts/research-sources.ts';

function gradeOf(record: ResearchRecord): EvidenceGrade {
  const { officialVerification, sources, doi, pmid, authors, year, journal, type } = record;
  if (officialVerification?.status === 'verified') return 'publisher-verified';
  // A failed check without conflicts, such as an unreachable page, passes on to the database
  // grades.
  if (officialVerification?.conflicts.length) return 'conflict';
  const strongSources = sources.filter((source) => RESEARCH_SOURCES[source].isStrong).length;
  // Crossing two strong sources needs an identifier; without one, an arXiv record can still reach
  // the next grade.
  if (strongSources >= 2 && (doi || pmid)) return 'database-cross-checked';
  const isComplete = authors.length && year && (journal || type) && (doi || pmid || sources.includes('arxiv'));
  return strongSources && isComplete ? 'authoritative-database-verified' : 'candidate';
}

export function graded(record: ResearchRecord): ResearchRecord {
  const evidenceGrade = gradeOf(record);
  return { ...record, evidenceGrade, claimable: isFormalRecord({ evidenceGrade }) };
}

export function countOfGrade(records: ResearchRecord[], grade: EvidenceGrade): number {
  return records.filter(({ evidenceGrade }) => evidenceGrade === grade).length;
}

/**
 * `attempted` counts failed and partial checks too.
 */
export function verificationSummary(records: ResearchRecord[]): ResearchVerificationSummary {
  return {
    attempted: records.filter(({ officialVerification: check }) => check && check.status !== 'not-applicable').length,
    publisherVerified: countOfGrade(records, 'publisher-verified'),
    databaseCrossChecked: countOfGrade(records, 'database-cross-checked'),
    databaseVerified: countOfGrade(records, 'authoritative-database-verified'),
    candidates: countOfGrade(records, 'candidate'),
    conflicts: countOfGrade(records, 'conflict'),
  };
}
