// Steering redirects a run without stopping it. The task's stored follow-up queue is the only inbox.

import { randomUUID } from 'node:crypto';
import type { PreparedTurn } from '../../../contracts/run.ts';
import type { FollowUpMessage, Task } from '../../../contracts/task.ts';
import type { SteeringMessage } from '../../tools/agent-tools.ts';
import type { Shell } from '../shell.ts';
import { emitSnapshot, type HostedRun } from './hosted-run.ts';

const markedAt = (message: FollowUpMessage) => message.steeringQueuedAt ?? message.createdAt;

/**
 * Picks the message marked earliest for this run; on a tie, the one earlier in the list wins. With
 * marks at 10:05 and 10:02, the second is taken. Messages with attachments are passed over, as
 * `claim` stores the text without any.
 */
export function nextSteeringMessage(messages: FollowUpMessage[] = [], runId: string): FollowUpMessage | undefined {
  const marked = messages.filter(
    ({ steeringRunId, attachments }) => steeringRunId === runId && attachments.length === 0,
  );
  return marked.reduce<FollowUpMessage | undefined>(
    (first, next) => (first && markedAt(first) <= markedAt(next) ? first : next),
    undefined,
  );
}

/** Hands a queued follow-up to the task's running turn, which claims it at its next boundary. */
export async function steerActiveRun(
  { store, runs, runJournal }: Shell,
  taskId: string,
  messageId: string,
): Promise<Task> {
  const runId = runs.runOfTask(taskId)?.runId;
  if (!runId) throw new Error('当前轮次尚未进入可调整的运行通道；该消息仍保留在待发送队列。');
  // The queue and the store must name the same run, or the mark would point to a run that no
  // longer owns the task.
  if (store.getTask(taskId)?.activeRunId !== runId) throw new Error('当前运行已变更，该消息仍保留在待发送队列。');
  const queuedAt = new Date().toISOString();
  // The message is looked up inside the change, because it may have been claimed or removed since
  // the user chose it. Either error leaves it unmarked.
  const task = await store.updateTask(taskId, ({ pendingMessages }) => {
    const message = pendingMessages?.find(({ id }) => id === messageId);
    if (!message) throw new Error('待发送的调整方向不存在。');
    if (message.attachments.length > 0)
      throw new Error('含附件的消息需要完整建立新一轮视觉上下文，已保留在待发送队列。');
    // Marking doesn't take the message out of the queue. If the run ends before claiming it, the
    // mark matches no later run and the message is still sent as an ordinary follow-up.
    Object.assign(message, { steeringRunId: runId, steeringQueuedAt: queuedAt, updatedAt: queuedAt });
  });
  runJournal.checkpoint(runId, taskId, 'active-steering-queued', { messageId, queuedAt });
  return task;
}

function claim(
  task: Task,
  message: FollowUpMessage,
  { runId, assistantMessageId }: PreparedTurn,
  receivedAt: string,
): void {
  // Leaving the queue and joining the conversation happen in one change, so the message is never
  // stored in both places or in neither.
  task.pendingMessages = task.pendingMessages?.filter(({ id }) => id !== message.id);
  if (!task.pendingMessages?.length) delete task.pendingMessages;
  const answerIndex = task.messages.findIndex(({ id }) => id === assistantMessageId);
  // The message goes in just before the answer being written: [u1, a1] becomes [u1, s1, a1], and a
  // second one gives [u1, s1, s2, a1]. Without the check for -1, `splice` would count from the end
  // and insert before the last message.
  task.messages.splice(answerIndex === -1 ? task.messages.length : answerIndex, 0, {
    id: message.id,
    role: 'user',
    content: message.prompt,
    attachments: [],
    createdAt: markedAt(message),
    status: 'completed',
    runId,
    steering: true,
  });
  task.activities.push({
    id: randomUUID(),
    label: '已在运行中接收调整方向',
    detail: '新指令已从当前模型/工具边界注入；没有停止或重启当前任务。',
    status: 'completed',
    kind: 'read',
    createdAt: receivedAt,
    runId,
  });
}

/**
 * Claims at most one message per call, so several are taken in the order of their marks.
 */
export async function consumeSteering({ store }: Shell, run: HostedRun): Promise<SteeringMessage | undefined> {
  const { runId, taskId } = run.turn;
  const task = store.getTask(taskId);
  // A stopped or replaced run claims nothing, which leaves the message in the queue for a later
  // turn.
  if (run.signal.aborted || task?.activeRunId !== runId) return undefined;
  const message = nextSteeringMessage(task.pendingMessages, runId);
  if (!message) return undefined;
  const receivedAt = new Date().toISOString();
  // The claim is stored before the prompt is returned. If storing fails, the error goes to the
  // caller and the prompt isn't handed over.
  emitSnapshot(run, await store.updateTask(taskId, (live) => claim(live, message, run.turn, receivedAt)));
  return { id: message.id, prompt: message.prompt, receivedAt };
}
