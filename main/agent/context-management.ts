// How much of its token budget a task's conversation uses, and which part of it a summary may replace. Pure functions.

export { DEFAULT_CONTEXT_BUDGET_TOKENS } from '../../contracts/settings.ts';
export {
  type CompactionSelection,
  compactionSourceText,
  selectContextCompaction,
} from './context/compaction-selection.ts';
export { CONTEXT_RUNTIME_RESERVE_TOKENS, inspectContextMetrics } from './context/context-metrics.ts';
export { effectiveContextMessages, usableMessages } from './context/effective-messages.ts';
export { estimateTextTokens, messageTokens } from './context/token-estimate.ts';
