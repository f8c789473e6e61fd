// Gates that keep a model from going in circles.

import { refusals } from '../../../contracts/refusals.ts';
import { resultChanges, type ToolResult } from '../../../contracts/tools.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { applyRuntimeCognitiveSignal, recordReliability } from '../attempt/signals.ts';
import { type Call, toolCallSignature } from '../calls/call.ts';

/**
 * Counts calls by signature in toolExecutionCounts and refuses one that comes back too often.
 * capIdenticalCalls counts before the call runs, while allowLookingAgain takes the finished result
 * and clears counts when something has changed. Both rely on the same signature and on the
 * observes flag stored with each count.
 */
const MAX_IDENTICAL_TOOL_EXECUTIONS = 3;
const PAGE_CHANGING_TOOLS = ['browser_open_page', 'browser_click', 'browser_type'];

export async function capIdenticalCalls(attempt: Attempt, call: Call): Promise<void> {
  const signature = toolCallSignature(call);
  const count = (attempt.toolExecutionCounts.get(signature)?.count ?? 0) + 1;
  // A workspace command counts as observing despite its side effect, so tests can be run again
  // after a fix.
  const observes = !call.hasSideEffect || call.name === 'run_workspace_command';
  attempt.toolExecutionCounts.set(signature, { count, observes });
  // Calls 1 to 3 pass and the 4th is refused. Refused calls are counted as well, so a 5th fails
  // too unless the count was cleared in between.
  if (count <= MAX_IDENTICAL_TOOL_EXECUTIONS) return;
  attempt.repeatedLoopDetected = true;
  await recordReliability(attempt, { stage: 'execution', category: 'tool-loop', outcome: 'blocked' });
  await applyRuntimeCognitiveSignal(attempt, { type: 'repeated-action', source: call.name });
  throw new Error(refusals.identicalCall(call.name, MAX_IDENTICAL_TOOL_EXECUTIONS));
}

/** Reading back, testing after a fix and inspecting a new page are no loop: they look at something new. */
export function allowLookingAgain({ toolExecutionCounts }: Attempt, call: Call, result: ToolResult): void {
  const changedPage = !result.failed && PAGE_CHANGING_TOOLS.includes(call.name);
  if (!call.invoked || (!changedPage && resultChanges(result).length === 0)) return;
  const ownSignature = toolCallSignature(call);
  for (const [signature, { observes }] of toolExecutionCounts) {
    // The call's own count stays. Otherwise a repeated command that changes a file each time would
    // keep resetting itself and never reach the limit.
    if (observes && signature !== ownSignature) toolExecutionCounts.delete(signature);
  }
}

export function refuseBlockedTool({ recovery }: Attempt, call: Call): void {
  if (recovery.blockedToolNames.has(call.name)) throw new Error(refusals.toolBlocked(call.name));
}
