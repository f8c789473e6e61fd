// What the page shows of a prompt before the main process has answered, and how a refusal is taken back. Refusals are
// applied to the record as it is by then, so whatever events have brought in the meantime stays.

import {
  type AttachmentRecord,
  type FollowUpMessage,
  type InteractionMode,
  isRetryableStatus,
  NEW_TASK_TITLE,
  type Task,
} from '../../../contracts/task.ts';

const TITLE_LENGTH = 30;

const waitingActivities: Record<InteractionMode, { label: string; detail: string }> = {
  agent: { label: '正在加入后台队列', detail: '正在持久化任务请求与附件清单。' },
  plan: { label: '正在加入计划队列', detail: '正在锁定只读计划模式与本轮证据边界。' },
};

const COMPACTING_DETAIL = '上下文接近上限，正在先压缩较早的对话。';

export interface Submission {
  prompt: string;
  attachments: AttachmentRecord[];
}

export function withOptimisticTurn(
  task: Task,
  { prompt, attachments }: Submission,
  runId: string,
  isCompactedFirst = false,
): Task {
  const createdAt = new Date().toISOString();
  const isUnnamed = task.messages.length === 0 && task.title === NEW_TASK_TITLE;
  return {
    ...task,
    title: isUnnamed ? prompt.slice(0, TITLE_LENGTH) : task.title,
    status: 'queued',
    updatedAt: createdAt,
    activeRunId: runId,
    lastError: undefined,
    messages: [
      ...task.messages,
      { id: crypto.randomUUID(), role: 'user', content: prompt, attachments, createdAt, status: 'completed', runId },
    ],
    activities: [
      ...task.activities,
      {
        id: crypto.randomUUID(),
        ...waitingActivities[task.interactionMode],
        ...(isCompactedFirst && { detail: COMPACTING_DETAIL }),
        status: 'waiting',
        kind: 'read',
        createdAt,
        runId,
      },
    ],
  };
}

export function withRefusedTurn(task: Task, runId: string, message: string): Task {
  const activities = task.activities.map((row) => (row.runId === runId ? { ...row, status: 'failed' as const } : row));
  if (task.activeRunId !== runId) return { ...task, activities };
  const lastError = { message, retryable: false, createdAt: task.updatedAt };
  return { ...task, activities, status: 'failed', activeRunId: undefined, lastError };
}

/** For a start that the user has stopped before there was a run: nothing of it was stored. */
export function withoutStoppedTurn(task: Task, runId: string, earlier: Task): Task {
  const isOther = (record: { runId?: string }) => record.runId !== runId;
  const { title, status, lastError } = earlier;
  return {
    ...task,
    ...(task.activeRunId === runId && { title, status, lastError, activeRunId: undefined }),
    messages: task.messages.filter(isOther),
    activities: task.activities.filter(isOther),
  };
}

/** A retry repeats the last stored prompt, which after a refused start is not the one that the user sees last. */
export function canRetry(task: Task): boolean {
  const last = task.messages.at(-1);
  const isUnstored =
    last?.role === 'user' &&
    task.activities.some(
      (row) => row.runId === last.runId && Object.values(waitingActivities).some(({ label }) => label === row.label),
    );
  return isRetryableStatus(task.status) && !task.pendingMessages?.length && !isUnstored;
}

export function createFollowUp(submission: Submission): FollowUpMessage {
  const now = new Date().toISOString();
  return { id: crypto.randomUUID(), ...submission, createdAt: now, updatedAt: now };
}

export function withFollowUp(task: Task, followUp: FollowUpMessage, isManualOnly: boolean): Task {
  return {
    ...task,
    pendingMessages: [...(task.pendingMessages ?? []), followUp],
    followUpQueueEnabled: isManualOnly ? false : task.followUpQueueEnabled,
  };
}

/** A record that no longer holds the follow-up came from the main process, and its queue mode is the stored one. */
export function withoutRefusedFollowUp(task: Task, followUpId: string, earlierQueueEnabled: boolean | undefined): Task {
  if (!task.pendingMessages?.some(({ id }) => id === followUpId)) return task;
  return {
    ...task,
    pendingMessages: task.pendingMessages.filter(({ id }) => id !== followUpId),
    followUpQueueEnabled: earlierQueueEnabled,
  };
}
