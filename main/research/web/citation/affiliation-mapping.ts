/*
 * Collects an article's institutions from a page and decides which author belongs to which, with a
 * status that says how the link was found. The affiliation list is settled first, because the
 * author mapping resolves its ids against that list. The mapping tries marks behind the names,
 * then JSON-LD, then paired meta tags, and ends with authors that have no institution when none of
 * these applies. Completeness is worked out last, from the finished mapping.
 */
import type { ArticleAffiliation, AuthorDetail } from '../../../../contracts/research.ts';
import { type MetaEntry, metaContents } from '../page-meta.ts';
import type { ScholarlyCitation } from '../records.ts';
import type { Markup } from '../tag-scanner.ts';
import { explicitAuthorMappings } from './author-marks.ts';
import { authorKey } from '../../text-keys.ts';
import { uniqueStrings } from './identifiers.ts';
import type { StructuredAuthor } from './json-ld.ts';
import { numberedAffiliations } from './numbered-affiliations.ts';

export const AUTHOR_META_NAMES = ['citation_author', 'dc.creator', 'dcterms.creator'];
const INSTITUTION_META_NAMES = [
  'citation_author_institution',
  'citation_author_affiliation',
  'dc.contributor.affiliation',
];

interface Sources {
  page: Markup;
  meta: MetaEntry[];
  authors: string[];
  structuredAuthors: StructuredAuthor[];
}

type Mapping = Pick<ScholarlyCitation, 'authorDetails' | 'affiliationMappingStatus'>;

const unmapped = (name: string): AuthorDetail => ({ name, affiliationIds: [], affiliations: [] });

function numbered(prefix: string, names: string[]): ArticleAffiliation[] {
  return uniqueStrings(names).map((name, index) => ({ id: `${prefix}-${index + 1}`, label: String(index + 1), name }));
}

function articleAffiliations({ page, meta, structuredAuthors }: Sources): ArticleAffiliation[] {
  // The sources are never merged: the first list with an entry wins. Ids of the numbered list are
  // bare labels such as "1", while the other two use "jsonld-1" or "meta-1", so superscript
  // numbers can only match the first kind.
  const lists = [
    numberedAffiliations(page),
    numbered(
      'jsonld',
      structuredAuthors.flatMap(({ affiliations }) => affiliations),
    ),
    numbered('meta', metaContents(meta, INSTITUTION_META_NAMES)),
  ];
  return lists.find((list) => list.length > 0) ?? [];
}

/** Where institutions follow their authors, equal counts prove nothing: one author may have two and the next none. */
function arePositionsTrustworthy(meta: MetaEntry[]): boolean {
  // Just one vocabulary counts as authors, so a page that repeats them in a second one doesn't
  // distort the order.
  const authorName = AUTHOR_META_NAMES.find((name) => meta.some((entry) => entry.name === name));
  const order = meta
    .map(({ name }) => (name === authorName ? 'A' : INSTITUTION_META_NAMES.includes(name) ? 'I' : ''))
    .join('');
  // Two authors and two institutions in the order AIIA are refused, while AIAI and AAII pass.
  return !/AI+A/.test(order) || /^(AI)+$/.test(order);
}

function mapAuthors({ page, meta, authors, structuredAuthors }: Sources, list: ArticleAffiliation[]): Mapping {
  const marked = explicitAuthorMappings(page, authors, list);
  if (marked.length > 0) {
    // Reversed, because a Map keeps the last value of a key: this way the first entry of a
    // repeated name wins.
    const byKey = new Map(marked.toReversed().map((entry) => [authorKey(entry.name), entry]));
    const authorDetails = authors.map((name) => byKey.get(authorKey(name)) ?? unmapped(name));
    return { authorDetails, affiliationMappingStatus: 'explicit' };
  }
  const idsByName = new Map(list.toReversed().map(({ id, name }) => [name, id]));
  if (structuredAuthors.some(({ affiliations }) => affiliations.length > 0)) {
    // An affiliation that isn't worded as in the list gets no id, but its name stays in the
    // details.
    const authorDetails = structuredAuthors.map(({ name, ...rest }) => ({
      name,
      affiliationIds: rest.affiliations.flatMap((affiliation) => idsByName.get(affiliation) ?? []),
      ...rest,
    }));
    return { authorDetails, affiliationMappingStatus: 'explicit' };
  }
  const institutions = metaContents(meta, INSTITUTION_META_NAMES);
  if (authors.length > 0 && institutions.length === authors.length && arePositionsTrustworthy(meta)) {
    const authorDetails = institutions.map((institution, index) => ({
      name: authors[index] ?? '',
      affiliationIds: [idsByName.get(institution) ?? `meta-${index + 1}`],
      affiliations: [institution],
    }));
    return { authorDetails, affiliationMappingStatus: 'paired-meta' };
  }
  return {
    authorDetails: authors.map(unmapped),
    affiliationMappingStatus: list.length > 0 ? 'article-only' : 'missing',
  };
}

/** The article's affiliations and, only as far as the page itself says it, whose they are. */
export function affiliationMapping(sources: Sources) {
  const affiliations = articleAffiliations(sources);
  const { authorDetails, affiliationMappingStatus } = mapAuthors(sources, affiliations);
  const mappedNames = new Set(authorDetails.filter((entry) => entry.affiliations.length > 0).map(({ name }) => name));
  // Names are compared exactly, so a JSON-LD author spelled otherwise than in the author list
  // counts as unmapped. Without authors the mapping is never complete.
  const affiliationMappingComplete =
    sources.authors.length > 0 && sources.authors.every((name) => mappedNames.has(name));
  return { authorDetails, affiliations, affiliationMappingStatus, affiliationMappingComplete };
}
