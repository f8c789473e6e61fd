// What a task has learnt: a tool failed in a known way, and another one then succeeded.

import { randomUUID } from 'node:crypto';
import { type Task, TOOL_FAILURE_CATEGORIES, type VerifiedAgentLesson } from '../../../contracts/task.ts';
import { isOneOf, type JsonObject, trimmedText } from '../../../contracts/values.ts';
import { boundedInteger, compareTimes, idOrNew, readRecords, timeOr } from '../stored-values.ts';

/**
 * Tallies stop here instead of growing without end.
 */
export const MAX_TALLY = 10_000;
export const MAX_LESSON_LENGTH = 1_000;
export const MAX_EVIDENCE_LENGTH = 2_000;
export const MAX_FINGERPRINT_LENGTH = 400;
const MAX_TOOL_NAME_LENGTH = 120;
const MAX_TASK_LESSONS = 50;

/** What a task's lesson and a playbook entry have in common. */
export type Recovery = Pick<VerifiedAgentLesson, 'category' | 'failedTool' | 'recoveryTool' | 'lesson'>;

/**
 * One unusable field discards the whole recovery, since a lesson without its category or tools
 * couldn't be matched to anything.
 */
export function readRecovery(stored: Partial<Record<keyof Recovery, unknown>>): Recovery | undefined {
  const { category } = stored;
  const failedTool = trimmedText(stored.failedTool, MAX_TOOL_NAME_LENGTH);
  const recoveryTool = trimmedText(stored.recoveryTool, MAX_TOOL_NAME_LENGTH);
  const lesson = trimmedText(stored.lesson, MAX_LESSON_LENGTH);
  const isWhole = isOneOf(TOOL_FAILURE_CATEGORIES, category) && failedTool && recoveryTool && lesson;
  return isWhole ? { category, failedTool, recoveryTool, lesson } : undefined;
}

/**
 * The lesson's wording is left out, so a reworded lesson for the same failure and the same tools
 * still has the same key.
 */
function recoveryKey({ category, failedTool, recoveryTool }: Recovery): string {
  return `${category}:${failedTool}:${recoveryTool}`;
}

/**
 * Lower case makes `timeout:RUN:read` and `timeout:run:read` one fingerprint.
 */
export function fingerprintOf(recovery: Recovery): string {
  return recoveryKey(recovery).toLowerCase();
}

/** A stored count that starts at 1. */
export function readTally(value: unknown, fallback = 1): number {
  // Zero is raised to 1, because a record exists only once something has been verified.
  return Math.max(1, boundedInteger(value, fallback, MAX_TALLY));
}

export function oneMore(count: number, maximum = MAX_TALLY): number {
  // At the maximum the count stays put: 9,999 becomes 10,000, and so does 10,000.
  return Math.min(maximum, count + 1);
}

/**
 * Newest first, so the limit drops the records that have gone longest without verification.
 * `toSorted` leaves the caller's array in its order.
 */
export function latestVerified<T extends { lastVerifiedAt: string }>(records: T[], limit: number): T[] {
  return records.toSorted((a, b) => compareTimes(b.lastVerifiedAt, a.lastVerifiedAt)).slice(0, limit);
}

export function readVerificationTimes(stored: JsonObject, fallback: string) {
  const firstVerifiedAt = timeOr(stored.firstVerifiedAt, fallback);
  // A missing last time falls back to the first one, which may itself be the fallback, so a record
  // with neither gets the same time twice.
  return { firstVerifiedAt, lastVerifiedAt: timeOr(stored.lastVerifiedAt, firstVerifiedAt) };
}

export function readLessons(value: unknown, taskUpdatedAt: string): VerifiedAgentLesson[] {
  const lessons = readRecords(value, (stored): VerifiedAgentLesson | undefined => {
    const recovery = readRecovery(stored);
    if (!recovery) return undefined;
    return {
      id: idOrNew(stored.id),
      fingerprint: trimmedText(stored.fingerprint, MAX_FINGERPRINT_LENGTH) || recoveryKey(recovery),
      ...recovery,
      evidence: trimmedText(stored.evidence, MAX_EVIDENCE_LENGTH),
      occurrences: readTally(stored.occurrences),
      ...readVerificationTimes(stored, taskUpdatedAt),
    };
  });
  // The limit applies after unusable records are gone, so they take no places from whole ones.
  return latestVerified(lessons, MAX_TASK_LESSONS);
}

export function recordTaskLesson(task: Task, recovery: Recovery, evidenceText: string, at: string): void {
  const lessons = task.verifiedAgentLessons ?? [];
  const fingerprint = fingerprintOf(recovery);
  const evidence = trimmedText(evidenceText, MAX_EVIDENCE_LENGTH);
  // Looked up by fingerprint alone, which is why the list should hold one lesson for each
  // recovery.
  const known = lessons.find((lesson) => lesson.fingerprint === fingerprint);
  // A known lesson is changed in place: it takes the latest wording and evidence but keeps its id,
  // its first verification time and the tool names as first spelt.
  if (known) {
    known.occurrences = oneMore(known.occurrences);
    known.lastVerifiedAt = at;
    known.lesson = recovery.lesson;
    known.evidence = evidence;
  } else {
    const times = { firstVerifiedAt: at, lastVerifiedAt: at };
    lessons.unshift({ id: randomUUID(), fingerprint, ...recovery, evidence, occurrences: 1, ...times });
  }
  // Sorted again because a repeated lesson has just become the newest. With 50 kept, a 51st pushes
  // out the one verified longest ago.
  task.verifiedAgentLessons = latestVerified(lessons, MAX_TASK_LESSONS);
}
