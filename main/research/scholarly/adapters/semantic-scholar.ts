/*
 * Searches Semantic Scholar and maps its papers to research records. The adapter sends the query
 * with an explicit list of fields and an optional range of years, and passes the API key in a
 * header. Papers without a title or an id are dropped.
 */
import type { ResearchRecord } from '../../../../contracts/research.ts';
import { asList, asRecord, type JsonObject } from '../../../../contracts/values.ts';
import { successJson } from '../../timed-request.ts';
import { serviceKey } from '../engine-options.ts';
import { compactText, compactTexts, normalizeDoi, parseYear } from '../record-text.ts';
import { joined, numberOf, sourceRecord, workLink } from '../source-record.ts';
import { type Adapter, apiAddress, CLIENT_AGENT, hasYearBound, pageSize, request } from './adapter.ts';
import { memberAt, objectsIn } from './answer-values.ts';

/**
 * The service returns the fields that are named here. A member newly read by the mapper has to be
 * added, or it stays undefined.
 */
const FIELDS =
  'paperId,title,authors,year,publicationDate,venue,externalIds,abstract,citationCount,openAccessPdf,publicationTypes,url';

function paperRecord(paper: JsonObject): ResearchRecord | [] {
  const title = compactText(paper.title);
  const paperId = compactText(paper.paperId);
  if (!title || !paperId) return [];
  const externalIds = asRecord(paper.externalIds);
  const doi = normalizeDoi(externalIds.DOI);
  // A paper counts as open access only when the answer gives the address of an open PDF.
  return sourceRecord('semantic-scholar', paperId, {
    title,
    authors: compactTexts(objectsIn(paper.authors).map(({ name }) => name)),
    year: parseYear(paper.year),
    publishedAt: compactText(paper.publicationDate),
    journal: compactText(paper.venue),
    doi,
    pmid: compactText(externalIds.PubMed),
    abstract: compactText(paper.abstract),
    citedByCount: numberOf(paper.citationCount),
    type: joined(compactTexts(asList(paper.publicationTypes)), '; '),
    url: workLink(doi, paper.url),
    openAccess: Boolean(memberAt(paper, 'openAccessPdf', 'url')),
  });
}

export const semanticScholar: Adapter = async (input, context) => {
  // The range of years may stay open at either end: from 2015 alone gives "2015-", up to 2020
  // alone gives "-2020". Without a bound the year is undefined.
  const address = apiAddress(context.settings.semanticScholarBaseUrl, 'paper/search', {
    // Hyphenated words ("no-till") find nothing there.
    query: input.query.replaceAll('-', ' '),
    limit: pageSize(input),
    fields: FIELDS,
    year: hasYearBound(input) ? `${input.yearFrom ?? ''}-${input.yearTo ?? ''}` : undefined,
  });
  // The key is optional. Without one, the spread below adds nothing and no empty key header is
  // sent.
  const key = serviceKey(context.settings, 'semanticScholarApiKey');
  const headers = { accept: 'application/json', ...(key && { 'x-api-key': key }), 'user-agent': CLIENT_AGENT };
  // Headers go in directly here because the key is not part of the address, as it is for OpenAlex
  // and PubMed.
  const answer = await request(address.href, { headers }, context, successJson);
  return objectsIn(memberAt(answer, 'data')).flatMap(paperRecord);
};
