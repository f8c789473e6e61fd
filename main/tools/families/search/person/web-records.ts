// The web pages that speak of the person, and the publications that they show.

import { folded } from '../../../../research/research.ts';
import type { WebSearchPage, WebSearchRecord, WebSourceKind } from '../../../../research/web-research.ts';
import type { FormalRecordEntry } from '../record-entries.ts';
import { namesPerson, type Person } from './person.ts';

/**
 * Tells pages about publications from other academic pages. It includes words of the soil
 * sciences, so it is no general test.
 */
const PUBLICATION_WORD = /论文|期刊|doi|学报|科学|研究|土壤|有机|肥/;
const MAX_SNIPPET_CHARS = 700;
const MAX_EXCERPT_CHARS = 1_600;

export interface WebRecord
  extends Pick<WebSearchRecord, 'title' | 'url' | 'domain' | 'snippet' | 'sourceKind' | 'page'> {
  /** Only of an identity page that the browser found. */
  score?: number;
}

export function textOf({ title, snippet, page }: WebRecord): string {
  return [title, snippet, page?.excerpt ?? ''].join(' ');
}

/**
 * The name is a must. Without hints it suffices; with hints, one of them must appear too, unless
 * an academic page speaks of a publication. Given the hint 南京农业大学, a page with 张伟 and 土壤学报 passes
 * if it is academic, but not if it is official.
 */
export function concernsPerson(record: WebRecord, { name, institutionHints, collaboratorHints }: Person): boolean {
  const text = folded(textOf(record));
  const hints = [...institutionHints, ...collaboratorHints];
  const isAboutPublication = record.sourceKind === 'academic' && PUBLICATION_WORD.test(text);
  return (
    text.includes(folded(name)) &&
    (!hints.length || hints.some((hint) => text.includes(folded(hint))) || isAboutPublication)
  );
}

/**
 * Keeps pages that were fetched successfully, of one kind or, without a kind, of all. A hit
 * without a page is left out.
 */
export function readPages(records: WebRecord[], kind?: WebSourceKind): WebRecord[] {
  return records.filter(({ page, sourceKind }) => page?.ok && (!kind || sourceKind === kind));
}

/** The publication of a page that was read and whose citation lists the person. */
export function publicationOf({ page, url, domain, title }: WebRecord, person: Person): FormalRecordEntry | undefined {
  const citation = page?.citation;
  // Also ends here when the page has no citation. The name is compared as written, so an author
  // Wei Zhang does not match 张伟.
  if (!citation?.authors.some((author) => namesPerson(author, person))) return undefined;
  // The year comes from the first four characters of the date: 2021-03-01 gives 2021, while a
  // missing or unreadable date gives undefined instead of NaN. The page is its own source, hence
  // one source and a full title match.
  return {
    title: citation.title || title,
    authors: citation.authors,
    authorDetails: citation.authorDetails,
    affiliations: citation.affiliations,
    affiliationMappingStatus: citation.affiliationMappingStatus,
    affiliationMappingComplete: citation.affiliationMappingComplete,
    year: Number.parseInt(citation.publishedAt?.slice(0, 4) ?? '', 10) || undefined,
    journal: citation.journal,
    doi: citation.doi,
    url,
    sources: [domain || 'publisher-page'],
    independentSourceCount: 1,
    evidenceGrade: 'publisher-verified',
    claimable: true,
    officialVerification: {
      status: 'verified',
      publisherUrl: url,
      publisherDomain: domain,
      verifiedAt: page?.fetchedAt ?? new Date().toISOString(),
      titleMatchScore: 1,
      conflicts: [],
    },
  };
}

/**
 * Author details and the mapping of affiliations are left out; ok stays, so the model can tell a
 * page that was read from one that was not.
 */
function compactPage({ ok, title, fetchedAt, publishedAt, excerpt, citation }: WebSearchPage) {
  return {
    ok,
    title,
    fetchedAt,
    publishedAt,
    excerpt: excerpt?.slice(0, MAX_EXCERPT_CHARS),
    citation: citation && {
      title: citation.title,
      authors: citation.authors,
      publishedAt: citation.publishedAt,
      journal: citation.journal,
      doi: citation.doi,
      affiliations: citation.affiliations,
    },
  };
}

/** As the model sees it: a dozen searches bring too much to pass on whole. */
export function compactWebRecord({ title, url, domain, snippet, sourceKind, score, page }: WebRecord) {
  // Both limits matter for a page found by the browser, whose whole text stands in the snippet and
  // again in the excerpt: 5,000 characters become 700 and 1,600.
  return {
    title,
    url,
    domain,
    snippet: snippet.slice(0, MAX_SNIPPET_CHARS),
    sourceKind,
    score,
    page: page && compactPage(page),
  };
}
