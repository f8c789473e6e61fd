/*
 * Turns a page's meta tags and JSON-LD into one citation record. Meta tags come first for each
 * field that both can supply, and JSON-LD fills the gaps. The author names are settled before the
 * affiliation mapping, which needs the same list to pair people with institutions. A page without
 * title, DOI and journal yields nothing.
 */
import { normalizedUrl } from '../addresses.ts';
import { safeDate } from '../dates.ts';
import { compact } from '../markup-text.ts';
import { type MetaEntry, metaContent, metaContents } from '../page-meta.ts';
import type { ScholarlyCitation } from '../records.ts';
import type { Markup } from '../tag-scanner.ts';
import { AUTHOR_META_NAMES, affiliationMapping } from './affiliation-mapping.ts';
import { readPageDoi } from './identifiers.ts';
import { MAX_AUTHOR_NAME_CHARS, type StructuredRecord, structuredRecord } from './json-ld.ts';

/** The first name that has a value wins. */
const META_NAMES = {
  title: ['citation_title', 'dc.title', 'dcterms.title', 'prism.title'],
  authorList: ['citation_authors'],
  doi: ['citation_doi', 'dc.identifier', 'dcterms.identifier', 'prism.doi'],
  journal: ['citation_journal_title', 'prism.publicationName', 'dc.source'],
  publishedAt: [
    'citation_publication_date',
    'citation_date',
    'prism.publicationDate',
    'dc.date',
    'dcterms.issued',
    'article:published_time',
  ],
  issn: ['citation_issn', 'prism.issn'],
  volume: ['citation_volume', 'prism.volume'],
  issue: ['citation_issue', 'prism.number'],
  firstPage: ['citation_firstpage', 'prism.startingPage'],
  lastPage: ['citation_lastpage', 'prism.endingPage'],
  pdfUrl: ['citation_pdf_url'],
};

/** In a list with semicolons, a comma stands inside a name: "Zhang, F.; Li, X." */
function splitAuthorList(list: string): string[] {
  // Commas separate only when there is no semicolon: "Zhang F, Li X" gives two names.
  const names = list.split(/[;；]/.test(list) ? /[;；]/ : /[,，]/);
  return names.map((name) => compact(name, MAX_AUTHOR_NAME_CHARS)).filter(Boolean);
}

function authorNames(meta: MetaEntry[], structured: StructuredRecord): string[] {
  // A page often names its authors in two vocabularies, and spells them differently.
  const lists = [
    ...AUTHOR_META_NAMES.map((name) => metaContents(meta, [name])),
    splitAuthorList(metaContent(meta, META_NAMES.authorList) ?? ''),
    structured.authors.map(({ name }) => name),
  ];
  // The lists are never combined, since differing spellings would make one author count twice.
  return lists.find((list) => list.length > 0) ?? [];
}

export function scholarlyMetadata(page: Markup, meta: MetaEntry[]): ScholarlyCitation | undefined {
  const field = (name: keyof typeof META_NAMES) => metaContent(meta, META_NAMES[name]);
  const structured = structuredRecord(page);
  // An empty JSON-LD title becomes undefined, because the placeholder in the evidence block
  // replaces only undefined.
  const title = field('title') ?? (structured.title || undefined);
  // A meta value that holds no DOI, such as another kind of identifier, falls back to JSON-LD.
  // "doi:10.1000/ABC." is read as "10.1000/abc".
  const doi = readPageDoi(field('doi')) ?? structured.doi;
  const journal = field('journal') ?? (structured.journal || undefined);
  // Authors, a date or a volume alone don't make a page scholarly, as ordinary articles can carry
  // them too.
  if (!title && !doi && !journal) return undefined;
  const authors = authorNames(meta, structured);
  return {
    title,
    authors,
    ...affiliationMapping({ page, meta, authors, structuredAuthors: structured.authors }),
    doi,
    journal,
    publishedAt: safeDate(field('publishedAt') ?? structured.datePublished),
    issn: field('issn'),
    volume: field('volume'),
    issue: field('issue'),
    firstPage: field('firstPage'),
    lastPage: field('lastPage'),
    pdfUrl: normalizedUrl(field('pdfUrl') ?? ''),
  };
}
