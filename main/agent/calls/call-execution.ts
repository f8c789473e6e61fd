/*
 * Takes a call to the tool that carries it out, built-in or external, and hands back the result.
 * The tool starts inside `actOnce`, which may answer from a recorded receipt instead, so a result
 * can come without a start. Progress is closed before the result leaves, and its size is charged
 * to the run's network budget where the tool is external or listed here.
 */
import { nothingDoneError } from '../../../contracts/errors.ts';
import { refusals } from '../../../contracts/refusals.ts';
import type { ToolResult } from '../../../contracts/tools.ts';
import { executeAgentTool } from '../../tools/agent-tools.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { runServices } from '../attempt/run-services.ts';
import { BROWSER_PAGE_TOOLS, RETRIEVAL_TOOLS } from '../retrieval/retrieval-evidence.ts';
import { type Call, isBuiltIn, toolCallOf } from './call.ts';
import { actOnce } from './effect-receipts.ts';
import { LiveProgress } from './live-progress.ts';

/** The built-in tools whose output counts against the run's network budget, as that of every outside tool does. */
const networkResultTools = [
  ...RETRIEVAL_TOOLS,
  ...BROWSER_PAGE_TOOLS,
  'read_web_page',
  'terminology_search',
  'agent_reach_query',
];

/** Runs a call that has passed the gates, or replays it. */
export async function executeCall(attempt: Attempt, call: Call): Promise<ToolResult> {
  const progress = new LiveProgress(attempt.run, call.activityId);
  const invoke = () => {
    // Set before the tool starts, so a call that throws halfway still counts as invoked. A replay
    // skips this closure, and `holdToContract` and `showCallResult` read the `false` left behind
    // as a replay.
    call.invoked = true;
    return isBuiltIn(call) ? invokeBuiltIn(attempt, call, progress) : invokeExternal(attempt, call);
  };
  // Closing waits for the report being stored, on failure too, so no late progress overwrites the
  // row's final state.
  const result = await actOnce(attempt, call, invoke).finally(() => progress.close());
  if (!isBuiltIn(call) || networkResultTools.includes(call.name)) {
    // Counts UTF-8 bytes, not characters: 土壤 costs 6. A replayed output is charged as well.
    attempt.run.budget.consumeNetworkBytes(Buffer.byteLength(result.output));
  }
  // A failed progress write surfaces here, once `actOnce` has completed the receipt, so it can't
  // leave a finished effect open. If the tool itself threw, its own error wins.
  progress.throwIfFailed();
  return result;
}

function invokeBuiltIn(attempt: Attempt, call: Call, progress: LiveProgress): Promise<ToolResult> {
  const { prepared, signal } = attempt.run;
  // Bound, because the tool calls it as a bare function and `this` would be lost.
  const services = { ...runServices(attempt), reportRetrievalProgress: progress.queueRetrievalProgress.bind(progress) };
  return executeAgentTool(prepared.workspacePath, toolCallOf(call), services, signal);
}

async function invokeExternal({ run, untrustedContentState }: Attempt, call: Call): Promise<ToolResult> {
  if (!run.services.executeExternalTool) throw nothingDoneError(refusals.unknownTool(call.name));
  const { sources, observations, suspiciousObservations } = untrustedContentState;
  const policy = { forceApproval: true, untrustedContent: { sources, observations, suspiciousObservations } };
  // The policy that forces approval goes along from the first untrusted observation on; with none,
  // the executor gets `undefined`.
  return run.services.executeExternalTool(toolCallOf(call), run.signal, observations > 0 ? policy : undefined);
}
