// A record from an index is a lead until the page behind its DOI bears it out.

import { errorMessage } from '../../../contracts/errors.ts';
import { doiLink, type OfficialVerification, type ResearchRecord } from '../../../contracts/research.ts';
import type { RequestContext } from './adapters/adapter.ts';
import { graded } from './evidence-grade.ts';
import { compareWithPage } from './publisher-comparison.ts';
import { withoutAbsent, yearOfDate } from './record-text.ts';
import { forEachInPool } from '../../base/worker-pool.ts';

const PARALLEL_CHECKS = 4;

/**
 * Turns a failure to read the page into a status, so one unreadable page can't stop the pool.
 */
async function checkRecord(
  record: ResearchRecord,
  { settings, signal }: RequestContext,
): Promise<OfficialVerification> {
  const unread = { verifiedAt: new Date().toISOString(), conflicts: [] };
  // `not-applicable` keeps the record out of the summary's `attempted` count.
  if (!record.doi) return { status: 'not-applicable', ...unread, error: '该记录没有 DOI，无法自动定位期刊官网。' };
  if (!settings.officialPageReader)
    return { status: 'not-applicable', ...unread, error: '当前运行环境未启用期刊官网读取器。' };
  try {
    return compareWithPage(record, await settings.officialPageReader(doiLink(record.doi), signal));
  } catch (error) {
    // No conflicts are listed, so `gradeOf` still grades the record by its databases: an unread
    // page is no evidence against it.
    return { status: 'failed', ...unread, error: errorMessage(error) };
  }
}

/**
 * An empty list becomes undefined, so that `publisherFields` drops it and the index's authors
 * stay.
 */
function filled<Item>(list: Item[] | undefined): Item[] | undefined {
  return list?.length ? list : undefined;
}

/** What the publisher says of a verified work replaces what the indexes said. */
function publisherFields(check: OfficialVerification): Partial<ResearchRecord> {
  return withoutAbsent({
    title: check.publisherTitle,
    authors: filled(check.publisherAuthors),
    authorDetails: filled(check.publisherAuthorDetails),
    affiliations: filled(check.publisherAffiliations),
    affiliationMappingStatus: check.affiliationMappingStatus,
    affiliationMappingComplete: check.affiliationMappingComplete,
    journal: check.publisherJournal,
    publishedAt: check.publisherPublishedAt,
    year: yearOfDate(check.publisherPublishedAt),
    url: check.publisherUrl,
  });
}

async function verifyPublisher(record: ResearchRecord, context: RequestContext): Promise<ResearchRecord> {
  const check = await checkRecord(record, context);
  // The check goes in before `graded` runs, since the grade depends on it. A check that isn't
  // verified spreads `false`, which adds nothing.
  return graded({ ...record, ...(check.status === 'verified' && publisherFields(check)), officialVerification: check });
}

/** Grades every record, after checking those that are `chosen`. Never rejects. */
export async function verifyRecords(
  records: ResearchRecord[],
  chosen: ResearchRecord[],
  context: RequestContext,
  onVerified: (record: ResearchRecord) => void,
): Promise<ResearchRecord[]> {
  // Keyed by object identity: `chosen` must hold the same objects as `records`, or the result of a
  // check is not found below.
  const checked = new Map<ResearchRecord, ResearchRecord>();
  await forEachInPool(chosen, PARALLEL_CHECKS, async (record) => {
    const result = await verifyPublisher(record, context);
    checked.set(record, result);
    // Called in the order in which the checks finish, and for failed checks too.
    onVerified(result);
  });
  // Keeps the order and length of `records`, whichever check finished first.
  return records.map((record) => checked.get(record) ?? graded(record));
}
