/*
 * Rebuilds playbook entries from stored JSON whose shape is not taken for granted. readPlaybook
 * hands each record to readEntry, which needs a readable recovery and then adds the revision
 * state, the validation and the run records. Archived revisions pass through the same
 * readRevisionState, so current and old revisions obey the same bounds. A record that lacks an
 * essential part is dropped on its own, without failing the whole playbook.
 */
import { isOneOf, type JsonObject, oneOf, trimmedText } from '../../../contracts/values.ts';
import {
  boundedInteger,
  distinctBoundedStrings,
  idOrNew,
  isTime,
  now,
  readRecords,
  timeOr,
  withoutAbsent,
} from '../stored-values.ts';
import {
  fingerprintOf,
  latestVerified,
  MAX_EVIDENCE_LENGTH,
  MAX_FINGERPRINT_LENGTH,
  MAX_LESSON_LENGTH,
  MAX_TALLY,
  readRecovery,
  readTally,
  readVerificationTimes,
} from './lessons.ts';
import {
  expiryAfter,
  isUnexpired,
  PLAYBOOK_LENGTHS as LENGTHS,
  PLAYBOOK_LIMITS as LIMITS,
  type RevisionState,
  utilityOf,
  type VerifiedAgentPlaybookApplication,
  type VerifiedAgentPlaybookEntry,
  type VerifiedAgentPlaybookRevision,
  type VerifiedAgentPlaybookSelection,
  validationBy,
} from './playbook-entry.ts';

function readRevisionState(stored: JsonObject): RevisionState {
  // Kept apart because utilityOf works on these bounded values. The utility score is thus
  // recomputed, and a stored one is ignored.
  const trackRecord = {
    validationTaskIds: distinctBoundedStrings(stored.validationTaskIds, LIMITS.validationTaskIds, LENGTHS.id),
    applicationSuccesses: boundedInteger(stored.applicationSuccesses),
    applicationFailures: boundedInteger(stored.applicationFailures),
  };
  // A status other than active or suspended reads as candidate, so a damaged value cannot put a
  // revision in force.
  return {
    revision: readTally(stored.revision),
    lesson: trimmedText(stored.lesson, MAX_LESSON_LENGTH),
    evidence: trimmedText(stored.evidence, MAX_EVIDENCE_LENGTH),
    status: oneOf(['active', 'suspended'], stored.status, 'candidate'),
    ...trackRecord,
    utilityScore: utilityOf(trackRecord),
    policyVersion: readTally(stored.policyVersion),
    toolsetFingerprint: trimmedText(stored.toolsetFingerprint, LENGTHS.toolsetFingerprint) || 'legacy',
    platforms: distinctBoundedStrings(stored.platforms, LIMITS.platforms, LENGTHS.platform),
    validatedProviderModels: distinctBoundedStrings(
      stored.validatedProviderModels,
      LIMITS.providerModels,
      LENGTHS.providerModel,
    ),
    contextTerms: distinctBoundedStrings(stored.contextTerms, LIMITS.contextTerms, LENGTHS.contextTerm),
  };
}

/**
 * Without a lesson or a valid archive time the revision is dropped. A reason that is not a string
 * gets a default text, but an empty string stays empty.
 */
function readRevision(stored: JsonObject): VerifiedAgentPlaybookRevision | undefined {
  const state = readRevisionState(stored);
  if (!state.lesson || !isTime(stored.archivedAt)) return undefined;
  const reason = typeof stored.reason === 'string' ? trimmedText(stored.reason, LENGTHS.reason) : '历史修订';
  return { ...state, archivedAt: stored.archivedAt, reason };
}

/**
 * Both ids are required, since repeats are later recognised by runId; half a pair counts as no
 * record.
 */
function readRunIds(stored: JsonObject) {
  const ids = { runId: trimmedText(stored.runId, LENGTHS.id), taskId: trimmedText(stored.taskId, LENGTHS.id) };
  return ids.runId && ids.taskId ? ids : undefined;
}

function readSelection(stored: JsonObject): VerifiedAgentPlaybookSelection | undefined {
  const ids = readRunIds(stored);
  return ids && isTime(stored.selectedAt) ? { ...ids, selectedAt: stored.selectedAt } : undefined;
}

function readApplication(stored: JsonObject): VerifiedAgentPlaybookApplication | undefined {
  const ids = readRunIds(stored);
  const { outcome, recordedAt } = stored;
  // The outcome is checked and not defaulted, because a guessed one would distort the failure
  // streak.
  if (!ids || !isOneOf(['success', 'failure'], outcome) || !isTime(recordedAt)) return undefined;
  return { ...ids, outcome, evidence: trimmedText(stored.evidence, LENGTHS.applicationEvidence), recordedAt };
}

function readEntry(stored: JsonObject): VerifiedAgentPlaybookEntry | undefined {
  const recovery = readRecovery(stored);
  if (!recovery) return undefined;
  const state = readRevisionState(stored);
  // The order of the spreads matters. What validationBy derives from the task ids replaces the
  // stored state, and a stored suspension is then put back, since the ids cannot show it. The run
  // lists are cut from the front because new records are appended at the end.
  return withoutAbsent<VerifiedAgentPlaybookEntry>({
    id: idOrNew(stored.id),
    fingerprint: trimmedText(stored.fingerprint, MAX_FINGERPRINT_LENGTH) || fingerprintOf(recovery),
    ...recovery,
    ...state,
    ...validationBy(state.validationTaskIds),
    ...(state.status === 'suspended' && { status: state.status }),
    occurrences: readTally(stored.occurrences, state.validationTaskIds.length),
    ...readVerificationTimes(stored, now()),
    scope: 'global-tool-recovery',
    expiresAt: timeOr(stored.expiresAt, expiryAfter(now())),
    selectionCount: boundedInteger(stored.selectionCount),
    consecutiveApplicationFailures: boundedInteger(stored.consecutiveApplicationFailures, 0, MAX_TALLY),
    recentSelections: readRecords(stored.recentSelections, readSelection).slice(-LIMITS.recentRuns),
    recentApplications: readRecords(stored.recentApplications, readApplication).slice(-LIMITS.recentRuns),
    revisionHistory: readRecords(stored.revisionHistory, readRevision).slice(-LIMITS.revisions),
    rollbackCount: boundedInteger(stored.rollbackCount, 0, MAX_TALLY),
    lastSelectedAt: timeOr(stored.lastSelectedAt, undefined),
    lastAppliedAt: timeOr(stored.lastAppliedAt, undefined),
    lastRollbackReason: trimmedText(stored.lastRollbackReason, LENGTHS.reason) || undefined,
  });
}

export function readPlaybook(value: unknown): VerifiedAgentPlaybookEntry[] {
  // Expired entries go first, so that they take no place within the limit. An entry without a
  // usable expiry time has been given one counted from now.
  return latestVerified(readRecords(value, readEntry).filter(isUnexpired), LIMITS.entries);
}
