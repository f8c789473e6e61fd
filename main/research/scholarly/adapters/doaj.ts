/*
 * Searches DOAJ for articles and turns the answer into research records. The adapter cleans the
 * query, puts it into the address path and fetches one page of JSON. Each result then passes
 * through the mapper, whose empty array makes `flatMap` drop an entry without a title or id.
 */
import type { ResearchRecord } from '../../../../contracts/research.ts';
import { encodeQuery } from '../../../../contracts/research-sources.ts';
import { asRecord, asText, type JsonObject } from '../../../../contracts/values.ts';
import { compactText, compactTexts, normalizeDoi, parseYear } from '../record-text.ts';
import { sourceRecord, workLink } from '../source-record.ts';
import { type Adapter, apiAddress, getJson, pageSize } from './adapter.ts';
import { memberAt, objectsIn } from './answer-values.ts';
import { plainLuceneQuery } from './query-syntax.ts';

function articleRecord(article: JsonObject): ResearchRecord | [] {
  const bibjson = asRecord(article.bibjson);
  const title = compactText(bibjson.title);
  const id = compactText(article.id);
  if (!title || !id) return [];
  // The type is compared in lower case, so "DOI" and "doi" both match; other identifiers, such as
  // an ISSN, are passed over.
  const doi = normalizeDoi(objectsIn(bibjson.identifier).find(({ type }) => asText(type).toLowerCase() === 'doi')?.id);
  const links = objectsIn(bibjson.link);
  return sourceRecord('doaj', id, {
    title,
    authors: compactTexts(objectsIn(bibjson.author).map(({ name }) => name)),
    year: parseYear(bibjson.year),
    journal: compactText(memberAt(bibjson, 'journal', 'title')),
    doi,
    abstract: compactText(bibjson.abstract),
    url: workLink(doi, (links.find(({ type }) => type === 'fulltext') ?? links[0])?.url),
    openAccess: true,
  });
}

export const doaj: Adapter = async (input, context) => {
  // The query is a path segment, and DOAJ refuses wildcards and fuzzy terms.
  const query = plainLuceneQuery(input.query.replaceAll('/', ' ').replace(/[*~]/g, ''), String.raw`\:`);
  // A slash would split the path, so "and/or" has become "and or" by now. Colons are escaped, not
  // removed: "C:N ratio" is sent as "C\:N ratio".
  const path = `search/articles/${encodeQuery(query)}`;
  const answer = await getJson(apiAddress(context.settings.doajBaseUrl, path, { pageSize: pageSize(input) }), context);
  return objectsIn(answer.results).flatMap(articleRecord);
};
