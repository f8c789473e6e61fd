/*
 * Estimates how much of the token budget a conversation takes up, and whether it could be
 * compacted. The messages that would be sent, the additional text and a fixed reserve are added up
 * and divided by the budget, and the ratio gives the status. The history is also counted without
 * its summary, to show what compaction saves.
 */
import type { ContextMetrics } from '../../../contracts/run.ts';
import {
  DEFAULT_CONTEXT_BUDGET_TOKENS,
  MAX_CONTEXT_BUDGET_TOKENS,
  MIN_CONTEXT_BUDGET_TOKENS,
} from '../../../contracts/settings.ts';
import { clamp } from '../../../contracts/values.ts';
import { selectContextCompaction } from './compaction-selection.ts';
import { contextEntries, coveredMessageCount, type TaskConversation, usableMessages } from './effective-messages.ts';
import { estimateTextTokens, messageTokens } from './token-estimate.ts';

/** Kept free for the system instructions, the tool declarations and the answer. */
export const CONTEXT_RUNTIME_RESERVE_TOKENS = 12_000;

/**
 * The order matters, since the first threshold that is reached wins: a ratio of 0.9 misses 0.96
 * and meets 0.82, so it is critical. With the lowest first, it would be a mere warning.
 */
const STATUS_THRESHOLDS: [number, ContextMetrics['status']][] = [
  [0.96, 'overflow'],
  [0.82, 'critical'],
  [0.65, 'warning'],
];

export function inspectContextMetrics(
  task: TaskConversation,
  budget = DEFAULT_CONTEXT_BUDGET_TOKENS,
  additionalText = '',
): ContextMetrics {
  // A budget of 0 or NaN falls back to the default before it is clamped; a negative one ends at
  // the minimum.
  const budgetTokens = clamp(
    Math.round(budget || DEFAULT_CONTEXT_BUDGET_TOKENS),
    MIN_CONTEXT_BUDGET_TOKENS,
    MAX_CONTEXT_BUDGET_TOKENS,
  );
  const usable = usableMessages(task);
  const included = contextEntries(task);
  const fullHistoryTokens = messageTokens(usable);
  // When the summary covers nothing, the included messages are the usable ones, and a long history
  // need not be counted twice.
  const includedTokens = coveredMessageCount(task, usable) ? messageTokens(included) : fullHistoryTokens;
  const estimatedTokens = includedTokens + estimateTextTokens(additionalText) + CONTEXT_RUNTIME_RESERVE_TOKENS;
  const ratio = estimatedTokens / budgetTokens;
  // The summary counts as one of the included messages, but not of the total.
  return {
    estimated: true,
    estimatedTokens,
    fullHistoryTokens,
    summaryTokens: estimateTextTokens(task.contextSummary?.summary),
    budgetTokens,
    ratio,
    status: STATUS_THRESHOLDS.find(([threshold]) => ratio >= threshold)?.[1] ?? 'ok',
    includedMessages: included.length,
    totalMessages: usable.length,
    compactedMessages: task.contextSummary?.sourceMessageCount ?? 0,
    canCompact: selectContextCompaction(task) !== undefined,
    hasSummary: task.contextSummary !== undefined,
  };
}

/** With commas between groups of three digits, whatever the system's locale. */
export function groupedDigits(count: number): string {
  return count.toLocaleString('en-US');
}
