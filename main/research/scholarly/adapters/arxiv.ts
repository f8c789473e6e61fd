/*
 * Asks arXiv for one page of works and turns each entry of its Atom feed into a research record.
 * The query and its year bounds are combined into a single search expression, and the answer is
 * cut into entries by text matching. Entries without a title or address are dropped, but an entry
 * that describes an error makes the whole search fail.
 */
import type { ResearchRecord } from '../../../../contracts/research.ts';
import { normalizeDoi, yearOfDate } from '../record-text.ts';
import { sourceRecord, workLink } from '../source-record.ts';
import { type Adapter, apiAddress, getXml, hasYearBound, pageSize, type SourceQuery } from './adapter.ts';
import { xmlBlocks, xmlValue } from './answer-values.ts';
import { fieldQuery } from './query-syntax.ts';

function searchQuery(input: SourceQuery): string {
  const { query, yearFrom = 1991, yearTo = 3000 } = input;
  // The defaults matter only when one year is given: from 2018 alone becomes 201801010000 TO
  // 300012312359.
  const dates = hasYearBound(input) ? ` AND submittedDate:[${yearFrom}01010000 TO ${yearTo}12312359]` : '';
  return fieldQuery(query, 'all:') + dates;
}

/** Old identifiers begin with their archive ("quant-ph/0201082"), without which their page doesn't exist. */
function arxivIdentifier(address: string): string {
  // For example, an address ending in "/abs/quant-ph/0201082v2" gives "quant-ph/0201082"; dropping
  // the version makes the link independent of it.
  return address.replace(address.includes('/abs/') ? /^.*\/abs\// : /^.*\//, '').replace(/v\d+$/i, '');
}

/**
 * The empty array lets flatMap skip an unusable entry.
 */
function entryRecord(entry: string): ResearchRecord | [] {
  const title = xmlValue(entry, 'title');
  const address = xmlValue(entry, 'id');
  if (!title || !address) return [];
  // A refused query is answered with a feed of one entry, which describes the error.
  if (address.includes('/api/errors')) throw new Error(xmlValue(entry, 'summary') ?? title);
  const identifier = arxivIdentifier(address);
  const publishedAt = xmlValue(entry, 'published');
  const doi = normalizeDoi(xmlValue(entry, 'arxiv:doi'));
  return sourceRecord('arxiv', identifier, {
    title,
    authors: xmlBlocks(entry, 'author').flatMap((author) => xmlValue(author, 'name') ?? []),
    year: yearOfDate(publishedAt),
    publishedAt,
    journal: xmlValue(entry, 'arxiv:journal_ref') ?? 'arXiv',
    doi,
    abstract: xmlValue(entry, 'summary'),
    type: 'preprint',
    url: workLink(doi, `https://arxiv.org/abs/${identifier}`),
    openAccess: true,
  });
}

export const arxiv: Adapter = async (input, context) => {
  const address = apiAddress(context.settings.arxivBaseUrl, '', {
    search_query: searchQuery(input),
    start: 0,
    max_results: pageSize(input),
    sortBy: input.sort === 'recent' ? 'submittedDate' : 'relevance',
    sortOrder: 'descending',
  });
  return xmlBlocks(await getXml(address, context), 'entry').flatMap(entryRecord);
};
