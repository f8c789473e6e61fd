// The addresses under which the host itself knows a search result.

import { DOI_RESOLVER_PREFIX, doiLink } from '../../contracts/research.ts';
import { asRecord, asText, trimmedText } from '../../contracts/values.ts';

const DOI_METADATA_API = 'https://api.crossref.org/works/';

/** Its own page, the publisher's page, its DOI link and its DOI metadata. */
export function researchRecordAddresses(record: unknown): string[] {
  const { url, officialVerification, doi: given } = asRecord(record);
  const doi = trimmedText(given).replace(DOI_RESOLVER_PREFIX, '');
  const isDoi = /^10\.\d{4,9}\/[^\s\p{Surrogate}]+$/u.test(doi);
  return [
    asText(url),
    asText(asRecord(officialVerification).publisherUrl),
    ...(isDoi ? [DOI_METADATA_API + encodeURIComponent(doi), doiLink(doi)] : []),
  ].filter(Boolean);
}

export function webRecordAddresses(record: unknown): string[] {
  const { url, page: given } = asRecord(record);
  const page = asRecord(given);
  return [url, ...(page.ok === true ? [page.url, page.finalUrl] : [])].map(asText).filter(Boolean);
}
