/*
 * Folds the reported outcome of one run into a playbook entry, and replaces or suspends the
 * entry's current revision when it keeps failing. recordOutcome is the way in: it settles repeats
 * by run id, updates the counters, the failure streak and the utility score, and may lift a
 * suspension before it checks whether to roll back. The entry is changed in place.
 */
import { trimmedText } from '../../../contracts/values.ts';
import { MAX_COUNT, now } from '../stored-values.ts';
import { oneMore } from './lessons.ts';
import {
  archiveRevision,
  isSameRuntime,
  PLAYBOOK_LENGTHS,
  PLAYBOOK_LIMITS,
  type PlaybookOutcome,
  revisionStateOf,
  utilityOf,
  type VerifiedAgentPlaybookEntry,
} from './playbook-entry.ts';

const MAX_FAILURES_IN_A_ROW = 2;
const MIN_OUTCOMES_FOR_RATE = 4;
const MAX_FAILURE_RATE = 0.6;

export interface PlaybookOutcomeInput {
  taskId: string;
  runId: string;
  lessonId: string;
  outcome: PlaybookOutcome;
  evidence: string;
}

/**
 * Reverses a rollBack that found nothing to go back to. The entry kept its revision number then,
 * so a suspended copy with that number at the end of the history is dropped.
 */
function liftSuspension(entry: VerifiedAgentPlaybookEntry): void {
  const archived = entry.revisionHistory.at(-1);
  if (archived?.revision === entry.revision && archived.status === 'suspended') entry.revisionHistory.pop();
  entry.status = 'active';
  entry.rollbackCount = Math.max(0, entry.rollbackCount - 1);
  delete entry.lastRollbackReason;
}

/**
 * The rate counts from four outcomes on: 2 successes and 3 failures give 3/5 = 0.6, which already
 * trips it.
 */
function keepsFailing(entry: VerifiedAgentPlaybookEntry): boolean {
  const observed = entry.applicationSuccesses + entry.applicationFailures;
  return (
    entry.consecutiveApplicationFailures >= MAX_FAILURES_IN_A_ROW ||
    (observed >= MIN_OUTCOMES_FOR_RATE && entry.applicationFailures / observed >= MAX_FAILURE_RATE)
  );
}

/** Goes back to the newest revision that worked under the same runtime; without one the entry stays suspended. */
function rollBack(entry: VerifiedAgentPlaybookEntry, at: string): void {
  const reason = `连续 ${entry.consecutiveApplicationFailures} 次应用失败，自动回退。`;
  const earlier = entry.revisionHistory.findLast((old) => old.status === 'active' && isSameRuntime(old, entry));
  entry.status = 'suspended';
  entry.rollbackCount = oneMore(entry.rollbackCount);
  entry.lastRollbackReason = reason;
  // The chosen revision becomes current again, so it leaves the history before the failing one is
  // archived.
  entry.revisionHistory = entry.revisionHistory.filter((revision) => revision !== earlier);
  archiveRevision(entry, at, reason);
  if (!earlier) return;
  Object.assign(entry, revisionStateOf(earlier));
  // recordOutcome recomputes the streak from recentApplications, so old failures left there would
  // count against the restored revision.
  entry.consecutiveApplicationFailures = 0;
  entry.recentApplications = [];
}

/** Answers whether the entry changed: a run's success is final, and its repeated failure counts once. */
export function recordOutcome(entry: VerifiedAgentPlaybookEntry, input: PlaybookOutcomeInput): boolean {
  const { runId, taskId, outcome } = input;
  const earlier = entry.recentApplications.find((application) => application.runId === runId);
  if (earlier?.outcome === 'success' || earlier?.outcome === outcome) return false;

  const at = now();
  const result = {
    outcome,
    evidence: trimmedText(input.evidence, PLAYBOOK_LENGTHS.applicationEvidence),
    recordedAt: at,
  };
  if (earlier) {
    Object.assign(earlier, result);
    // A failure corrected to a success gets here, so its earlier count is taken back.
    entry.applicationFailures = Math.max(0, entry.applicationFailures - 1);
  } else {
    const applications = [...entry.recentApplications, { runId, taskId, ...result }];
    entry.recentApplications = applications.slice(-PLAYBOOK_LIMITS.recentRuns);
  }
  const counter = outcome === 'success' ? 'applicationSuccesses' : 'applicationFailures';
  entry[counter] = oneMore(entry[counter], MAX_COUNT);
  const lastSuccess = entry.recentApplications.findLastIndex((application) => application.outcome === 'success');
  // Success, failure, failure gives 3 - 0 - 1 = 2; without a success the index is -1 and the whole
  // list counts.
  entry.consecutiveApplicationFailures = entry.recentApplications.length - lastSuccess - 1;
  entry.lastAppliedAt = at;
  entry.utilityScore = utilityOf(entry);

  // A corrected run can lift a suspension, a new run cannot. The check below comes second because
  // it may suspend the entry again.
  if (earlier && entry.status === 'suspended') liftSuspension(entry);
  if (keepsFailing(entry)) rollBack(entry, at);
  return true;
}
