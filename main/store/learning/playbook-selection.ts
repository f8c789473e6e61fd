/*
 * Ranks playbook entries for display, picks those that suit a particular run, and notes which ones
 * a run was given. listPlaybook orders by past utility alone, while selectPlaybook filters by
 * runtime, failure category and platform before it scores what is left. These two leave the
 * playbook as it is; recordSelection writes to its entries in place.
 */
import { clamp } from '../../../contracts/values.ts';
import { copyJson } from '../copy-json.ts';
import { compareTimes, MAX_COUNT, now } from '../stored-values.ts';
import { playbookContextTerms } from './context-terms.ts';
import { oneMore } from './lessons.ts';
import {
  isSameRuntime,
  isUnexpired,
  PLAYBOOK_LIMITS,
  type PlaybookRuntime,
  roundScore,
  type VerifiedAgentPlaybookEntry,
  validationConfidence,
} from './playbook-entry.ts';

const MIN_RELEVANCE = 0.62;
const DEFAULT_SELECTED = 4;
const MAX_SELECTED = 8;
const MAX_LISTED = 20;
const TERMS_FOR_FULL_OVERLAP = 12;

export interface PlaybookContext extends PlaybookRuntime {
  /** The failures that the run expects. */
  categories: readonly string[];
  taskText: string;
  platform: string;
  providerModel: string;
  limit?: number;
}

export interface SelectedPlaybookEntry extends VerifiedAgentPlaybookEntry {
  relevanceScore: number;
  selectionReasons: string[];
}

function isInForce(entry: VerifiedAgentPlaybookEntry): boolean {
  return entry.status === 'active' && isUnexpired(entry);
}

export function listPlaybook(playbook: VerifiedAgentPlaybookEntry[]): VerifiedAgentPlaybookEntry[] {
  // The filter makes a new array, so the sort does not reorder the playbook itself. Later
  // comparisons decide only when the earlier ones tie.
  const entries = playbook
    .filter(isInForce)
    .sort(
      (a, b) =>
        b.utilityScore - a.utilityScore ||
        b.occurrences - a.occurrences ||
        compareTimes(b.lastVerifiedAt, a.lastVerifiedAt),
    );
  return copyJson(entries.slice(0, MAX_LISTED));
}

/**
 * An entry with nothing in its favour scores 0.48 + 0.02 = 0.50, below MIN_RELEVANCE. With utility
 * 0.4, no confidence and no overlap, a known model lifts it to 0.65 and it passes, while an
 * unknown one leaves it at 0.60 and it fails.
 */
function rate(
  entry: VerifiedAgentPlaybookEntry,
  context: PlaybookContext,
  runTerms: Set<string>,
): SelectedPlaybookEntry {
  const overlap = entry.contextTerms.filter((term) => runTerms.has(term)).length;
  // The divisor stays between 1 and 12: an entry without terms gets 0 instead of a division by
  // zero, and one with 30 terms reaches the full ratio at 12 matches.
  const overlapRatio = Math.min(1, overlap / clamp(entry.contextTerms.length, 1, TERMS_FOR_FULL_OVERLAP));
  const isSameModel = entry.validatedProviderModels.includes(context.providerModel);
  const confidence = validationConfidence(entry.validationTaskIds.length);
  return {
    ...entry,
    relevanceScore: roundScore(
      0.48 + 0.25 * entry.utilityScore + 0.1 * confidence + (isSameModel ? 0.07 : 0.02) + 0.08 * overlapRatio,
    ),
    selectionReasons: [
      `失败类型匹配：${entry.category}`,
      `策略/工具版本匹配：v${entry.policyVersion}/${entry.toolsetFingerprint.slice(0, 12)}`,
      `平台匹配：${context.platform}`,
      isSameModel ? `模型已有验证：${context.providerModel}` : '模型未直接验证，按宿主工具策略低权迁移',
      `历史效用：${entry.utilityScore.toFixed(3)}`,
      ...(overlap > 0 ? [`任务语义重合 ${overlap} 项`] : []),
    ],
  };
}

/** The entries that fit a run, the best first. */
export function selectPlaybook(
  playbook: VerifiedAgentPlaybookEntry[],
  context: PlaybookContext,
): SelectedPlaybookEntry[] {
  const { categories, platform, limit = DEFAULT_SELECTED } = context;
  if (categories.length === 0) return [];
  const runTerms = new Set(playbookContextTerms(context.taskText));
  const selected = playbook
    .filter((entry) => isInForce(entry) && isSameRuntime(entry, context))
    .filter((entry) => categories.includes(entry.category) && entry.platforms.includes(platform))
    .map((entry) => rate(entry, context, runTerms))
    .filter(({ relevanceScore }) => relevanceScore >= MIN_RELEVANCE)
    .sort((a, b) => b.relevanceScore - a.relevanceScore || b.utilityScore - a.utilityScore);
  // A limit of 0 still gives one entry, 2.5 gives three and 50 gives eight.
  return copyJson(selected.slice(0, clamp(Math.round(limit), 1, MAX_SELECTED)));
}

/** A run counts once, however often it reconnects. */
export function recordSelection(
  playbook: VerifiedAgentPlaybookEntry[],
  taskId: string,
  runId: string,
  lessonIds: readonly string[],
): void {
  const selectedAt = now();
  for (const entry of playbook) {
    // An entry suspended after it was selected is passed over here.
    if (entry.status !== 'active' || !lessonIds.includes(entry.id)) continue;
    // A repeat is recognised while its run is still among the recent selections; the slice below
    // lets the oldest go.
    if (entry.recentSelections.some((selection) => selection.runId === runId)) continue;
    const selections = [...entry.recentSelections, { runId, taskId, selectedAt }];
    entry.recentSelections = selections.slice(-PLAYBOOK_LIMITS.recentRuns);
    entry.selectionCount = oneMore(entry.selectionCount, MAX_COUNT);
    entry.lastSelectedAt = selectedAt;
  }
}
