/*
 * Turns one stored task record into a usable Task. The task's id and times are settled first
 * because the readers of its parts fall back on them, and messages are read before the summaries,
 * which may refer only to messages that exist. Each part has its own reader, some in neighbouring
 * modules, and the results are laid over the stored record. Active statuses are kept as they are;
 * dealing with the run behind them is left to recoverRun.
 */
import { resolve } from 'node:path';
import {
  ACTIVE_TASK_STATUSES,
  type AgentPreferences,
  type AttachmentRecord,
  AUTONOMY_MODES,
  type CompactionRecord,
  DEFAULT_AGENT_PREFERENCES,
  type FileChange,
  type FollowUpMessage,
  REASONING_EFFORTS,
  SPEED_MODES,
  type Task,
  type TaskActivity,
  type TaskArtifact,
  type TaskEnvironment,
  type TaskForkOrigin,
  type TaskMessage,
  TERMINAL_TASK_STATUSES,
  VERBOSITIES,
} from '../../../contracts/task.ts';
import {
  asList,
  asRecord,
  asText,
  distinct,
  isRecord,
  type JsonObject,
  oneOf,
  trimmedText,
} from '../../../contracts/values.ts';
import { readContextBudget } from '../context-budget.ts';
import { readLessons } from '../learning/lessons.ts';
import { filledText, idOrNew, now, readRecords, timeOr, unlessEmpty, withoutAbsent } from '../stored-values.ts';
import { MAX_FOLLOW_UP_ATTACHMENTS, MAX_FOLLOW_UP_LENGTH, MAX_FOLLOW_UPS } from './follow-ups.ts';
import { localEnvironment, MAX_TITLE_LENGTH } from './new-task.ts';
import { normalizeProfessionalProfile } from './professional-profile.ts';
import { readGoal, readPlan } from './read-control.ts';
import { readApproval, readQuestionCard } from './read-requests.ts';
import { MAX_COMPACTION_RECORDS } from './run-settings.ts';

const MAX_SUMMARY_LENGTH = 32_000;

/** Where a task goes that names no folder of its own. */
export interface FallbackFolders {
  /** For a main task without any path. */
  activeProject?: string;
  /**
   * The last resort, also for a sub-task without a path and for a main task that names a source
   * folder or repository but no workspace.
   */
  settings: string;
}

/** Fields that every version wrote in the same form are taken as they stand. */
function asWritten<T>(stored: JsonObject): T {
  // Just a cast: nothing is checked or copied, so the result is the stored object itself.
  return stored as T;
}

function readFolders(stored: JsonObject, fallback: FallbackFolders, updatedAt: string) {
  const environment = asRecord(stored.environment);
  const projectFolder = filledText(environment.sourceWorkspacePath);
  // A task that still names a source folder or repository belonged somewhere, so it isn't moved
  // into whichever project happens to be active.
  const isHomeless = !stored.collaboration && !projectFolder && !filledText(environment.repositoryRoot);
  const workspacePath =
    filledText(stored.workspacePath) ?? (isHomeless ? fallback.activeProject : undefined) ?? fallback.settings;
  // Stored environment fields win over the local defaults, but the source folder is set last, so a
  // blank one can't survive. Without a stored one it is the resolved workspace path.
  return {
    workspacePath,
    environment: {
      ...localEnvironment(workspacePath, updatedAt),
      ...asWritten<Partial<TaskEnvironment>>(environment),
      sourceWorkspacePath: projectFolder ?? resolve(workspacePath),
    },
  };
}

function readFork(value: unknown, taskCreatedAt: string): TaskForkOrigin | undefined {
  const stored = asRecord(value);
  const sourceTaskId = trimmedText(stored.sourceTaskId);
  const sourceTitle = trimmedText(stored.sourceTitle, MAX_TITLE_LENGTH);
  // An origin is kept only with both an id and a title; the message id is optional, as the fork
  // may have taken the whole conversation.
  if (!sourceTaskId || !sourceTitle) return undefined;
  const sourceMessageId = trimmedText(stored.sourceMessageId) || undefined;
  return withoutAbsent({
    sourceTaskId,
    sourceMessageId,
    sourceTitle,
    forkedAt: timeOr(stored.forkedAt, taskCreatedAt),
  });
}

function readPreferences(stored: unknown): AgentPreferences {
  const defaults = DEFAULT_AGENT_PREFERENCES;
  // Copied, so that changing one task's preferences can't alter the shared defaults.
  if (!isRecord(stored)) return { ...defaults };
  // Once a record exists, a missing autoCompact reads as false and not as its default. An unusable
  // context budget may come back undefined and is then left out.
  return withoutAbsent({
    reasoningEffort: oneOf(REASONING_EFFORTS, stored.reasoningEffort, defaults.reasoningEffort),
    verbosity: oneOf(VERBOSITIES, stored.verbosity, defaults.verbosity),
    speedMode: oneOf(SPEED_MODES, stored.speedMode, defaults.speedMode),
    autoCompact: Boolean(stored.autoCompact),
    autonomyMode: oneOf(AUTONOMY_MODES, stored.autonomyMode, defaults.autonomyMode),
    contextBudgetTokens: readContextBudget(stored.contextBudgetTokens),
  });
}

function readSummaries(task: JsonObject, messages: TaskMessage[], taskUpdatedAt: string) {
  const messageIds = new Set(messages.map(({ id }) => id));
  function readSummary(stored: JsonObject): CompactionRecord | undefined {
    const summary = trimmedText(stored.summary, MAX_SUMMARY_LENGTH);
    // A summary stands for the conversation up to a given message; without that message its reach
    // is unknown, so it is dropped.
    if (!summary || !messageIds.has(asText(stored.throughMessageId))) return undefined;
    const compactedMessageIds = distinct(asList(stored.compactedMessageIds).map(asText)).filter((id) =>
      messageIds.has(id),
    );
    // The count is derived again from the ids that survived: five stored ids, one repeated and one
    // unknown, give 3.
    return {
      ...asWritten<CompactionRecord>(stored),
      summary,
      compactedMessageIds,
      sourceMessageCount: compactedMessageIds.length,
      createdAt: filledText(stored.createdAt) ?? taskUpdatedAt,
    };
  }
  const contextSummary = readSummary(asRecord(task.contextSummary));
  // A task without a stored history starts one from its current summary. If that is undefined,
  // readRecords filters it out and the history is empty.
  const history = Array.isArray(task.contextCompactionHistory) ? task.contextCompactionHistory : [contextSummary];
  // The newest records are at the end, so the cut keeps the tail.
  const contextCompactionHistory = readRecords(history, readSummary)
    .slice(-MAX_COMPACTION_RECORDS)
    .map((record): CompactionRecord => {
      // Id and trigger are repaired for history records only; contextSummary keeps both as stored.
      return { ...record, id: idOrNew(record.id), trigger: record.trigger === 'automatic' ? 'automatic' : 'manual' };
    });
  return { contextSummary, contextCompactionHistory };
}

function readFollowUp(stored: JsonObject, taskUpdatedAt: string): FollowUpMessage | undefined {
  const prompt = trimmedText(stored.prompt, MAX_FOLLOW_UP_LENGTH);
  // A waiting prompt with no text could not start a run, so it is dropped.
  if (!prompt) return undefined;
  // Also stands in for a missing updatedAt below, so an entry never edited shows equal times.
  const createdAt = filledText(stored.createdAt) ?? taskUpdatedAt;
  return withoutAbsent({
    id: idOrNew(stored.id),
    prompt,
    attachments: readRecords(stored.attachments, asWritten<AttachmentRecord>).slice(0, MAX_FOLLOW_UP_ATTACHMENTS),
    createdAt,
    updatedAt: filledText(stored.updatedAt) ?? createdAt,
    steeringRunId: filledText(stored.steeringRunId),
    steeringQueuedAt: filledText(stored.steeringQueuedAt),
    startError: filledText(stored.startError),
  });
}

function readChange(stored: JsonObject): FileChange {
  const change = asWritten<FileChange>(stored);
  // Fills gaps in the stored object itself. The order matters, since the review status is derived
  // from reversible: a change with a transaction id and neither field becomes reversible and
  // pending, one without becomes unavailable. Values already present are kept.
  change.reversible ??= Boolean(change.transactionId);
  change.reviewStatus ??= change.reversible ? 'pending' : 'unavailable';
  return change;
}

function readMessage(stored: JsonObject): TaskMessage {
  return { ...asWritten<TaskMessage>(stored), content: asText(stored.content) };
}

/** Never fails: a damaged part is repaired or dropped. Pending approvals and question cards expire. */
export function readTask(stored: JsonObject, folders: FallbackFolders): Task {
  const id = idOrNew(stored.id);
  // Comes first because createdAt falls back on it, as do the times of several parts below.
  const updatedAt = filledText(stored.updatedAt) ?? now();
  const createdAt = filledText(stored.createdAt) ?? updatedAt;
  const messages = readRecords(stored.messages, readMessage);
  // The queue is cut to its limit further down, after blank entries are gone, and keeps the
  // earliest ones.
  const followUps = readRecords(stored.pendingMessages, (followUp) => readFollowUp(followUp, updatedAt));
  // The same object under the Task type, so fields without a reader of their own, such as
  // queuedRun, pass through.
  const written = asWritten<Task>(stored);
  // The stored fields come first and the checked ones overwrite them. A checked field that comes
  // out undefined still overwrites and is then removed, so an unparseable pinnedAt vanishes
  // instead of slipping through. Leaving such a field out of this list would let the stored value
  // stand.
  return withoutAbsent<Task>({
    ...written,
    id,
    title: trimmedText(stored.title, MAX_TITLE_LENGTH) || '未命名任务',
    ...readFolders(stored, folders, updatedAt),
    professionalProfile: normalizeProfessionalProfile(stored.professionalProfile),
    interactionMode: stored.interactionMode === 'plan' ? 'plan' : 'agent',
    agentPreferences: readPreferences(stored.agentPreferences),
    status: oneOf([...ACTIVE_TASK_STATUSES, ...TERMINAL_TASK_STATUSES], stored.status, 'idle'),
    messages,
    activities: readRecords(stored.activities, asWritten<TaskActivity>),
    approvals: readRecords(stored.approvals, (approval) => readApproval(approval, updatedAt)),
    userInputRequests: readRecords(stored.userInputRequests, (card) => readQuestionCard(card, id, updatedAt)),
    artifacts: readRecords(stored.artifacts, asWritten<TaskArtifact>),
    changes: readRecords(stored.changes, readChange),
    createdAt,
    updatedAt,
    pinnedAt: timeOr(stored.pinnedAt, undefined),
    fork: readFork(stored.fork, createdAt),
    goal: readGoal(stored.goal, createdAt, updatedAt),
    plan: readPlan(stored.plan, updatedAt),
    ...readSummaries(stored, messages, updatedAt),
    pendingMessages: unlessEmpty(followUps.slice(0, MAX_FOLLOW_UPS)),
    followUpQueueEnabled: stored.followUpQueueEnabled === false ? false : undefined,
    collaboration: isRecord(stored.collaboration) ? written.collaboration : undefined,
    verifiedAgentLessons: unlessEmpty(readLessons(stored.verifiedAgentLessons, updatedAt)),
  });
}
