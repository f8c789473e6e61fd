// The recovery playbook holds the lessons that all tasks share. Two tasks must verify an entry before it is used.

import type { VerifiedAgentLesson } from '../../../contracts/task.ts';
import { copyJson } from '../copy-json.ts';
import { DAY_MS } from '../stored-values.ts';

/**
 * The policy version is part of the runtime comparison, so entries recorded under another number
 * don't match this one.
 */
export const VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION = 2;

/** The longest lists. */
export const PLAYBOOK_LIMITS = {
  entries: 100,
  validationTaskIds: 50,
  platforms: 12,
  providerModels: 30,
  contextTerms: 80,
  recentRuns: 50,
  revisions: 8,
};

/** The longest texts. */
export const PLAYBOOK_LENGTHS = {
  id: 160,
  toolsetFingerprint: 160,
  platform: 40,
  providerModel: 240,
  contextTerm: 80,
  applicationEvidence: 1_200,
  reason: 500,
};

/**
 * Counted from a verification, not from a use of the entry.
 */
const LIFETIME_MS = 180 * DAY_MS;
const TASKS_TO_ACTIVATE = 2;
/**
 * Higher than the number needed to activate, so a newly active entry still has confidence to gain.
 */
const TASKS_FOR_FULL_CONFIDENCE = 4;

export type PlaybookOutcome = 'success' | 'failure';

export interface VerifiedAgentPlaybookSelection {
  runId: string;
  taskId: string;
  selectedAt: string;
}

/**
 * The run id ties a repeated or corrected report to the earlier one, so that a run counts once.
 */
export interface VerifiedAgentPlaybookApplication {
  runId: string;
  taskId: string;
  outcome: PlaybookOutcome;
  evidence: string;
  recordedAt: string;
}

/** The engine's policy and tools; a lesson that was learnt under others doesn't carry over. */
export interface PlaybookRuntime {
  policyVersion: number;
  toolsetFingerprint: string;
}

/** The part of an entry that is archived with a revision and comes back with a rollback. */
export interface RevisionState extends PlaybookRuntime {
  revision: number;
  lesson: string;
  evidence: string;
  /**
   * The tasks that verified a revision decide between candidate and active; suspension comes from
   * failed applications.
   */
  status: 'candidate' | 'active' | 'suspended';
  validationTaskIds: string[];
  applicationSuccesses: number;
  applicationFailures: number;
  utilityScore: number;
  platforms: string[];
  validatedProviderModels: string[];
  contextTerms: string[];
}

export interface VerifiedAgentPlaybookRevision extends RevisionState {
  archivedAt: string;
  reason: string;
}

/**
 * The revision fields describe the current text. Selection counts, recent runs and the rollback
 * count belong to the entry as a whole and aren't archived with a revision.
 */
export interface VerifiedAgentPlaybookEntry extends VerifiedAgentLesson, RevisionState {
  scope: 'global-tool-recovery';
  expiresAt: string;
  selectionCount: number;
  consecutiveApplicationFailures: number;
  recentSelections: VerifiedAgentPlaybookSelection[];
  recentApplications: VerifiedAgentPlaybookApplication[];
  revisionHistory: VerifiedAgentPlaybookRevision[];
  rollbackCount: number;
  lastSelectedAt?: string;
  lastAppliedAt?: string;
  lastRollbackReason?: string;
}

/**
 * Three decimals: 0.4375 becomes 0.438.
 */
export function roundScore(score: number): number {
  return Math.round(score * 1_000) / 1_000;
}

/**
 * One task gives 0.25, two give 0.5, and four or more give 1.
 */
export function validationConfidence(independentTasks: number): number {
  return Math.min(1, independentTasks / TASKS_FOR_FULL_CONFIDENCE);
}

/** The success rate, drawn towards one half while there are few outcomes, weighed with the breadth of validation. */
export function playbookUtility(successes: number, failures: number, independentTasks: number): number {
  // Counts as if two successes and two failures had come before, so no outcomes give 0.5 and three
  // successes give 5/7, not 1.
  const successRate = (successes + 2) / (successes + failures + 4);
  // The weights add up to 1, which keeps the score between 0 and 1. Three successes and two tasks
  // give 0.536 + 0.125, rounded to 0.661.
  return roundScore(0.75 * successRate + 0.25 * validationConfidence(independentTasks));
}

/**
 * Takes the length of the task list as the number of independent tasks, so the ids must already be
 * distinct.
 */
export function utilityOf(
  state: Pick<RevisionState, 'applicationSuccesses' | 'applicationFailures' | 'validationTaskIds'>,
): number {
  return playbookUtility(state.applicationSuccesses, state.applicationFailures, state.validationTaskIds.length);
}

/** The status and the evidence that follow from the tasks which verified a revision. */
export function validationBy(taskIds: string[]): Pick<RevisionState, 'validationTaskIds' | 'status' | 'evidence'> {
  return {
    validationTaskIds: taskIds,
    status: taskIds.length >= TASKS_TO_ACTIVATE ? 'active' : 'candidate',
    evidence: `已在 ${taskIds.length} 个独立任务中完成真实失败—恢复验证。`,
  };
}

export function expiryAfter(verifiedAt: string): string {
  // The time must be parsable, since `toISOString` throws on an invalid date. From 1 January 2026
  // the 180 days end on 30 June.
  return new Date(Date.parse(verifiedAt) + LIFETIME_MS).toISOString();
}

export function isUnexpired({ expiresAt }: { expiresAt: string }): boolean {
  // An unreadable time parses to NaN, for which the comparison is false, so such an entry counts
  // as expired.
  return Date.parse(expiresAt) > Date.now();
}

export function isSameRuntime(a: PlaybookRuntime, b: PlaybookRuntime): boolean {
  // Platform and provider model are left out: an entry collects several of each in its lists.
  return a.policyVersion === b.policyVersion && a.toolsetFingerprint === b.toolsetFingerprint;
}

/**
 * Names each field because callers pass a whole entry, whose history would otherwise be nested in
 * every archived revision.
 */
export function revisionStateOf(source: RevisionState): RevisionState {
  return copyJson({
    revision: source.revision,
    lesson: source.lesson,
    evidence: source.evidence,
    status: source.status,
    validationTaskIds: source.validationTaskIds,
    applicationSuccesses: source.applicationSuccesses,
    applicationFailures: source.applicationFailures,
    utilityScore: source.utilityScore,
    policyVersion: source.policyVersion,
    toolsetFingerprint: source.toolsetFingerprint,
    platforms: source.platforms,
    validatedProviderModels: source.validatedProviderModels,
    contextTerms: source.contextTerms,
  });
}

/**
 * Call it before changing the entry, since it records the revision as it stands at that moment.
 */
export function archiveRevision(entry: VerifiedAgentPlaybookEntry, archivedAt: string, reason: string): void {
  const revision = { ...revisionStateOf(entry), archivedAt, reason };
  // A ninth revision pushes out the oldest, so a rollback can reach back only as far as the latest
  // eight.
  entry.revisionHistory = [...entry.revisionHistory, revision].slice(-PLAYBOOK_LIMITS.revisions);
}
