// The prompts that wait behind a task's current run.

import { randomUUID } from 'node:crypto';
import type { AttachmentRecord, FollowUpMessage, Task } from '../../../contracts/task.ts';
import { trimmedText } from '../../../contracts/values.ts';
import { copyJson } from '../copy-json.ts';
import { now } from '../stored-values.ts';

export const MAX_FOLLOW_UPS = 20;
export const MAX_FOLLOW_UP_LENGTH = 20_000;
export const MAX_FOLLOW_UP_ATTACHMENTS = 8;

/**
 * Length is measured after trimming, and a prompt that is too long is refused instead of being
 * shortened.
 */
function checkedPrompt(text: string): string {
  const prompt = trimmedText(text);
  if (!prompt || prompt.length > MAX_FOLLOW_UP_LENGTH) throw new Error('后续消息应为 1–20000 个字符。');
  return prompt;
}

function locate({ pendingMessages: queue = [] }: Task, followUpId: string) {
  // An unknown id gives index -1, and reading the queue at -1 yields undefined, so the one check
  // below also covers an empty queue.
  const index = queue.findIndex(({ id }) => id === followUpId);
  const followUp = queue[index];
  if (!followUp) throw new Error('待发送消息不存在。');
  // These are the task's own array and entry, not copies; updateFollowUp and moveFollowUp rely on
  // that to change the task in place.
  return { queue, index, followUp };
}

/**
 * An empty queue is stored as no field at all, so readers have to treat absent and empty alike.
 */
function setQueue(task: Task, queue: FollowUpMessage[]): void {
  if (queue.length > 0) task.pendingMessages = queue;
  else delete task.pendingMessages;
}

export function enqueueFollowUp(task: Task, text: string, attachments: AttachmentRecord[], manualOnly: boolean): void {
  if (task.archivedAt) throw new Error('任务已归档，请先恢复后再发送消息。');
  const prompt = checkedPrompt(text);
  const queue = task.pendingMessages ?? [];
  if (queue.length >= MAX_FOLLOW_UPS) throw new Error('同一任务最多保留 20 条待发送消息，请先处理现有队列。');
  if (attachments.length > MAX_FOLLOW_UP_ATTACHMENTS) throw new Error('每条待发送消息最多附带 8 个附件。');
  const at = now();
  const followUp = { id: randomUUID(), prompt, attachments: copyJson(attachments), createdAt: at, updatedAt: at };
  setQueue(task, [...queue, followUp]);
  // The flag is just switched off here; a message queued without manualOnly leaves an earlier
  // pause in force.
  if (manualOnly) task.followUpQueueEnabled = false;
}

export function updateFollowUp(task: Task, followUpId: string, text: string): void {
  const { followUp } = locate(task, followUpId);
  followUp.prompt = checkedPrompt(text);
  followUp.updatedAt = now();
  // The recorded start failure belonged to the old text.
  delete followUp.startError;
}

export function moveFollowUp(task: Task, followUpId: string, direction: -1 | 1): void {
  const { queue, index, followUp } = locate(task, followUpId);
  // Moving past either end finds no neighbour (index 0 with -1 reads position -1), so the call
  // does nothing.
  const neighbour = queue[index + direction];
  if (!neighbour) return;
  queue[index] = neighbour;
  queue[index + direction] = followUp;
}

export function reorderFollowUps(task: Task, followUpIds: string[]): void {
  const queue = task.pendingMessages ?? [];
  // The list must name the whole queue once. For a waiting a, b, c, the list a, a, b fails here,
  // while a, b, x passes and is caught below, because x matches nothing and leaves two entries.
  if (followUpIds.length !== queue.length || new Set(followUpIds).size !== queue.length) {
    throw new Error('待发送消息排序清单无效。');
  }
  const reordered = followUpIds.flatMap((followUpId) => queue.find(({ id }) => id === followUpId) ?? []);
  if (reordered.length !== queue.length) throw new Error('待发送消息排序清单与当前队列不一致。');
  setQueue(task, reordered);
}

export function deleteFollowUp(task: Task, followUpId: string): void {
  const { queue, index } = locate(task, followUpId);
  setQueue(task, queue.toSpliced(index, 1));
}

export function setFollowUpQueueEnabled(task: Task, enabled: boolean): void {
  if (!task.pendingMessages?.length) throw new Error('当前没有待发送消息。');
  // Enabled is the absent state, so false is the one value stored.
  if (enabled) delete task.followUpQueueEnabled;
  else task.followUpQueueEnabled = false;
}
