// The agent run engine: admits a prompt as a run, and carries the run to one stored, checked answer.

export type { TurnGuidance } from './admission/turn-preparation.ts';
export { AmbiguousEffectError } from './calls/effect-receipts.ts';
export { compactTaskContext, inspectTaskContext } from './context-compaction.ts';
export { AGENT_TOOLSET_FINGERPRINT } from './recovery/tool-recovery.ts';
export {
  gitReviewReadOnlyTools,
  planModeTools,
  scheduledReadOnlyTools,
  scheduledWorkspaceWriteTools,
} from './run-mode-tools.ts';
export { cancelQueuedAgentTurn, prepareAgentTurn, prepareQueuedAgentTurn, queueAgentTurn } from './turn-admission.ts';
export { executeAgentTurn, runAgentTurn } from './turn-execution.ts';
