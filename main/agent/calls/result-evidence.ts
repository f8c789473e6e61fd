// What a tool's own output, before the content boundary, lets the run claim and read from now on.

import type { ToolResult } from '../../../contracts/tools.ts';
import { asRecord, asText, parseJson } from '../../../contracts/values.ts';
import { authorizedUrlsFromRetrievalOutput } from '../../guards/authorized-web-lineage.ts';
import { recordScientificClaimEvidence } from '../../guards/scientific-claim-audit.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { RETRIEVAL_TOOLS, readWebRecords } from '../retrieval/retrieval-evidence.ts';
import { type Call, isBuiltIn, requestedPage } from './call.ts';

const WEB_SEARCHING_TOOLS = ['web_search', 'investigate_academic_person'];

export async function recordResultEvidence(attempt: Attempt, call: Call, result: ToolResult): Promise<void> {
  await recordScientificClaimEvidence(attempt.scientificEvidence, call, result, isBuiltIn(call));
  // A result without an audit leaves the earlier one in place.
  attempt.collaborationEvidenceAudit = result.collaborationEvidenceAudit ?? attempt.collaborationEvidenceAudit;
  // Noted before the check for failure, so a search that failed still counts as having searched.
  attempt.searchedWeb ||= WEB_SEARCHING_TOOLS.includes(call.name);
  // From here on a result grants something: a failed one authorizes no URL and marks no page as
  // read.
  if (result.failed) return;

  if (RETRIEVAL_TOOLS.includes(call.name)) {
    for (const url of authorizedUrlsFromRetrievalOutput(call.name, result.output))
      attempt.authorizedWebPageUrls.add(url);
  }
  for (const { url, page } of pagesRead(call, result.output)) {
    attempt.readWebPageUrls.add(url);
    const publishedAt = asText(asRecord(page).publishedAt);
    // Pages without a date are still marked as read; a date stored earlier for the same URL stays.
    if (publishedAt) attempt.readWebPageMetadata.set(url, publishedAt);
  }
}

/**
 * Retrieval tools return many records, each with its own URL and page. `read_web_page` returns the
 * page itself, so its URL comes from the call's arguments; without a text `url` there, or for any
 * other tool, the list is empty.
 */
function pagesRead(call: Call, output: string): { url: string; page: unknown }[] {
  if (RETRIEVAL_TOOLS.includes(call.name)) {
    const records = readWebRecords(call.name, asRecord(parseJson(output)));
    return records.map(({ url, page }) => ({ url: asText(url).trim(), page }));
  }
  const url = call.name === 'read_web_page' ? requestedPage(call) : undefined;
  return url === undefined ? [] : [{ url, page: parseJson(output) }];
}
