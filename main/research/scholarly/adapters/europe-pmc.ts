/*
 * Queries Europe PMC and maps its results to research records. The adapter builds one search
 * expression, with a date range where the input bounds the years, and throws if the answer carries
 * an error message. Results without a usable title are dropped; the others get an identifier,
 * authors and a page address through fallbacks.
 */
import type { ResearchRecord } from '../../../../contracts/research.ts';
import { asList, type JsonObject } from '../../../../contracts/values.ts';
import { compactText, compactTexts, normalizeDoi, parseYear, stableId } from '../record-text.ts';
import { joined, numberOrNumericText, realTitle, sourceRecord, workLink } from '../source-record.ts';
import { type Adapter, apiAddress, getJson, hasYearBound, pageSize } from './adapter.ts';
import { fullName, markupText, memberAt, objectsIn } from './answer-values.ts';
import { plainLuceneQuery } from './query-syntax.ts';

/** What Europe PMC calls the full name is "Zhang S", in which reference managers take the S for the family. */
function authorName({ firstName, initials, lastName, fullName: shortName }: JsonObject): string | undefined {
  // The short name is used only when a given name or a family name is missing. With "Shan" and
  // "Zhang" both present, the full name is built from these two instead of "Zhang S".
  const given = compactText(firstName) ?? compactText(initials);
  return (given && compactText(lastName) ? undefined : compactText(shortName)) ?? fullName(given, lastName);
}

/** Journal and type stand in other members in full records than in short ones. */
function resultRecord(result: JsonObject): ResearchRecord | [] {
  const title = realTitle(markupText(result.title));
  if (!title) return [];
  const doi = normalizeDoi(result.doi);
  const authors = objectsIn(memberAt(result, 'authorList', 'author')).flatMap((author) => authorName(author) ?? []);
  const work = { title, authors, year: parseYear(result.pubYear), doi };
  // The work is put together first because `stableId` derives an identifier from it when both id
  // and DOI are absent.
  const identifier = compactText(result.id) ?? doi ?? stableId(work);
  // An id counts as a PubMed number only for the source MED; elsewhere it belongs to another
  // collection.
  const pmid = compactText(result.pmid) ?? (result.source === 'MED' ? compactText(result.id) : undefined);
  const pagePath = pmid ? `MED/${pmid}` : `${compactText(result.source) ?? 'MED'}/${identifier}`;
  return sourceRecord('europe-pmc', identifier, {
    ...work,
    publishedAt: compactText(result.firstPublicationDate),
    journal: markupText(result.journalTitle) ?? markupText(memberAt(result, 'journalInfo', 'journal', 'title')),
    pmid,
    pmcid: compactText(result.pmcid),
    abstract: markupText(result.abstractText),
    citedByCount: numberOrNumericText(result.citedByCount),
    type: compactText(result.pubType) ?? joined(compactTexts(asList(memberAt(result, 'pubTypeList', 'pubType'))), '; '),
    url: workLink(doi, `https://europepmc.org/article/${pagePath}`),
    openAccess: result.isOpenAccess === 'Y',
  });
}

export const europePmc: Adapter = async (input, context) => {
  // The defaults close a range of which only one end is given: from 2015 alone, it runs from
  // 2015-01-01 to 3000-12-31.
  const { yearFrom = 1800, yearTo = 3000 } = input;
  const query = plainLuceneQuery(input.query, ' ');
  // The brackets make the date condition apply to the whole query; without them, an OR inside it
  // could let works escape the range.
  const address = apiAddress(context.settings.europePmcBaseUrl, 'search', {
    query: hasYearBound(input) ? `(${query}) AND FIRST_PDATE:[${yearFrom}-01-01 TO ${yearTo}-12-31]` : query,
    format: 'json',
    resultType: 'core',
    pageSize: pageSize(input),
  });
  const answer = await getJson(address, context);
  // An error can arrive inside an answer that parses well. Unless it is thrown, it would look like
  // a search without results.
  const refusal = compactText(answer.errMsg);
  if (refusal) throw new Error(refusal);
  return objectsIn(memberAt(answer, 'resultList', 'result')).flatMap(resultRecord);
};
