// 万方 lists a name's publications only to a browser. Its list holds every namesake's too.

import { errorMessage } from '../../../../../contracts/errors.ts';
import { portalDomain, sourceQueryUrl } from '../../../../../contracts/research-sources.ts';
import { authorKey } from '../../../../research/research.ts';
import type { BrowserSnapshot } from '../../../../research/research-browser.ts';
import type { ToolContext } from '../../../define-tool.ts';
import type { FormalRecordEntry } from '../record-entries.ts';
import { coAuthorsIn } from './co-authors.ts';
import { type DatabaseResultItem, readItems, readTotals, showsResults } from './database-items.ts';
import { namesPerson, type Person, squeezed } from './person.ts';
import { CHINESE_SUBJECT } from './subject-words.ts';
import { textOf, type WebRecord } from './web-records.ts';

const SOURCE = 'wanfang';
const JOURNAL_TYPE = /期刊论文/;
const THESIS_TYPE = /学位论文|硕士论文|博士论文/;
/**
 * Titles are compared by inclusion, and a short one could be part of many unrelated titles. The
 * length is taken from the key that authorKey makes, not from the printed title.
 */
const MIN_CORROBORATED_TITLE_CHARS = 12;
const MAX_INFERRED_COLLABORATORS = 20;
const NAMESAKE_REASON = '万方同名结果未匹配目标人物的机构、合作者或土壤学研究方向，不能计入该作者。';

/**
 * The fields present tell how the reading ended: challenge with requiresUserAction, error with
 * dynamicPageRead false, or the counts with dynamicPageRead true.
 */
interface LiteratureDatabaseEvidence extends Partial<ReturnType<typeof readTotals>> {
  source: typeof SOURCE;
  url: string;
  challenge?: BrowserSnapshot['challenge'];
  requiresUserAction?: true;
  visibleItemCount?: number;
  matchedJournalCount?: number;
  matchedThesisCount?: number;
  ambiguousSameNameCount?: number;
  error?: string;
  dynamicPageRead?: boolean;
}

/**
 * Evidence is absent when there was no browser to ask or when it returned no text; the lists are
 * then empty.
 */
export interface DatabaseFindings {
  evidence?: LiteratureDatabaseEvidence;
  articles: FormalRecordEntry[];
  theses: FormalRecordEntry[];
  namesakes: (FormalRecordEntry & { reason: string })[];
  collaborators: string[];
}

/** What the searches have shown so far. */
export interface Knowledge {
  person: Person;
  collaborators: string[];
  webRecords: WebRecord[];
}

/**
 * The early returns spread or return this one object, so its arrays are shared between results and
 * must not be modified.
 */
const NOTHING: DatabaseFindings = { articles: [], theses: [], namesakes: [], collaborators: [] };

function itemText({ title, body }: DatabaseResultItem): string {
  return squeezed(`${title} ${body}`);
}

/** The list cuts long lists of authors short; a page with the same title may show the name. */
function corroboratedByWeb({ title }: DatabaseResultItem, { person, webRecords }: Knowledge): boolean {
  const key = authorKey(title);
  // Either title may contain the other, for example when a page title adds a site name or is cut
  // off. An empty page key is excluded because every string includes the empty string.
  const hasSameTitle = (record: WebRecord) => {
    const pageKey = authorKey(record.title);
    return pageKey !== '' && (pageKey.includes(key) || key.includes(pageKey));
  };
  return (
    key.length >= MIN_CORROBORATED_TITLE_CHARS &&
    webRecords.some((record) => hasSameTitle(record) && namesPerson(textOf(record), person))
  );
}

/**
 * The printed author list stays one unsplit string, so a single entry of authors may hold several
 * names. Grade, claimable, status and conflicts all hang on isAttributed and have to change
 * together. The publisherUrl is the result page, whereas url is a new query for the title.
 */
function toBrowserRecord(item: DatabaseResultItem, pageUrl: string, isAttributed: boolean): FormalRecordEntry {
  return {
    title: item.title,
    authors: item.authorsDisplay ? [item.authorsDisplay] : [],
    year: item.year,
    journal: item.journal,
    url: sourceQueryUrl(SOURCE, item.title),
    sources: [SOURCE],
    independentSourceCount: 1,
    evidenceGrade: isAttributed ? 'authoritative-database-verified' : 'candidate',
    claimable: isAttributed,
    officialVerification: {
      status: isAttributed ? 'database-verified' : 'candidate',
      publisherUrl: pageUrl,
      publisherDomain: portalDomain(SOURCE),
      verifiedAt: new Date().toISOString(),
      titleMatchScore: 1,
      conflicts: isAttributed ? [] : ['同名结果尚未通过机构、合作者或研究方向消歧'],
    },
  };
}

function unread(url: string, error: string): DatabaseFindings {
  return { ...NOTHING, evidence: { source: SOURCE, url, error, dynamicPageRead: false } };
}

/**
 * Sorts in two steps. Seeds are items with a subject word that also show the person's name or are
 * backed by a web page. Their co-authors then claim further items: if a seed about soil names 李晓明,
 * another item with 李晓明 counts too, even without a subject word. This happens once; co-authors of
 * items claimed that way tie no others.
 */
function sortResults({ url, text }: BrowserSnapshot, knowledge: Knowledge): DatabaseFindings {
  const items = readItems(text);
  // A list without hits still states its total and goes on to yield counts of zero. Without items
  // and without that total, the page was something else and is reported as unread.
  if (!items.length && !showsResults(text)) return unread(url, '万方页面没有显示检索结果。');
  const seeded = items.filter(
    (item) =>
      CHINESE_SUBJECT.test(itemText(item)) &&
      (namesPerson(itemText(item), knowledge.person) || corroboratedByWeb(item, knowledge)),
  );
  const displays = seeded.flatMap(({ authorsDisplay }) => authorsDisplay ?? []);
  // The cap applies to names inferred here; collaborators already known are added in full below.
  const collaborators = coAuthorsIn(displays, knowledge.person).slice(0, MAX_INFERRED_COLLABORATORS);
  // Item texts are squeezed, so the names must be as well or a space inside one would prevent a
  // match. An empty name would match every item.
  const allCollaborators = [...knowledge.collaborators, ...collaborators].map(squeezed);
  const isStrong = (item: DatabaseResultItem) =>
    seeded.includes(item) || allCollaborators.some((name) => itemText(item).includes(name));
  // Since the flag is compared with isStrong, an item of a given type lands on exactly one side,
  // attributed or not.
  const recordsOf = (type: RegExp, isAttributed: boolean) =>
    items
      .filter((item) => type.test(item.type) && isStrong(item) === isAttributed)
      .map((item) => toBrowserRecord(item, url, isAttributed));

  const articles = recordsOf(JOURNAL_TYPE, true);
  const theses = recordsOf(THESIS_TYPE, true);
  // Only journal articles are listed as namesakes. A thesis that is not attributed appears in no
  // list and counts only in visibleItemCount.
  const namesakes = recordsOf(JOURNAL_TYPE, false).map((record) => ({ ...record, reason: NAMESAKE_REASON }));
  // readTotals gives what the page claims to have found, while visibleItemCount is what could be
  // read from it; the first may be much larger.
  const evidence: LiteratureDatabaseEvidence = {
    source: SOURCE,
    url,
    ...readTotals(text),
    visibleItemCount: items.length,
    matchedJournalCount: articles.length,
    matchedThesisCount: theses.length,
    ambiguousSameNameCount: namesakes.length,
    dynamicPageRead: true,
  };
  return { evidence, articles, theses, namesakes, collaborators };
}

/** Never fails: what goes wrong in the browser stands in the evidence. */
export async function readDatabasePage(
  knowledge: Knowledge,
  { services, signal }: ToolContext,
): Promise<DatabaseFindings> {
  if (!services.browserOpenPage) return NOTHING;
  const address = sourceQueryUrl(SOURCE, knowledge.person.name);
  try {
    const { snapshot } = await services.browserOpenPage(address, signal);
    // This comes before the text is looked at, because the text of a challenge page would
    // otherwise be taken for a page without results.
    if (snapshot?.challenge) {
      const { url, challenge } = snapshot;
      return { ...NOTHING, evidence: { source: SOURCE, url, challenge, requiresUserAction: true } };
    }
    // sortResults runs inside the try as well, so an error while reading the list also ends up in
    // the evidence.
    return snapshot?.text ? sortResults(snapshot, knowledge) : NOTHING;
  } catch (error) {
    // No snapshot can be relied on here, so the evidence names the address that was requested. A
    // rejection caused by cancelling is turned into evidence too.
    return unread(address, errorMessage(error));
  }
}
