/*
 * Sorts a domain into official, academic, news or general, which ranking turns into an authority
 * value.
 */
import { isWithinDomain } from '../addresses.ts';
import type { WebSourceKind } from '../records.ts';

const OFFICIAL_SUFFIXES = ['gov', 'edu', 'int', 'gov.cn', 'edu.cn', 'ac.cn'];
const OFFICIAL_DOMAINS = ['fao.org', 'who.int', 'worldbank.org', 'un.org', 'usda.gov', 'europa.eu'];
const ACADEMIC_DOMAINS = [
  'doi.org',
  'pubmed.ncbi.nlm.nih.gov',
  'nature.com',
  'science.org',
  'sciencedirect.com',
  'springer.com',
  'wiley.com',
  'tandfonline.com',
  'mdpi.com',
  'cnki.net',
  'wanfangdata.com.cn',
  'cqvip.com',
  'chinaagrisci.com',
  'plantnutrifert.org',
  'cau.edu.cn',
];
const NEWS_WORDS = ['news', 'reuters.com', 'apnews.com', 'bbc.', 'xinhuanet.com', 'people.com.cn', 'cctv.com'];

export function sourceKind(domain: string): WebSourceKind {
  const isWithin = (parent: string) => isWithinDomain(domain, parent);
  // The first match wins, so a domain that fits several lists gets the earliest kind.
  if (OFFICIAL_SUFFIXES.some(isWithin) || OFFICIAL_DOMAINS.some(isWithin)) return 'official';
  if (ACADEMIC_DOMAINS.some(isWithin)) return 'academic';
  // Matches anywhere in the domain, not by suffix: "bbc." fits both bbc.com and bbc.co.uk.
  return NEWS_WORDS.some((word) => domain.includes(word)) ? 'news' : 'general';
}
