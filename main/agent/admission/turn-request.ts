// Turns a prompt into a run request, and records it on its task.

import { randomUUID } from 'node:crypto';
import type { MessageRunPolicy, QueuedRun } from '../../../contracts/run.ts';
import { DEFAULT_CONTEXT_BUDGET_TOKENS } from '../../../contracts/settings.ts';
import { type AttachmentRecord, NEW_TASK_TITLE, type Task } from '../../../contracts/task.ts';
import type { VeskStore } from '../../store/store.ts';
import type { ActivityText } from './first-activity.ts';
import type { RunPolicy } from './run-policy.ts';

/**
 * Counted in UTF-16 units, as `slice` does, so a character outside the basic plane takes two.
 */
const MAX_DERIVED_TITLE_CHARS = 30;

/** A run before it has a place in the queue; a direct turn never gets one. */
export type TurnRequest = Omit<QueuedRun, 'requestedAt' | 'recoveryAttempts'>;

export interface TurnInput extends Pick<TurnRequest, 'prompt' | 'attachments' | 'retry'> {
  /** For a retry: the policy of the turn that it repeats. */
  repeatedPolicy?: MessageRunPolicy;
}

/**
 * Checks in this order so that an archived task is reported as archived even when it is busy. What
 * counts as busy is the caller's decision.
 */
export function admissibleTask(task: Task | undefined, isBusy: (task: Task) => boolean): Task {
  if (!task) throw new Error('任务不存在。');
  if (task.archivedAt) throw new Error('该任务已归档，请先恢复后再运行。');
  if (isBusy(task)) throw new Error('该任务正在后台运行或排队，请先停止当前执行。');
  return task;
}

/**
 * A new turn uses the given prompt, trimmed. A retry ignores the given prompt and attachments and
 * takes both from the message it repeats, along with its policy.
 */
export function turnInput(task: Task, prompt = '', attachments: AttachmentRecord[], retry: boolean): TurnInput {
  if (!retry) {
    if (!prompt.trim()) throw new Error('请输入任务内容。');
    return { prompt: prompt.trim(), attachments, retry };
  }
  // A steering message only redirected its turn: it has neither that turn's attachments nor its restrictions.
  const repeated = task.messages.findLast(({ role, steering }) => role === 'user' && !steering);
  if (!repeated) throw new Error('没有可重试的用户任务。');
  if (!repeated.content.trim()) throw new Error('请输入任务内容。');
  return {
    prompt: repeated.content,
    attachments: repeated.attachments ?? [],
    retry,
    repeatedPolicy: repeated.runPolicy,
  };
}

/**
 * Fixes everything the run depends on at this moment, so later changes to preferences or provider
 * do not alter it. The ids of the answer and the activity are made here, before either exists, so
 * that `openTurn` can store them under ids the run already knows.
 */
export function turnRequest(store: VeskStore, task: Task, input: TurnInput, policy: RunPolicy): TurnRequest {
  const settings = store.publicSettings();
  const preferences = task.agentPreferences;
  const provider = settings.providers.find(({ id }) => id === settings.activeProviderId);
  // The budget is the task's own, else the provider's, else the default. Only a standard run
  // follows the task's interaction mode: a git review or scheduled run of a task in plan mode gets
  // 'agent'.
  return {
    runId: randomUUID(),
    prompt: input.prompt,
    attachments: structuredClone(input.attachments),
    retry: input.retry,
    assistantMessageId: randomUUID(),
    activityId: randomUUID(),
    providerId: settings.activeProviderId,
    professionalProfile: task.professionalProfile || settings.professionalProfile,
    workspacePath: task.workspacePath || store.currentWorkspacePath(),
    ...policy,
    reasoningEffort: preferences.reasoningEffort,
    verbosity: preferences.verbosity,
    speedMode: preferences.speedMode,
    contextBudgetTokens:
      preferences.contextBudgetTokens ?? provider?.contextBudgetTokens ?? DEFAULT_CONTEXT_BUDGET_TOKENS,
    autonomyMode: policy.mode === 'scheduled' ? 'standard' : preferences.autonomyMode,
    interactionMode: policy.mode === 'standard' ? task.interactionMode : 'agent',
  };
}

/**
 * `createdAt` is shared by the messages and the activity, so all parts of one turn carry the same
 * time.
 */
interface TurnOpening {
  status: 'queued' | 'running';
  createdAt: string;
  activity: ActivityText;
  runPolicy?: MessageRunPolicy;
}

/** Adds the turn's messages and its first activity to the live task, and makes the run the task's active one. */
export function openTurn(
  task: Task,
  request: TurnRequest,
  { status, createdAt, activity, runPolicy }: TurnOpening,
): void {
  const { runId, prompt } = request;
  const isQueued = status === 'queued';
  // A retry repeats a message that is already there, so it adds only a new answer.
  if (!request.retry) {
    // The prompt becomes the title only for the first message and while the default title stands,
    // so a name given by the user is kept.
    if (!task.messages.length && !task.collaboration && task.title === NEW_TASK_TITLE) {
      task.title = prompt.slice(0, MAX_DERIVED_TITLE_CHARS);
    }
    task.messages.push({
      id: randomUUID(),
      role: 'user',
      content: prompt,
      attachments: structuredClone(request.attachments),
      createdAt,
      status: 'completed',
      runId,
      ...(runPolicy && { runPolicy }),
    });
  }
  // Starts empty, under the id made with the request, which is how preparation and execution refer
  // to it.
  task.messages.push({
    id: request.assistantMessageId,
    role: 'assistant',
    content: '',
    createdAt,
    status: isQueued ? 'queued' : 'streaming',
    runId,
  });
  task.activities.push({
    id: request.activityId,
    ...activity,
    status: isQueued ? 'waiting' : 'running',
    kind: 'read',
    createdAt,
    runId,
  });
  // Set together with the active run, by which `reportPreparation` tells whether its run is still
  // the current one. An error left by an earlier run is removed, so it cannot appear beside the
  // new one.
  task.status = status;
  task.activeRunId = runId;
  delete task.lastError;
}
