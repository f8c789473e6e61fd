/*
 * Builds a new idle task from the conversation of an existing one, whole or up to a chosen
 * message. Messages get new ids first, and the resulting map from old to new ids then translates
 * the summaries and the response continuations, so that these refer to the fork's own messages.
 * Goal, plan, preferences and profile come along, while activities, approvals, changes and waiting
 * prompts start empty. The source task is only read.
 */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import {
  type CompactionRecord,
  isActiveStatus,
  type Task,
  type TaskControl,
  type TaskMessage,
} from '../../../contracts/task.ts';
import { copyContinuations } from '../continuations.ts';
import { copyJson } from '../copy-json.ts';
import type { StoreData } from '../document/store-data.ts';
import { now, withoutAbsent } from '../stored-values.ts';
import { localEnvironment, newTask } from './new-task.ts';

const FORK_SUFFIX = ' · 分支';
/**
 * Removes one earlier suffix, numbered or not, so that a fork of "X · 分支 2" is titled "X · 分支" and
 * suffixes don't pile up.
 */
const EARLIER_FORK_SUFFIX = /\s*·\s*分支(\s+\d+)?$/;
/**
 * With the five characters of the suffix a title reaches at most 97, which stays under
 * MAX_TITLE_LENGTH.
 */
const MAX_TITLE_STEM_LENGTH = 92;

function messagesThrough({ messages }: Task, messageId: string | undefined): TaskMessage[] {
  if (!messageId) return messages;
  const index = messages.findIndex(({ id }) => id === messageId);
  if (index < 0) throw new Error('分支起点不属于当前任务。');
  return messages.slice(0, index + 1);
}

function copyMessages(originals: TaskMessage[]) {
  const copiedIds = new Map<string, string>();
  const messages = originals.map(({ id: originalId, role, content, attachments, createdAt }) => {
    const id = randomUUID();
    copiedIds.set(originalId, id);
    // Fields are picked one by one, so whatever else a message carries stays behind. An answer
    // that was cut short in the source counts as completed here, since no run of the fork will
    // continue it.
    return withoutAbsent<TaskMessage>({
      id,
      role,
      content,
      attachments: attachments?.map((attachment) => ({ ...attachment, id: randomUUID() })),
      createdAt,
      status: role === 'assistant' ? 'completed' : undefined,
    });
  });
  return { messages, copiedIds };
}

/** A worktree belongs to its own task: the fork of such a task works in the project folder. */
function forkFolders({ workspacePath, environment }: Task, at: string): Pick<Task, 'workspacePath' | 'environment'> {
  if (environment.mode !== 'worktree') {
    return { workspacePath: resolve(workspacePath), environment: { ...environment, managed: false, updatedAt: at } };
  }
  const projectFolder = resolve(environment.sourceWorkspacePath);
  return { workspacePath: projectFolder, environment: localEnvironment(projectFolder, at) };
}

/**
 * Content and progress are kept but dated to the fork; a completed goal also gets the fork time as
 * its completion time. Steps get new ids.
 */
function forkControl(source: Task, at: string): TaskControl {
  const { goal, plan } = copyJson({ goal: source.goal, plan: source.plan });
  return {
    goal: goal && { ...goal, createdAt: at, updatedAt: at, ...(goal.status === 'completed' && { completedAt: at }) },
    plan: plan && {
      ...plan,
      steps: plan.steps.map((step) => ({ ...step, id: randomUUID(), updatedAt: at })),
      updatedAt: at,
    },
  };
}

function forkSummaries(source: Task, copiedIds: Map<string, string>, createdAt: string) {
  function copy(record: CompactionRecord): CompactionRecord[] {
    const throughMessageId = copiedIds.get(record.throughMessageId);
    // A summary is usable only if the message it reaches was copied. Forking at the third message
    // drops a summary through the fourth and keeps one through the second.
    if (!throughMessageId) return [];
    const compactedMessageIds = record.compactedMessageIds.flatMap((id) => copiedIds.get(id) ?? []);
    return [{ ...record, id: randomUUID(), throughMessageId, compactedMessageIds, createdAt }];
  }
  const inForce = source.contextSummary ? copy(source.contextSummary) : [];
  const history = (source.contextCompactionHistory ?? []).flatMap(copy);
  // Without a usable history, the summary in force becomes its first record, copied so that the
  // two fields don't share an object.
  return { contextSummary: inForce[0], contextCompactionHistory: history.length > 0 ? history : copyJson(inForce) };
}

/** Builds the fork and copies its continuations; the caller adds it to the list. */
export function forkTask(data: StoreData, taskId: string, sourceMessageId: string | undefined): Task {
  const source = data.tasks.find(({ id }) => id === taskId);
  if (!source || source.collaboration) throw new Error('源任务不存在，不能创建分支。');
  if (isActiveStatus(source.status)) throw new Error('任务正在运行，请停止后再创建分支。');
  const { messages, copiedIds } = copyMessages(messagesThrough(source, sourceMessageId));
  const at = now();
  const fork = newTask({
    title: source.title.replace(EARLIER_FORK_SUFFIX, '').slice(0, MAX_TITLE_STEM_LENGTH) + FORK_SUFFIX,
    projectId: source.projectId,
    ...forkFolders(source, at),
    fork: {
      sourceTaskId: taskId,
      ...(sourceMessageId && { sourceMessageId }),
      sourceTitle: source.title,
      forkedAt: at,
    },
    ...forkControl(source, at),
    agentPreferences: { ...source.agentPreferences },
    professionalProfile: source.professionalProfile,
    interactionMode: source.interactionMode,
    ...forkSummaries(source, copiedIds, at),
    messages,
    createdAt: at,
  });
  // Needs the fork's id and the finished id map, so it comes last; the checks that can refuse the
  // fork have run by then.
  copyContinuations(data.responseContinuations, taskId, fork.id, copiedIds);
  return fork;
}
