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

const LITERATURE_LISTS = ['formalRecords', 'candidateRecordsNotForCitation'];
/** The tools that list things, each with the members of its output that hold them. Where all are empty, nothing was read. */
const LISTS = new Map([
  ['list_workspace_files', ['entries']],
  ['list_task_attachments', ['attachments']],
  ['search_workspace', ['results']],
  ['web_search', ['records']],
  ['research_search', LITERATURE_LISTS],
  ['research_search_batch', LITERATURE_LISTS],
]);
/** Whoever wants a file changed seldom gives its exact name, so the model looks it up before it can plan. */
const NAME_LISTS = ['list_workspace_files', 'list_task_attachments'];

export interface Observation {
  audit: UntrustedContentAudit;
  revision: number;
}

/** Records a text of the call's tool as untrusted; gives nothing for a tool whose texts are the host's own. */
export async function observeContent(
  attempt: Attempt,
  call: Call,
  text: string,
  isEmpty = false,
): Promise<Observation | undefined> {
  const source = untrustedContentSourceForTool(call.name, isBuiltIn(call));
  if (!source) return undefined;
  const audit = await auditUntrustedContent(text, source);
  attempt.untrustedContentState = recordUntrustedContent(attempt.untrustedContentState, audit);
  const { revision } = attempt.untrustedContentState;
  if (!isEmpty || audit.suspicious) attempt.firstContentfulUntrustedRevision ??= revision;
  attempt.hasReadContent ||= audit.suspicious || !(isEmpty || NAME_LISTS.includes(call.name));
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
  const observed = await observeContent(attempt, call, result.output, foundNothing(call, result));
  if (!observed) return { result };
  const { suspicious, redactedSegments, sanitized } = observed.audit;
  const isolated = suspicious ? ` · 已隔离 ${redactedSegments} 段疑似越权内容` : '';
  return { result: { ...result, output: sanitized, detail: `${result.detail}${isolated}` }, observed };
}

/** What the model gets, marked as data where it holds something from outside. */
export function markAsData(output: string, observed: Observation | undefined): string {
  return observed ? renderUntrustedToolOutput({ ...observed.audit, sanitized: output }, observed.revision) : output;
}

function foundNothing(call: Call, result: ToolResult): boolean {
  const members = LISTS.get(call.name);
  if (!members || result.failed) return false;
  const output = asRecord(parseJson(result.output));
  return members.map((member) => output[member]).every((items) => Array.isArray(items) && items.length === 0);
}
