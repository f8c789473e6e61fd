/*
 * Searches OpenAlex for works and, for a Chinese personal name in a deep institutional search,
 * also for the works of matching authors. Both paths end in the same works request, which adds the
 * field selection and date filters and maps each result to a record. The author path first
 * resolves the name to a few author ids and then asks for the works of each. The two lists are
 * joined and deduplicated at the end.
 */
import type { ResearchRecord } from '../../../../contracts/research.ts';
import { asList, asRecord, asText, isFiniteNumber, type JsonObject } from '../../../../contracts/values.ts';
import { isChineseName } from '../../romanized-names.ts';
import { singleSpaced } from '../../single-spaced.ts';
import type { QueryParameters } from '../../web/addresses.ts';
import { serviceKey } from '../engine-options.ts';
import { deduplicateResearchRecords } from '../merging.ts';
import { compactText, compactTexts, normalizeDoi, normalizedPersonName, parseYear } from '../record-text.ts';
import { numberOf, realTitle, sourceRecord, workLink } from '../source-record.ts';
import {
  type Adapter,
  apiAddress,
  dateFilters,
  getJson,
  MAX_PAGE_SIZE,
  pageSize,
  type RequestContext,
  type SourceQuery,
} from './adapter.ts';
import { memberAt, objectsIn } from './answer-values.ts';

/**
 * The answer is limited to these fields, so a member that the mapper reads must be listed here
 * too, or it will be absent without an error.
 */
const WORK_FIELDS =
  'id,doi,title,display_name,publication_year,publication_date,type,authorships,primary_location,cited_by_count,abstract_inverted_index,open_access,ids';
const AUTHORS_SOUGHT = 5;
/**
 * Each expanded author costs one more request for works, which is why fewer are expanded than
 * sought.
 */
const AUTHORS_EXPANDED = 3;

/** OpenAlex gives an abstract as the positions of each of its words. */
function openAlexAbstract(invertedIndex: unknown): string | undefined {
  // One word can stand at several positions, so it yields one pair for each: {soil: [0, 2], and:
  // [1]} becomes soil 0, soil 2, and 1.
  const words = Object.entries(asRecord(invertedIndex)).flatMap(([word, positions]) =>
    asList(positions)
      .filter(isFiniteNumber)
      .map((position) => ({ word, position })),
  );
  // The entries come grouped by word. Sorting by position restores the sentence, here "soil and
  // soil".
  words.sort((left, right) => left.position - right.position);
  return compactText(words.map(({ word }) => word).join(' '));
}

function openAlexWorkRecord(work: JsonObject): ResearchRecord | [] {
  const title = realTitle(compactText(work.title) ?? compactText(work.display_name));
  if (!title) return [];
  const doi = normalizeDoi(work.doi) ?? normalizeDoi(memberAt(work, 'ids', 'doi'));
  return sourceRecord('openalex', compactText(work.id), {
    title,
    authors: compactTexts(asList(work.authorships).map((authorship) => memberAt(authorship, 'author', 'display_name'))),
    year: parseYear(work.publication_year),
    publishedAt: compactText(work.publication_date),
    journal: compactText(memberAt(work, 'primary_location', 'source', 'display_name')),
    doi,
    abstract: openAlexAbstract(work.abstract_inverted_index),
    citedByCount: numberOf(work.cited_by_count),
    type: compactText(work.type),
    url: workLink(doi, work.id),
    openAccess: memberAt(work, 'open_access', 'is_oa') === true,
  });
}

async function getResults(path: string, parameters: QueryParameters, context: RequestContext): Promise<JsonObject[]> {
  const { settings } = context;
  // The key and the contact address are spread in last, so they win over a parameter of the same
  // name.
  const caller = { api_key: serviceKey(settings, 'openAlexApiKey'), mailto: settings.contactEmail };
  const answer = await getJson(apiAddress(settings.openAlexBaseUrl, path, { ...parameters, ...caller }), context);
  return objectsIn(answer.results);
}

async function getWorks(parameters: QueryParameters, filters: string[], input: SourceQuery, context: RequestContext) {
  // The comma means AND in an OpenAlex filter: an author id and the date bounds must all hold.
  const filter = [...filters, ...dateFilters(input, 'from_publication_date', 'to_publication_date')].join(',');
  return (await getResults('works', { ...parameters, select: WORK_FIELDS, filter }, context)).flatMap(
    openAlexWorkRecord,
  );
}

/** The works of the author entries that carry this very name. */
async function openAlexAuthorWorks(input: SourceQuery, context: RequestContext): Promise<ResearchRecord[]> {
  // The query is normalized in the same way as the candidates' names, since the comparison below
  // is for equality and not for a partial match.
  const name = normalizedPersonName(input.query);
  const authors = await getResults('authors', { search: input.query, per_page: AUTHORS_SOUGHT }, context);
  // The main name and its alternatives both count. The cut comes before the ids are read, so an
  // entry without a usable id still takes one of the places. Only the part of the id after the
  // last slash goes into the filter.
  const authorIds = authors
    .filter((author) =>
      [author.display_name, ...asList(author.display_name_alternatives)].map(normalizedPersonName).includes(name),
    )
    .slice(0, AUTHORS_EXPANDED)
    .flatMap(({ id }) => asText(id).split('/').at(-1) || []);
  // Each author may bring up to three times the wanted number, as far as the page limit allows: a
  // limit of 10 asks for 30.
  const page = { per_page: Math.min(MAX_PAGE_SIZE, 3 * input.limit) };
  return (await Promise.all(authorIds.map((id) => getWorks(page, [`author.id:${id}`], input, context)))).flat();
}

/** OpenAlex refuses a question mark, and takes a wildcard only behind three letters and in its exact search. */
function searchParameters(input: SourceQuery): QueryParameters {
  // "fertili*" keeps its asterisk, "ab*" becomes "ab", and of "fert**" only the first asterisk
  // stays, as the second follows no letter.
  const query = singleSpaced(input.query.replaceAll('?', ' ').replace(/(?<!\p{L}{3})\*/gu, ''));
  return { [query.includes('*') ? 'search.exact' : 'search']: query, per_page: pageSize(input) };
}

export const openAlex: Adapter = async (input, context) => {
  // Both conditions are needed, so an ordinary search costs a single request.
  const seeksPerson = input.deepInstitutional && isChineseName(input.query);
  const lists = await Promise.all([
    getWorks(searchParameters(input), [], input, context),
    // The search of works stands by itself when the authors can't be had.
    seeksPerson ? openAlexAuthorWorks(input, context).catch(() => []) : [],
  ]);
  // A work by a matching author can turn up in both lists, or under two of the authors.
  return deduplicateResearchRecords(lists.flat());
};
