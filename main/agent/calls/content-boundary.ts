// Whatever a tool brings from outside reaches the model only as marked data, with embedded instructions cut out.

import type { ToolResult } from '../../../contracts/tools.ts';
import { asRecord, parseJson } from '../../../contracts/values.ts';
import {
  auditUntrustedContent,
  recordUntrustedContent,
  renderUntrustedToolOutput,
  type UntrustedContentAudit,
  untrustedContentSourceForTool,
} from '../../guards/untrusted-content-boundary.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { applyRuntimeCognitiveSignal } from '../attempt/signals.ts';
import { type Call, isBuiltIn } from './call.ts';

/** The tools that list local things, each with the member of its output that holds them. */
const LOCAL_LISTINGS = new Map([
  ['list_workspace_files', 'entries'],
  ['list_task_attachments', 'attachments'],
  ['search_workspace', 'results'],
]);

export interface Observation {
  audit: UntrustedContentAudit;
  revision: number;
}

/** Records a text of the call's tool as untrusted; gives nothing for a tool whose texts are the host's own. */
export async function observeContent(
  attempt: Attempt,
  call: Call,
  text: string,
  isEmptyListing = false,
): Promise<Observation | undefined> {
  const source = untrustedContentSourceForTool(call.name, isBuiltIn(call));
  if (!source) return undefined;
  const audit = await auditUntrustedContent(text, source);
  attempt.untrustedContentState = recordUntrustedContent(attempt.untrustedContentState, audit);
  const { revision } = attempt.untrustedContentState;
  if (!isEmptyListing || audit.suspicious) attempt.firstContentfulUntrustedRevision ??= revision;
  if (audit.suspicious) {
    const finding = `${audit.source}:${audit.findings.join('+')}`;
    await applyRuntimeCognitiveSignal(attempt, { type: 'untrusted-instruction', source: finding });
  }
  return { audit, revision };
}

/** The result without the orders in it, and how it was observed. */
export async function cleanResult(
  attempt: Attempt,
  call: Call,
  result: ToolResult,
): Promise<{ result: ToolResult; observed?: Observation }> {
  const observed = await observeContent(attempt, call, result.output, isEmptyLocalListing(call, result));
  if (!observed) return { result };
  const { suspicious, redactedSegments, sanitized } = observed.audit;
  const isolated = suspicious ? ` · 已隔离 ${redactedSegments} 段疑似越权内容` : '';
  return { result: { ...result, output: sanitized, detail: `${result.detail}${isolated}` }, observed };
}

/** What the model gets, marked as data where it holds something from outside. */
export function markAsData(output: string, observed: Observation | undefined): string {
  return observed ? renderUntrustedToolOutput({ ...observed.audit, sanitized: output }, observed.revision) : output;
}

function isEmptyLocalListing(call: Call, result: ToolResult): boolean {
  const member = LOCAL_LISTINGS.get(call.name);
  if (!member || result.failed) return false;
  const listing = asRecord(parseJson(result.output));
  const items = listing[member];
  return listing.count === 0 && Array.isArray(items) && items.length === 0;
}
