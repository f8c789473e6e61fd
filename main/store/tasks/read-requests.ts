// Approvals and question cards. Whoever waited for one is gone after a restart, so a pending one expires.

import {
  APPROVAL_KINDS,
  APPROVAL_TIMEOUT_MS,
  type ApprovalRequest,
  RISK_LEVELS,
  type UserInputQuestion,
  type UserInputRequest,
} from '../../../contracts/task.ts';
import { asRecord, type JsonObject, oneOf, trimmedText } from '../../../contracts/values.ts';
import { filledText, idOrNew, now, readRecords, timeOr, withoutAbsent } from '../stored-values.ts';

const MAX_RISK_REASONS = 8;
const MAX_QUESTIONS = 3;
const MIN_OPTIONS = 2;
const MAX_OPTIONS = 3;

/**
 * Both readers spread this last, so it overrides the status and resolution fields set before it.
 */
function expiredByRestart() {
  return { status: 'expired', resolvedAt: now(), decisionSource: 'application-restart' } as const;
}

export function readApproval(stored: JsonObject, taskUpdatedAt: string): ApprovalRequest {
  // Must be a parseable time: the expiry below is computed from it, and toISOString throws on an
  // invalid date. The task's time comes next, then the present.
  const createdAt = timeOr(stored.createdAt, timeOr(taskUpdatedAt, now()));
  // The stored record is spread first and the checked fields overwrite it. Unknown risk counts as
  // high, and a record without a list of reasons gets a note saying that its risk data is
  // incomplete.
  return {
    // What no version ever lacked is taken as it was written.
    ...(stored as JsonObject & ApprovalRequest),
    createdAt,
    kind: oneOf(APPROVAL_KINDS, stored.kind, 'other'),
    riskLevel: oneOf(RISK_LEVELS, stored.riskLevel, 'high'),
    riskReasons: Array.isArray(stored.riskReasons)
      ? stored.riskReasons.flatMap((reason) => filledText(reason) ?? []).slice(0, MAX_RISK_REASONS)
      : ['旧版本审批记录，风险元数据不完整'],
    expiresAt: timeOr(stored.expiresAt, new Date(Date.parse(createdAt) + APPROVAL_TIMEOUT_MS).toISOString()),
    ...(stored.status === 'pending' && expiredByRestart()),
  };
}

function readOption(stored: JsonObject): UserInputQuestion['options'][number] | undefined {
  const option = { label: trimmedText(stored.label, 80), description: trimmedText(stored.description, 300) };
  // An option needs both texts to be offered.
  return option.label && option.description ? option : undefined;
}

function readQuestion(stored: JsonObject): UserInputQuestion | undefined {
  const header = trimmedText(stored.header, 12);
  const question = trimmedText(stored.question, 1_000);
  // Broken options are dropped before the cut, so four options with one broken still give three.
  // With fewer than two left there is no choice to make, and the question is dropped.
  const options = readRecords(stored.options, readOption).slice(0, MAX_OPTIONS);
  if (!header || !question || options.length < MIN_OPTIONS) return undefined;
  // Custom answers are allowed unless the stored value is exactly false.
  return { id: idOrNew(stored.id), header, question, options, allowCustom: stored.allowCustom !== false };
}

function readAnswers(value: unknown, questions: UserInputQuestion[]): Record<string, string> | undefined {
  // Answers are matched by question id, so those to dropped questions go too. A question stored
  // without an id gets a new one here, and an old answer can't match it.
  const answers = Object.entries(asRecord(value))
    .map(([questionId, answer]) => [questionId, trimmedText(answer, 2_000)] as const)
    .filter(([questionId, answer]) => answer && questions.some(({ id }) => id === questionId));
  return answers.length > 0 ? Object.fromEntries(answers) : undefined;
}

export function readQuestionCard(
  stored: JsonObject,
  taskId: string,
  taskUpdatedAt: string,
): UserInputRequest | undefined {
  const questions = readRecords(stored.questions, readQuestion).slice(0, MAX_QUESTIONS);
  if (questions.length === 0) return undefined;
  // The owning task's id replaces whatever the card had stored. A status other than submitted or
  // dismissed becomes expired; a card that was still pending also gets a resolution time and the
  // restart as its source.
  return withoutAbsent<UserInputRequest>({
    id: idOrNew(stored.id),
    taskId,
    title: trimmedText(stored.title, 120) || '需要你的选择',
    questions,
    status: oneOf(['submitted', 'dismissed'], stored.status, 'expired'),
    answers: readAnswers(stored.answers, questions),
    createdAt: timeOr(stored.createdAt, taskUpdatedAt),
    resolvedAt: filledText(stored.resolvedAt),
    decisionSource: oneOf(['question-card', 'run-stopped', 'application-restart'], stored.decisionSource, undefined),
    runId: filledText(stored.runId),
    ...(stored.status === 'pending' && expiredByRestart()),
  });
}
