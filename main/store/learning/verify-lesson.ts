/*
 * Takes in a lesson from a verified recovery, records it on its task, and adds or renews the
 * matching entry in the shared playbook. recordVerifiedLesson turns the input into one
 * Verification with defaults filled in and a single time, then looks for an entry with the same
 * fingerprint. For a known entry, verifyAgain first settles whether the current revision may go on
 * gathering proof; if not, openRevision archives it and validation starts again. Only then is the
 * new evidence merged in.
 */
import { randomUUID } from 'node:crypto';
import type { Task } from '../../../contracts/task.ts';
import { distinct, isFiniteNumber, trimmedText } from '../../../contracts/values.ts';
import type { StoreData } from '../document/store-data.ts';
import { now } from '../stored-values.ts';
import { playbookContextTerms, playbookTaskText } from './context-terms.ts';
import { fingerprintOf, latestVerified, oneMore, type Recovery, readRecovery, recordTaskLesson } from './lessons.ts';
import {
  archiveRevision,
  expiryAfter,
  isSameRuntime,
  isUnexpired,
  PLAYBOOK_LENGTHS as LENGTHS,
  PLAYBOOK_LIMITS as LIMITS,
  type PlaybookRuntime,
  playbookUtility,
  utilityOf,
  VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION,
  type VerifiedAgentPlaybookEntry,
  validationBy,
} from './playbook-entry.ts';

interface LessonEnvironment extends Partial<PlaybookRuntime> {
  platform?: string;
  /** The provider's id and the model, joined by a colon. */
  providerModel?: string;
  prompt?: string;
}

export interface VerifiedLessonInput extends Recovery {
  evidence: string;
  environment?: LessonEnvironment;
}

/**
 * Has a value for each field that LessonEnvironment may leave out, so the code after
 * describeVerification handles no absent ones.
 */
interface Verification extends PlaybookRuntime {
  recovery: Recovery;
  taskId: string;
  at: string;
  platform: string;
  providerModel: string;
  contextTerms: string[];
}

/**
 * A policy version is rounded and kept at 1 or more: 2.6 becomes 3 and 0.2 becomes 1, while an
 * absent or non-finite one takes the current version. A blank platform falls back to that of the
 * process.
 */
function describeVerification(
  task: Task,
  recovery: Recovery,
  { policyVersion, toolsetFingerprint, platform, providerModel, prompt }: LessonEnvironment,
  processPlatform: string,
): Verification {
  return {
    recovery,
    taskId: task.id,
    at: now(),
    policyVersion: isFiniteNumber(policyVersion)
      ? Math.max(1, Math.round(policyVersion))
      : VERIFIED_AGENT_PLAYBOOK_POLICY_VERSION,
    toolsetFingerprint: trimmedText(toolsetFingerprint, LENGTHS.toolsetFingerprint) || 'unversioned',
    platform: trimmedText(platform, LENGTHS.platform) || processPlatform,
    providerModel: trimmedText(providerModel, LENGTHS.providerModel) || 'unversioned',
    contextTerms: playbookContextTerms(playbookTaskText(task, prompt)),
  };
}

/**
 * A function and not a constant, so that no two entries share the same arrays.
 */
function unappliedRecord() {
  return {
    selectionCount: 0,
    applicationSuccesses: 0,
    applicationFailures: 0,
    consecutiveApplicationFailures: 0,
    recentSelections: [],
    recentApplications: [],
  };
}

/**
 * The status is not named here, because it comes with validationBy, which judges the one task id.
 */
function newEntry({ recovery, taskId, at, ...verification }: Verification): VerifiedAgentPlaybookEntry {
  return {
    id: randomUUID(),
    fingerprint: fingerprintOf(recovery),
    ...recovery,
    ...validationBy([taskId]),
    occurrences: 1,
    firstVerifiedAt: at,
    lastVerifiedAt: at,
    scope: 'global-tool-recovery',
    expiresAt: expiryAfter(at),
    revision: 1,
    policyVersion: verification.policyVersion,
    toolsetFingerprint: verification.toolsetFingerprint,
    platforms: [verification.platform],
    validatedProviderModels: [verification.providerModel],
    contextTerms: verification.contextTerms,
    ...unappliedRecord(),
    utilityScore: playbookUtility(0, 0, 1),
    revisionHistory: [],
    rollbackCount: 0,
  };
}

/**
 * The order decides which reason is archived: a suspended entry under a changed runtime reports
 * the runtime. NFKC makes full-width and ordinary letters equal, so such a difference opens no
 * revision. A candidate with new text just carries on with that text.
 */
function reasonForNewRevision(entry: VerifiedAgentPlaybookEntry, verification: Verification): string | undefined {
  if (!isSameRuntime(entry, verification)) return '运行时策略或工具集合发生变化，旧修订仅保留审计，不直接迁移。';
  if (entry.status === 'suspended') return '暂停策略取得新的真实恢复证据，进入重新验证修订。';
  const hasNewText = entry.lesson.normalize('NFKC') !== verification.recovery.lesson.normalize('NFKC');
  return entry.status === 'active' && hasNewText ? '策略文本发生实质变化，新修订必须重新通过两个独立任务。' : undefined;
}

/**
 * Archiving comes first, while the entry still holds the old counters and task ids. Platforms,
 * models, context terms and the rollback count carry over.
 */
function openRevision(entry: VerifiedAgentPlaybookEntry, reason: string, at: string): void {
  archiveRevision(entry, at, reason);
  Object.assign(entry, unappliedRecord());
  entry.revision = oneMore(entry.revision);
  entry.validationTaskIds = [];
  delete entry.lastSelectedAt;
  delete entry.lastAppliedAt;
  delete entry.lastRollbackReason;
}

/**
 * Cuts from the front, so the latest additions survive: a, b, c plus d with a limit of 3 leaves b,
 * c, d. A task id already known adds no second proof.
 */
const merged = (known: string[], added: string[], limit: number) => distinct([...known, ...added]).slice(-limit);

function verifyAgain(entry: VerifiedAgentPlaybookEntry, verification: Verification): void {
  const { recovery, taskId, at, platform, providerModel, contextTerms } = verification;
  const reason = reasonForNewRevision(entry, verification);
  if (reason) openRevision(entry, reason, at);
  // After openRevision the list is empty, so this task is the new revision's first proof; the
  // status is derived afresh from it.
  Object.assign(entry, validationBy(merged(entry.validationTaskIds, [taskId], LIMITS.validationTaskIds)));
  // Unlike the task ids, occurrences run on across revisions and count a repeat from the same
  // task.
  entry.occurrences = oneMore(entry.occurrences);
  entry.lastVerifiedAt = at;
  entry.expiresAt = expiryAfter(at);
  entry.lesson = recovery.lesson;
  entry.policyVersion = verification.policyVersion;
  entry.toolsetFingerprint = verification.toolsetFingerprint;
  entry.platforms = merged(entry.platforms, [platform], LIMITS.platforms);
  entry.validatedProviderModels = merged(entry.validatedProviderModels, [providerModel], LIMITS.providerModels);
  entry.contextTerms = merged(entry.contextTerms, contextTerms, LIMITS.contextTerms);
  // Comes last because it draws on the task ids and counters settled above.
  entry.utilityScore = utilityOf(entry);
}

/** Keeps the lesson twice: on its task, and in the playbook that all tasks share. */
export function recordVerifiedLesson(data: StoreData, task: Task, input: VerifiedLessonInput, platform: string): void {
  const recovery = readRecovery(input);
  // Thrown before anything is written, so a refused lesson leaves both the task and the playbook
  // as they were.
  if (!recovery) throw new Error('经过验证的智能体教训缺少失败工具、恢复工具或结论。');
  const verification = describeVerification(task, recovery, input.environment ?? {}, platform);
  recordTaskLesson(task, recovery, input.evidence, verification.at);

  const playbook = data.verifiedAgentPlaybook;
  // The search runs before expired entries are removed, so a lesson verified again renews an
  // expired entry and keeps its history.
  const entry = playbook.find(({ fingerprint }) => fingerprint === fingerprintOf(recovery));
  if (entry) verifyAgain(entry, verification);
  else playbook.unshift(newEntry(verification));
  data.verifiedAgentPlaybook = latestVerified(playbook.filter(isUnexpired), LIMITS.entries);
}
