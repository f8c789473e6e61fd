/*
 * Looks up the requested page in the attempt's set of authorized addresses and, when it is
 * missing, throws a refusal that offers the authorized pages on one official domain instead.
 */
import { refusals } from '../../../contracts/refusals.ts';
import { normalizeAuthorizedWebUrl } from '../../guards/authorized-web-lineage.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Call, requestedPage } from '../calls/call.ts';
import { isOnDomain } from '../retrieval/page-addresses.ts';

const AGRICULTURE_MINISTRY_DOMAIN = 'moa.gov.cn';

/** A run reads only pages that the user named or its own searches returned. */
export function requireAuthorizedPage({ authorizedWebPageUrls }: Attempt, call: Call): void {
  const requested = requestedPage(call);
  // The set has to hold addresses in this same normalized form, or the lookup misses them. Its
  // entries must also be absolute, because new URL throws on anything else.
  const url = normalizeAuthorizedWebUrl(requested ?? '');
  if (url && authorizedWebPageUrls.has(url)) return;
  const officialPages = [...authorizedWebPageUrls].filter((page) =>
    isOnDomain(new URL(page).hostname, AGRICULTURE_MINISTRY_DOMAIN),
  );
  throw new Error(refusals.pageNotAuthorized(requested, officialPages));
}
