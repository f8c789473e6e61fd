// Calls and results for the guards' tests and benches.

import type { FileChangeDraft, ToolCall, ToolResult } from '../../../contracts/tools.ts';
import { createScientificClaimEvidenceLedger, recordScientificClaimEvidence } from '../scientific-claim-audit.ts';

/**
 * Name, arguments and output of one call, then result fields that replace the defaults of
 * resultOf.
 */
export type ToolStep = [name: string, args: object, output: object, more?: Partial<ToolResult>];

export function callOf(name: string, args: object = {}): ToolCall {
  // Each call gets the same id, so a test that must tell calls apart has to set its own.
  return { id: 'call_0', name, arguments: JSON.stringify(args) };
}

/**
 * The overrides are spread last and can replace even the serialized output.
 */
export function resultOf(output: object = {}, more: Partial<ToolResult> = {}): ToolResult {
  return { output: JSON.stringify(output), label: '', detail: '完成', kind: 'read', ...more };
}

export function changeOf(path: string, afterSha256?: string): FileChangeDraft {
  return {
    path,
    operation: 'added',
    kind: 'text',
    summary: '',
    reversible: true,
    reviewStatus: 'pending',
    afterSha256,
  };
}

export async function claimLedgerAfter(...steps: ToolStep[]) {
  const ledger = createScientificClaimEvidenceLedger();
  // Awaited one at a time, so evidence enters the shared ledger in the order of the steps.
  for (const [name, args, output, more] of steps)
    await recordScientificClaimEvidence(ledger, callOf(name, args), resultOf(output, more));
  return ledger;
}
