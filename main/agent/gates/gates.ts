// A model never runs a tool: each call first passes these gates. A gate refuses by throwing, and the model reads why.

import { refusals } from '../../../contracts/refusals.ts';
import { deriveHostExecutionResultAssertions } from '../../guards/execution-result-contract.ts';
import { ProviderRequestError } from '../../providers/providers.ts';
import { isBuiltInTool } from '../../tools/agent-tools.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { type Call, isBuiltIn } from '../calls/call.ts';
import type { Run } from '../run.ts';
import { confirmDerivedAction, confirmWrite, requireAutonomy } from './approval-gates.ts';
import { requirePlannedAction } from './execution-plan-gate.ts';
import { capIdenticalCalls, refuseBlockedTool } from './loop-gates.ts';
import { requireAuthorizedPage } from './page-address-gate.ts';
import {
  confirmDerivedReachQuery,
  requirePlannedBatch,
  requirePlannedPerson,
  requirePlannedQuery,
} from './search-gates.ts';

type Gate = (attempt: Attempt, call: Call) => void | Promise<void>;

const COMMON_GATES: Gate[] = [
  refuseCutCall,
  capIdenticalCalls,
  refuseBlockedTool,
  requirePlannedAction,
  confirmDerivedAction,
  deriveHostAssertions,
  requireAutonomy,
  confirmWrite,
];

const TOOL_GATES = new Map<string, Gate>([
  ['research_search', requirePlannedQuery],
  ['web_search', requirePlannedQuery],
  ['agent_reach_query', confirmDerivedReachQuery],
  ['research_search_batch', requirePlannedBatch],
  ['investigate_academic_person', requirePlannedPerson],
  ['read_web_page', requireAuthorizedPage],
  ['browser_open_page', requireAuthorizedPage],
]);

export async function passGates(attempt: Attempt, call: Call): Promise<void> {
  for (const gate of COMMON_GATES) await gate(attempt, call);
  if (isBuiltIn(call)) await TOOL_GATES.get(call.name)?.(attempt, call);
}

function refuseCutCall(_attempt: Attempt, call: Call): void {
  if (call.isCutOff) throw new Error(refusals.argumentsCutOff());
}

/** Refuses a write whose arguments name no target. */
function deriveHostAssertions(_attempt: Attempt, call: Call): void {
  call.hostAssertions = deriveHostExecutionResultAssertions(call, isBuiltIn(call));
}

/** Unlike a gate's refusal, a call outside the list of a confined run fails the whole run. */
export function assertToolAllowed({ prepared }: Run, toolName: string): void {
  if (!prepared.allowedToolNames || prepared.allowedToolNames.includes(toolName)) return;
  // Plan mode is offered the read-only outside tools beside its list.
  if (prepared.interactionMode === 'plan' && !isBuiltInTool(toolName)) return;
  throw new ProviderRequestError(refusals.toolNotAllowed(toolName), false);
}
