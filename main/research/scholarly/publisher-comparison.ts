// Holds a record against the page to which its DOI leads. A conflict bars a citation, so what can't be compared is none.

import type { OfficialVerification, ResearchRecord } from '../../../contracts/research.ts';
import { isWithinDomain, type WebPage } from '../web-research.ts';
import { authorKey, jaccard, oneHoldsTheOther, titleKey, tokenSet } from '../text-keys.ts';
import { normalizeDoi, withoutAbsent, yearOfDate } from './record-text.ts';

const MIN_AGREEING_SIMILARITY = 0.75;
const MIN_UNCONTESTED_SIMILARITY = 0.65;
const INDEX_DOMAIN =
  /(?:^|\.)(?:(?:doi|crossref|openalex|semanticscholar|europepmc|arxiv|doaj)\.org|ncbi\.nlm\.nih\.gov|scholar\.google(?:\.[a-z]+)+)$/i;
const ARXIV_DOI_PREFIX = '10.48550/';
/** Three letters in a row: the δ of δ13C doesn't make a title Greek. */
const OTHER_SCRIPT = /(?:(?![\p{Script=Latin}\p{Script=Common}])\p{L}){3}/u;

/** A Chinese title with a Latin acronym in it is Chinese. */
function scriptOf(text: string): 'han' | 'other' | 'latin' {
  if (/\p{Script=Han}/u.test(text)) return 'han';
  return OTHER_SCRIPT.test(text) ? 'other' : 'latin';
}

function titleSimilarity(title: string, publisherTitle: string): number {
  return titleKey(title) === titleKey(publisherTitle) ? 1 : jaccard(tokenSet(title), tokenSet(publisherTitle));
}

/** Similarity is measured in Latin words and Han characters; other scripts have no tokens. */
function canCompareTitles(title: string, publisherTitle: string): boolean {
  return scriptOf(title) !== 'other' && scriptOf(title) === scriptOf(publisherTitle);
}

/** Without initials, and without the accents that indexes often drop. */
function nameWords(name: string): string[] {
  return titleKey(name)
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .split(' ')
    .filter((word) => word.length > 1);
}

function areDifferentPeople(author: string, publisherAuthor: string): boolean {
  const [key, publisherKey] = [authorKey(author), authorKey(publisherAuthor)];
  if (scriptOf(author) !== scriptOf(publisherAuthor) || key.includes(publisherKey) || publisherKey.includes(key))
    return false;
  const publisherWords = nameWords(publisherAuthor);
  return !nameWords(author).some((word) => publisherWords.includes(word));
}

/** arXiv is an index of articles, but the publisher of its own preprints. */
function isOwnPreprint({ doi = '' }: ResearchRecord, { domain }: WebPage): boolean {
  return doi.startsWith(ARXIV_DOI_PREFIX) && isWithinDomain(domain, 'arxiv.org');
}

function conflictsOf(record: ResearchRecord, page: WebPage, similarity: number): string[] {
  const { citation } = page;
  const isPreprint = isOwnPreprint(record, page);
  // The page of a preprint gives the DOI of the article that came of it.
  const doi = isPreprint ? record.doi : normalizeDoi(citation?.doi);
  const [author] = record.authors;
  const publisherAuthor = citation?.authors[0];
  const year = record.publishedAt ? yearOfDate(record.publishedAt) : record.year;
  const publisherYear = yearOfDate(citation?.publishedAt ?? page.publishedAt);
  return [
    doi && doi !== record.doi && `DOI 冲突：检索记录 ${record.doi}，官方页 ${doi}`,
    // Only a citation's title is the work's: the page itself may be called "Redirecting".
    citation?.title &&
      canCompareTitles(record.title, citation.title) &&
      similarity < MIN_UNCONTESTED_SIMILARITY &&
      // Indexes often store a subtitle apart.
      !(doi === record.doi && oneHoldsTheOther(record.title, citation.title)) &&
      '题名与官方页相似度不足',
    author &&
      publisherAuthor &&
      areDifferentPeople(author, publisherAuthor) &&
      `首位作者冲突：检索记录 ${author}，官方页 ${publisherAuthor}`,
    year &&
      publisherYear &&
      Math.abs(year - publisherYear) > 1 &&
      `发表年份冲突：检索记录 ${year}，官方页 ${publisherYear}`,
    !isPreprint && INDEX_DOMAIN.test(page.domain) && 'DOI 未落到期刊或出版社原始页面',
  ].flatMap((conflict) => conflict || []);
}

export function compareWithPage(record: ResearchRecord, page: WebPage): OfficialVerification {
  const { citation } = page;
  const publisherTitle = citation?.title || page.title || undefined;
  const similarity = publisherTitle ? titleSimilarity(record.title, publisherTitle) : 0;
  const doiMatched = normalizeDoi(citation?.doi) === record.doi;
  const conflicts = conflictsOf(record, page, similarity);
  const agrees = doiMatched && similarity >= MIN_AGREEING_SIMILARITY;
  const status = conflicts.length ? 'failed' : agrees ? 'verified' : 'partial';
  return withoutAbsent({
    status,
    publisherUrl: page.finalUrl,
    publisherDomain: page.domain,
    verifiedAt: page.fetchedAt,
    doiMatched,
    titleMatchScore: Number(similarity.toFixed(4)),
    publisherTitle,
    publisherAuthors: citation?.authors ?? [],
    publisherAuthorDetails: citation?.authorDetails,
    publisherAffiliations: citation?.affiliations,
    affiliationMappingStatus: citation?.affiliationMappingStatus,
    affiliationMappingComplete: citation?.affiliationMappingComplete,
    publisherJournal: citation?.journal,
    publisherPublishedAt: citation?.publishedAt ?? page.publishedAt,
    volume: citation?.volume,
    issue: citation?.issue,
    firstPage: citation?.firstPage,
    lastPage: citation?.lastPage,
    conflicts,
    error: status === 'partial' ? '官方页面缺少可用于严格匹配的 DOI 或题名元数据。' : undefined,
  });
}
