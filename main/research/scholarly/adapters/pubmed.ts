/*
 * Searches PubMed in two steps: the first request returns ids as JSON, the second fetches the
 * articles for these ids as XML. Each article block loses its reference list and is then read into
 * a record by element name. Dates and author names go through readers of their own because their
 * elements vary between entries. An article without a number or a title is dropped.
 */
import type { ResearchRecord } from '../../../../contracts/research.ts';
import { asList, asRecord } from '../../../../contracts/values.ts';
import { decodeEntities } from '../../web-research.ts';
import { serviceKey } from '../engine-options.ts';
import { compactText, compactTexts, normalizeDoi, parseYear } from '../record-text.ts';
import { isoDate, joined, sourceRecord, workLink } from '../source-record.ts';
import { type Adapter, apiAddress, getJson, getXml, hasYearBound, pageSize, type SourceQuery } from './adapter.ts';
import { fullName, xmlBlocks, xmlElement, xmlValue, xmlValues } from './answer-values.ts';

/**
 * The order matters: the index plus one is the month number.
 */
const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec'];
/**
 * This takes the first DOI anywhere in the text it is given, so the reference list has to be
 * removed beforehand.
 */
const DOI_ELEMENT = /<ArticleId\s[^>]*IdType=["']doi["'][^>]*>([^<]*)</i;

function searchTerm(input: SourceQuery): string {
  if (!hasYearBound(input)) return input.query;
  const { query, yearFrom = 1800, yearTo = 3000 } = input;
  // PubMed reads operators from left to right, so the date condition applies to all of the query
  // before it, even without brackets.
  return `${query} AND ("${yearFrom}"[Date - Publication] : "${yearTo}"[Date - Publication])`;
}

function readDate(block: string): { year: number; publishedAt: string } | undefined {
  // Some entries have only a free-text date: from "1998 Dec-1999 Jan" the first four digits, 1998,
  // are taken.
  const year = parseYear(xmlValue(block, 'Year') ?? xmlValue(block, 'MedlineDate')?.match(/\d{4}/)?.[0]);
  if (!year) return undefined;
  const month = xmlValue(block, 'Month') ?? '';
  // Months come as numbers or names: "03" gives 3, and "Mar" gives index 2 plus 1. A missing or
  // unknown month gives 0, and a missing day gives NaN, so `isoDate` has to cope with both.
  const monthNumber = Number(month) || MONTHS.indexOf(month.slice(0, 3).toLowerCase()) + 1;
  return { year, publishedAt: isoDate(year, monthNumber, Number(xmlValue(block, 'Day'))) };
}

/** The first `Year` of an article is often that of a revision of its entry. */
function publicationDate(article: string) {
  // The date of the issue is preferred to the article's own date. A block without a readable year
  // yields undefined and is skipped.
  return [...xmlBlocks(article, 'PubDate'), ...xmlBlocks(article, 'ArticleDate')].map(readDate).find(Boolean);
}

/**
 * A group has no personal name and is listed under its collective one. With neither, the empty
 * array drops the author.
 */
function authorName(author: string): string | string[] {
  return (
    fullName(xmlValue(author, 'ForeName'), xmlValue(author, 'LastName')) ?? xmlValue(author, 'CollectiveName') ?? []
  );
}

function articleRecord(article: string): ResearchRecord | [] {
  const pmid = xmlValue(article, 'PMID');
  const title = xmlValue(article, 'ArticleTitle');
  if (!pmid || !title) return [];
  // The pattern reads raw XML, so entities in the DOI must be decoded here before it is
  // normalized.
  const doi = normalizeDoi(decodeEntities(DOI_ELEMENT.exec(article)?.[1] ?? ''));
  return sourceRecord('pubmed', pmid, {
    title,
    authors: xmlBlocks(article, 'Author').flatMap(authorName),
    ...publicationDate(article),
    journal: xmlValue(article, 'Title') ?? xmlValue(article, 'ISOAbbreviation'),
    doi,
    pmid,
    abstract: joined(xmlValues(article, 'AbstractText'), ' '),
    type: joined(xmlValues(article, 'PublicationType'), '; '),
    url: workLink(doi, `https://pubmed.ncbi.nlm.nih.gov/${pmid}/`),
  });
}

export const pubmed: Adapter = async (input, context) => {
  const { settings } = context;
  // Both requests identify the caller with the same parameters.
  const caller = { tool: 'Quillfen', email: settings.contactEmail, api_key: serviceKey(settings, 'ncbiApiKey') };
  const search = apiAddress(settings.pubmedBaseUrl, 'esearch.fcgi', {
    db: 'pubmed',
    retmode: 'json',
    retmax: pageSize(input),
    sort: input.sort === 'recent' ? 'pub_date' : 'relevance',
    term: searchTerm(input),
    ...caller,
  });
  const result = asRecord((await getJson(search, context)).esearchresult);
  // A refusal comes in the body of the answer and would otherwise pass for an empty id list.
  const refusal = compactText(result.ERROR);
  if (refusal) throw new Error(refusal);
  const ids = compactTexts(asList(result.idlist));
  // Without ids there is nothing to fetch, so the second request is spared.
  if (!ids.length) return [];

  const fetchParameters = { db: 'pubmed', retmode: 'xml', id: ids.join(','), ...caller };
  const articles = await getXml(apiAddress(settings.pubmedBaseUrl, 'efetch.fcgi', fetchParameters), context);
  // The works that an article cites carry DOIs too.
  return xmlBlocks(articles, 'PubmedArticle').flatMap((article) =>
    articleRecord(article.replace(xmlElement('ReferenceList'), '')),
  );
};
