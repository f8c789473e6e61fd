// The sources without an open API: through the institution's connector where one is configured, else through the web.

import { doiLink, type ResearchRecord } from '../../../contracts/research.ts';
import {
  publicPortal,
  RESEARCH_SOURCES,
  type ResearchSource,
  sourceLabel,
  sourceQueryUrl,
} from '../../../contracts/research-sources.ts';
import { asList, asRecord, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { successJson } from '../timed-request.ts';
import { MAX_PAGE_SIZE, pageSize, type RequestContext, request, type SourceQuery } from './adapters/adapter.ts';
import { objectsIn } from './adapters/answer-values.ts';
import { connectorKey, connectorUrl, type PortalMetadataItem } from './engine-options.ts';
import { titleKey } from '../text-keys.ts';
import { compactText, compactTexts, normalizeDoi, parseYear, yearOfDate } from './record-text.ts';
import { numberOf, numberOrNumericText, sourceRecord } from './source-record.ts';

const CONNECTOR_AGENT = 'Quillfen/0.38.7 authorized-research-connector';
/**
 * Bounds the doubled limit of the public search: a limit of 10 asks for 20 records, one of 20 for
 * 30, not 40.
 */
const MAX_PORTAL_RECORDS = 30;
/**
 * Cuts only the title part of an identifier; the position is appended after the cut, so titles
 * that share their first 120 characters still get different ids.
 */
const MAX_IDENTIFIER_TITLE_CHARS = 120;

/**
 * Only `records` is sure to be there: the connector route gives no `queryUrl`, and the public
 * search gives neither a total nor `exhausted`.
 */
export interface SourceAnswer {
  records: ResearchRecord[];
  totalAvailable?: number;
  queryUrl?: string;
  /** The source has returned everything it holds for the query. */
  exhausted?: boolean;
}

/**
 * Yields an empty list for an entry without a title, which the caller's `flatMap` then drops. In
 * each chain of field names the first value that is neither null nor undefined wins, so an empty
 * string also ends the chain.
 */
function recordFromConnector(source: ResearchSource, raw: JsonObject): ResearchRecord | [] {
  const title = compactText(raw.title ?? raw.name ?? raw.display_name);
  if (!title) return [];
  const authors = asList(raw.authors ?? raw.author).map((author) =>
    isRecord(author) ? (author.name ?? author.display_name) : author,
  );
  const doi = normalizeDoi(raw.doi ?? raw.DOI ?? asRecord(raw.identifiers).doi);
  const publishedAt = compactText(raw.publishedAt ?? raw.publicationDate ?? raw.date ?? raw.publication_date);
  // An explicit year goes before the one read from the date, and the entry's own link before one
  // built from the DOI.
  return sourceRecord(source, compactText(raw.id ?? raw.uid ?? raw.pmid), {
    title,
    authors: compactTexts(authors),
    year: parseYear(raw.year ?? yearOfDate(publishedAt)),
    publishedAt,
    journal: compactText(raw.journal ?? raw.venue ?? raw.sourceTitle ?? raw.container_title),
    doi,
    pmid: compactText(raw.pmid),
    abstract: compactText(raw.abstract ?? raw.summary),
    citedByCount: numberOrNumericText(raw.citedByCount ?? raw.citationCount ?? raw.timesCited),
    type: compactText(raw.type ?? raw.documentType),
    url: compactText(raw.url ?? raw.link) ?? (doi && doiLink(doi)),
    openAccess: raw.openAccess === true || raw.isOpenAccess === true,
  });
}

/**
 * Prefers what the page's citation says to what the search result says. A page that wasn't read
 * has no citation, so its record has no authors, journal or DOI.
 */
function metadataRecords(source: ResearchSource, items: PortalMetadataItem[]): ResearchRecord[] {
  return items.flatMap(({ citation, ...item }, position) => {
    const title = compactText(citation?.title ?? item.title);
    if (!title) return [];
    const doi = normalizeDoi(citation?.doi);
    const publishedAt = citation?.publishedAt ?? item.publishedAt;
    // Without a DOI the id is the title key and the place in `items`: the third item ends in `:2`,
    // even if an untitled one before it was dropped.
    return sourceRecord(source, doi ?? `${titleKey(title).slice(0, MAX_IDENTIFIER_TITLE_CHARS)}:${position}`, {
      title,
      authors: citation?.authors ?? [],
      year: yearOfDate(publishedAt),
      publishedAt,
      journal: citation?.journal,
      doi,
      url: item.url,
    });
  });
}

/**
 * Without a total the comparison is with Infinity, so only the source's own word can make the
 * answer exhausted. With one, 20 records of 20 are exhausted and 20 of 45 are not.
 */
function withTotal(records: ResearchRecord[], totalAvailable: number | undefined, isExhausted = false): SourceAnswer {
  return { records, totalAvailable, exhausted: isExhausted || records.length >= (totalAvailable ?? Infinity) };
}

async function askConnector(source: ResearchSource, address: string, input: SourceQuery, context: RequestContext) {
  const key = connectorKey(context.settings, source);
  const { query, yearFrom, yearTo, sort } = input;
  // Without a key both credential headers are left out, not sent empty.
  const headers = {
    'content-type': 'application/json',
    accept: 'application/json',
    ...(key && { authorization: `Bearer ${key}`, 'x-api-key': key }),
    'user-agent': CONNECTOR_AGENT,
  };
  const body = JSON.stringify({ query, yearFrom, yearTo, sort, limit: pageSize(input) });
  const reply = asRecord(await request(address, { method: 'POST', headers, body }, context, successJson));
  const records = objectsIn(reply.records ?? reply.results ?? reply.data).flatMap((raw) =>
    recordFromConnector(source, raw),
  );
  return withTotal(records, numberOf(reply.total), reply.exhausted === true);
}

/**
 * Takes the first route that applies: the connector, the deep search, the public search. A route
 * that fails rejects the whole call; the next one isn't tried.
 */
export async function connector(
  source: ResearchSource,
  input: SourceQuery,
  context: RequestContext,
): Promise<SourceAnswer> {
  const { settings, signal } = context;
  const address = connectorUrl(settings, source);
  if (address) return askConnector(source, address, input, context);

  const { query, limit, deepInstitutional } = input;
  const { institutionalMetadataSearch, publicMetadataSearch } = settings;
  if (
    publicPortal(source) &&
    deepInstitutional &&
    RESEARCH_SOURCES[source].usesSession &&
    institutionalMetadataSearch
  ) {
    const found = await institutionalMetadataSearch(source, query, Math.min(MAX_PAGE_SIZE, 3 * limit), signal);
    return { ...withTotal(metadataRecords(source, found.records), found.totalAvailable), queryUrl: found.queryUrl };
  }
  if (publicPortal(source) && publicMetadataSearch) {
    const items = await publicMetadataSearch(source, query, Math.min(MAX_PORTAL_RECORDS, 2 * limit), signal);
    return { records: metadataRecords(source, items), queryUrl: sourceQueryUrl(source, query) };
  }
  // `researchFailure` knows this message by 未发现 … 可读 and files it as unconfigured; without those
  // words 登录 would make it an access failure.
  throw new Error(`未发现 ${sourceLabel(source)} 可读的公开题录页，且未配置机构 API；没有把登录墙当成“无文献”。`);
}
