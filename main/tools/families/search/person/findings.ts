// The stages of an investigation, in order.

import { distinct } from '../../../../../contracts/values.ts';
import { authorKey, romanizeNames } from '../../../../research/research.ts';
import type { ToolContext } from '../../../define-tool.ts';
import type { CandidateRecordEntry, FormalRecordEntry } from '../record-entries.ts';
import { attributedRecords, type Lead } from './attribution.ts';
import { type ChannelFindings, searchAllChannels } from './channels.ts';
import { coAuthorsIn } from './co-authors.ts';
import { type DatabaseFindings, readDatabasePage } from './database-page.ts';
import { findIdentityPage, type IdentityFindings } from './identity-page.ts';
import type { Person } from './person.ts';
import { concernsPerson, publicationOf, readPages, textOf, type WebRecord } from './web-records.ts';

/**
 * The caller's hints come first in the list that this cuts. With six hints, the most that
 * readPerson lets through, ten places remain for co-authors.
 */
const MAX_KNOWN_COLLABORATORS = 16;
const MAX_CANDIDATES = 20;
const NAME_ONLY_REASON = '仅按姓名检出，未匹配目标人物的机构、合作者或研究方向，不能计入该作者。';

export interface Findings {
  person: Person;
  channels: ChannelFindings;
  database: DatabaseFindings;
  identity: IdentityFindings;
  /** Those that concern the person. */
  webRecords: WebRecord[];
  articles: FormalRecordEntry[];
  candidates: CandidateRecordEntry[];
  inferredCollaborators: string[];
}

/**
 * Gathers what may be the person's work but is not yet attributed: the formal records of the
 * search, then the publications cited on pages that were read. The order matters in
 * foundByNameOnly, where the earlier of two equal leads stays.
 */
function leadsOf({ formalRecords }: ChannelFindings, webRecords: WebRecord[], person: Person): Lead[] {
  const fromPages = readPages(webRecords).flatMap((page) => {
    const record = publicationOf(page, person);
    return record ? { record, pageText: textOf(page) } : [];
  });
  return [...formalRecords.map((record) => ({ record })), ...fromPages];
}

/** Of records with one title or one DOI, the first stays. */
function distinctPublications(records: FormalRecordEntry[]): FormalRecordEntry[] {
  const seen = new Set<string>();
  return records.filter(({ title, doi }) => {
    const keys = [authorKey(title), ...(doi ? [doi] : [])];
    // A record whose title yields an empty key is dropped. A dropped record leaves no keys behind:
    // after (T1, D1), a record (T1, D2) goes, yet a later (T2, D2) still stays.
    if (keys.some((key) => !key || seen.has(key))) return false;
    for (const key of keys) seen.add(key);
    return true;
  });
}

function foundByNameOnly(leads: Lead[], articles: FormalRecordEntry[]): CandidateRecordEntry[] {
  // The articles must already be distinct. They then all survive at the front, so the slice
  // removes exactly them and leaves the leads that share neither title nor DOI with an article.
  return distinctPublications([...articles, ...leads.map(({ record }) => record)])
    .slice(articles.length)
    .map(({ title, doi, url }) => ({ title, doi, url, evidenceGrade: 'candidate', reason: NAME_ONLY_REASON }));
}

export async function investigate(person: Person, context: ToolContext): Promise<Findings> {
  const channels = await searchAllChannels(person, context);
  const webRecords = channels.webRecords.filter((record) => concernsPerson(record, person));
  const leads = leadsOf(channels, webRecords, person);
  // Can run twice over the same leads, each time with other collaborators. Names are romanized
  // together because the records may spell them in Chinese or in Latin letters.
  const attribute = async (collaborators: string[]) => {
    if (!leads.length) return [];
    const spellings = await romanizeNames([
      person.name,
      ...collaborators,
      ...leads.flatMap(({ record }) => record.authors),
    ]);
    return attributedRecords(leads, person, collaborators, spellings);
  };

  let attributed = await attribute(person.collaboratorHints);
  const coAuthors = coAuthorsIn(
    attributed.flatMap(({ authors }) => authors),
    person,
  );
  const collaborators = distinct([...person.collaboratorHints, ...coAuthors]).slice(0, MAX_KNOWN_COLLABORATORS);
  const database = await readDatabasePage({ person, collaborators, webRecords }, context);
  // The database may reveal collaborators that vouch for leads still left over. The second result
  // replaces the first, so the hints must be passed again.
  if (database.collaborators.length && attributed.length < leads.length) {
    attributed = await attribute([...person.collaboratorHints, ...database.collaborators]);
  }

  // The browser is a fallback for when no official page was read. Its page joins webRecords only
  // in the result, after the leads were gathered.
  const identity = readPages(webRecords, 'official').length ? {} : await findIdentityPage(person, context);
  // Attributed records precede the database's, so they win when both hold one publication.
  const articles = distinctPublications([...attributed, ...database.articles]);
  // The cap cuts candidates from the end: with 12 from the channels, 6 by name only and 5
  // namesakes, the last 3 namesakes are lost.
  return {
    person,
    channels,
    database,
    identity,
    webRecords: identity.record ? [...webRecords, identity.record] : webRecords,
    articles,
    candidates: [...channels.candidates, ...foundByNameOnly(leads, articles), ...database.namesakes].slice(
      0,
      MAX_CANDIDATES,
    ),
    inferredCollaborators: distinct([...coAuthors, ...database.collaborators]),
  };
}
