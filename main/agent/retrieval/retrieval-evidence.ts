// What the searches of one attempt really produced. Gates and audits read this, never what the model says of them.

import {
  asList,
  asRecord,
  asText,
  isFiniteNumber,
  isRecord,
  type JsonObject,
  parseJson,
} from '../../../contracts/values.ts';
import { normalizeAuthorizedWebUrl } from '../../guards/authorized-web-lineage.ts';
import { normalizeRetrievalQuery } from '../../guards/retrieval-falsification.ts';
import { isOnDomain } from './page-addresses.ts';

/**
 * Together with the browser tools below, these are the only tools whose results are recorded; a
 * call of another tool leaves the evidence untouched.
 */
export const RETRIEVAL_TOOLS = [
  'research_search',
  'research_search_batch',
  'web_search',
  'investigate_academic_person',
];
export const BROWSER_PAGE_TOOLS = ['browser_open_page', 'browser_inspect_page', 'browser_click', 'browser_type'];

/**
 * One non-empty list among these is enough for `foundRecords`, even if its records may not be
 * cited.
 */
const RECORD_LISTS = ['formalRecords', 'candidateRecordsNotForCitation', 'records', 'webRecords'];
const GOVERNMENT_DOMAIN = 'gov.cn';
const MIN_ANCHOR_LENGTH = 6;
/**
 * Takes names of six characters or more between the title marks. `matchAll` needs the `g` flag and
 * works on a copy of the pattern, so no position is left over between calls.
 */
const DOCUMENT_TITLE = /《([^》]{6,})》/g;
/**
 * `edu` and `gov` must end the host or stand before a two-letter country code, as in `cau.edu.cn`;
 * `ac` needs such a code. The words after them match anywhere in the host.
 */
const INSTITUTIONAL_HOST = /\.(?:edu|gov)(?:\.[a-z]{2})?$|\.ac\.[a-z]{2}$|university|college|academy|institute/;

export interface RetrievalEvidence {
  attempts: number;
  /** Searches that a source answered, also with no hit. */
  successfulSearches: number;
  /** Some search returned a record of any grade. */
  foundRecords: boolean;
  /**
   * Rises with `attempts`, also for a failed call or unreadable output, so a changed value means
   * that another call was recorded.
   */
  version: number;
  /**
   * One folded key per publication: its DOI, PMID or address, or else title, authors and year.
   */
  formalKeys: Set<string>;
  /** Titles and identifiers that a follow-up query may name without a new plan. */
  evidenceDerivedQueryAnchors: Set<string>;
  browserKeys: Set<string>;
  /** Browser pages of an institution that name the investigated person. */
  browserIdentityKeys: Set<string>;
  successfulQueryKeys: Set<string>;
  /**
   * Holds the count of the latest result for a query, not a sum over repeated searches.
   */
  evidenceCountByQuery: Map<string, number>;
  personInvestigations: number;
  /**
   * The largest number that one investigation reported, since adding them up could count the same
   * pages twice.
   */
  personOfficialOriginalPages: number;
  personAcademicOriginalPages: number;
  personNeedsBrowserFollowUp: boolean;
}

export function createRetrievalEvidence(): RetrievalEvidence {
  return {
    attempts: 0,
    successfulSearches: 0,
    foundRecords: false,
    version: 0,
    formalKeys: new Set(),
    evidenceDerivedQueryAnchors: new Set(),
    browserKeys: new Set(),
    browserIdentityKeys: new Set(),
    successfulQueryKeys: new Set(),
    evidenceCountByQuery: new Map(),
    personInvestigations: 0,
    personOfficialOriginalPages: 0,
    personAcademicOriginalPages: 0,
    personNeedsBrowserFollowUp: false,
  };
}

/**
 * Either way is enough: the investigation found official pages itself, or the browser opened an
 * institution's page naming the person.
 */
export function isIdentityCovered(evidence: RetrievalEvidence): boolean {
  return evidence.personOfficialOriginalPages > 0 || evidence.browserIdentityKeys.size > 0;
}

export function isPublicationCovered(evidence: RetrievalEvidence): boolean {
  return evidence.formalKeys.size > 0 || evidence.personAcademicOriginalPages > 0;
}

/**
 * The order of steps decides what a bad result still leaves behind. The attempt counts before the
 * output is parsed, and an investigation's coverage is read before `failed` is looked at. Only a
 * call that succeeded with a JSON object goes on to record queries, publications and pages.
 */
export function recordRetrievalEvidence(
  evidence: RetrievalEvidence,
  toolName: string,
  output: string,
  failed: boolean,
  query?: string,
  academicPersonSubject = '',
): void {
  const isSearch = RETRIEVAL_TOOLS.includes(toolName);
  if (!isSearch && !BROWSER_PAGE_TOOLS.includes(toolName)) return;
  evidence.attempts += 1;
  evidence.version += 1;
  const result = parseJson(output);
  if (!isRecord(result)) return;
  if (toolName === 'investigate_academic_person') recordPersonCoverage(evidence, asRecord(result.coverage));
  if (failed) return;

  // A missing or blank query gets no key, so the result is recorded without being tied to a query.
  const queryKey = query?.trim() ? normalizeRetrievalQuery(query) : undefined;
  if (queryKey !== undefined) evidence.successfulQueryKeys.add(queryKey);
  let evidenceCount = 0;
  if (isSearch) evidenceCount = recordSearch(evidence, toolName, result);
  else recordBrowserPage(evidence, asRecord(result.snapshot), academicPersonSubject);
  if (queryKey !== undefined) evidence.evidenceCountByQuery.set(queryKey, evidenceCount);
}

function recordPersonCoverage(evidence: RetrievalEvidence, coverage: JsonObject): void {
  // A missing or non-numeric figure counts as 0, and a later investigation that reports fewer
  // pages never lowers what is known.
  const largest = (known: number, reported: unknown) => Math.max(known, isFiniteNumber(reported) ? reported : 0);
  const { officialOriginalPageCount, academicOriginalPageCount } = coverage;
  evidence.personInvestigations += 1;
  evidence.personOfficialOriginalPages = largest(evidence.personOfficialOriginalPages, officialOriginalPageCount);
  evidence.personAcademicOriginalPages = largest(evidence.personAcademicOriginalPages, academicOriginalPageCount);
  // Stays true once an investigation asked for the browser, even if a later one doesn't.
  evidence.personNeedsBrowserFollowUp ||= coverage.needsBrowserFollowUp === true;
}

/** Gives the number of formal records and read pages. */
function recordSearch(evidence: RetrievalEvidence, toolName: string, result: JsonObject): number {
  evidence.successfulSearches += 1;
  evidence.foundRecords ||= RECORD_LISTS.some((list) => asList(result[list]).length > 0);
  for (const summary of asList(result.querySummaries)) {
    const query = asText(asRecord(summary).query);
    // Only an explicit 0 means that no source answered; a summary without the figure counts as
    // answered.
    const wasAnswered = asRecord(summary).sourcesSucceeded !== 0;
    if (query.trim() && wasAnswered) evidence.successfulQueryKeys.add(normalizeRetrievalQuery(query));
  }
  const formalRecords = asList(result.formalRecords);
  // The key set removes duplicates, but the returned count takes the list as it came: three
  // records with two DOIs alike give 3 and two keys.
  for (const record of formalRecords.filter(isRecord)) recordPublication(evidence, record);

  const readPages = readWebRecords(toolName, result);
  if (toolName === 'web_search') for (const record of readPages) recordOfficialTitles(evidence, record);
  return formalRecords.length + readPages.length;
}

/** The search results whose page was really fetched. */
export function readWebRecords(toolName: string, { records, webRecords }: JsonObject): JsonObject[] {
  // `web_search` delivers its hits under `records`, the other tools under `webRecords`.
  return asList(toolName === 'web_search' ? records : webRecords)
    .filter(isRecord)
    .filter((record) => asRecord(record.page).ok === true && asText(record.url).trim());
}

function recordPublication(evidence: RetrievalEvidence, record: JsonObject): void {
  for (const anchor of [record.title, record.doi, record.pmid, record.pmcid].map(asText)) {
    // The length is measured on the normalized text, but the anchor is stored as the source wrote
    // it.
    if (normalizeRetrievalQuery(anchor).length >= MIN_ANCHOR_LENGTH) evidence.evidenceDerivedQueryAnchors.add(anchor);
  }
  const authors = asList(record.authors).filter((author) => typeof author === 'string');
  // A year given as 2020 or as '2020' leads to the same key.
  const year = isFiniteNumber(record.year) ? record.year : asText(record.year);
  // The first identifier that isn't blank wins, in this order, so a record with a DOI is never
  // keyed by its address.
  const identifier = [record.doi, record.pmid, record.url].map(asText).find((text) => text.trim());
  // Without an identifier, the title 'Soil', the author 'Li' and the year 2020 give
  // 'soil|li|2020'. Folding also makes '10.1/AB' and '10.1/ab' one publication.
  evidence.formalKeys.add(folded(identifier ?? `${asText(record.title)}|${authors.join('|')}|${year}`));
}

function recordOfficialTitles(evidence: RetrievalEvidence, record: JsonObject): void {
  // Both must hold: the search marked the source as official, and its domain is `gov.cn` or lies
  // below it.
  if (record.sourceKind !== 'official' || !isOnDomain(asText(record.domain), GOVERNMENT_DOMAIN)) return;
  // The title of the fetched page and that of the search hit may differ, so document names are
  // taken from both.
  for (const title of [asRecord(record.page).title, record.title].map(asText)) {
    for (const [, name = ''] of title.matchAll(DOCUMENT_TITLE)) evidence.evidenceDerivedQueryAnchors.add(name);
  }
}

function recordBrowserPage(evidence: RetrievalEvidence, snapshot: JsonObject, subject: string): void {
  const url = normalizeAuthorizedWebUrl(asText(snapshot.url));
  if (!url) return;
  evidence.browserKeys.add(url);
  // Without a subject a page still counts as visited, but never as proof of identity.
  const namesSubject = subject !== '' && folded(asText(snapshot.text)).includes(folded(subject));
  if (namesSubject && INSTITUTIONAL_HOST.test(new URL(url).hostname)) evidence.browserIdentityKeys.add(url);
}

/**
 * Evens out full-width forms, letter case and outer spaces; spaces inside the text stay and keep
 * two texts apart.
 */
function folded(text: string): string {
  return text.normalize('NFKC').toLowerCase().trim();
}
