// What a tool's own output, before the content boundary, lets the run claim and read from now on.

import { resultChanges, type ToolResult } from '../../../contracts/tools.ts';
import { asList, asRecord, asText, parseJson, trimmedText } from '../../../contracts/values.ts';
import { authorizedUrlsFromRetrievalOutput } from '../../guards/authorized-web-lineage.ts';
import { recordScientificClaimEvidence } from '../../guards/scientific-claim-audit.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { RETRIEVAL_TOOLS, readWebRecords } from '../retrieval/retrieval-evidence.ts';
import { type Call, isBuiltIn, requestedPage } from './call.ts';

const FILE_READING_TOOLS = [
  'read_workspace_file',
  'read_workspace_file_chunk',
  'read_professional_document',
  'read_git_diff',
];
const WEB_SEARCHING_TOOLS = ['web_search', 'investigate_academic_person'];

export async function recordResultEvidence(attempt: Attempt, call: Call, result: ToolResult): Promise<void> {
  await recordScientificClaimEvidence(attempt.scientificEvidence, call, result, isBuiltIn(call));
  attempt.collaborationEvidenceAudit = result.collaborationEvidenceAudit ?? attempt.collaborationEvidenceAudit;
  attempt.searchedWeb ||= WEB_SEARCHING_TOOLS.includes(call.name);
  attempt.workedOnFiles ||= resultChanges(result).length > 0;
  if (result.failed) return;

  attempt.workedOnFiles ||= FILE_READING_TOOLS.includes(call.name);
  if (RETRIEVAL_TOOLS.includes(call.name)) {
    for (const url of authorizedUrlsFromRetrievalOutput(call.name, result.output))
      attempt.authorizedWebPageUrls.add(url);
  }
  for (const { url, page } of pagesRead(call, result.output)) {
    attempt.readWebPageUrls.add(url);
    const publishedAt = asText(asRecord(page).publishedAt);
    if (publishedAt) attempt.readWebPageMetadata.set(url, publishedAt);
  }
}

function pagesRead(call: Call, output: string): { url: string; page: unknown }[] {
  if (call.name === 'web_search') {
    return readWebRecords(asRecord(parseJson(output)).records).map(({ url, page }) => ({ url: asText(url), page }));
  }
  const url = call.name === 'read_web_page' ? requestedPage(call) : undefined;
  return url === undefined ? [] : [{ url, page: parseJson(output) }];
}

/** The answer that an investigation of a person brings along when it has covered everything. */
export function hostVerifiedCompletion(call: Call, result: ToolResult): string | undefined {
  if (call.name !== 'investigate_academic_person' || result.failed) return undefined;
  const { coverage, formalRecords, answerMarkdown } = asRecord(parseJson(result.output));
  const { identityLensCovered, publicationLensCovered, needsBrowserFollowUp } = asRecord(coverage);
  const isCovered = identityLensCovered === true && publicationLensCovered === true && needsBrowserFollowUp === false;
  return (isCovered && asList(formalRecords).length > 0 && trimmedText(answerMarkdown)) || undefined;
}
