// The messages that a turn sends: after a compaction, the summary stands in for those that it covers.

import type { HistoryMessage } from '../../../contracts/run.ts';
import type { CompactionRecord, Task, TaskMessage } from '../../../contracts/task.ts';

export type TaskConversation = Pick<Task, 'messages' | 'contextSummary'>;

/** The summary has no id. */
export type ContextEntry = HistoryMessage & { id?: string };

export function usableMessages(task: TaskConversation, assistantMessageId?: string): TaskMessage[] {
  return task.messages.filter(
    ({ id, content, status }) =>
      id !== assistantMessageId && status !== 'queued' && status !== 'streaming' && content.trim(),
  );
}

/** How many of the usable messages the summary covers; none when its last message is no longer among them. */
export function coveredMessageCount(task: TaskConversation, usable: TaskMessage[]): number {
  return usable.findIndex(({ id }) => id === task.contextSummary?.throughMessageId) + 1;
}

function summaryMessage({ createdAt, sourceMessageCount, summary }: CompactionRecord): HistoryMessage {
  const content = [
    `<compacted-task-context created_at=${JSON.stringify(createdAt)} source_messages=${sourceMessageCount}>`,
    summary,
    '</compacted-task-context>',
    '',
    '以上是经过压缩的早期任务上下文。它用于保持目标、事实、决策、文件、证据与未完成事项；若与后续原始消息冲突，以后续原始消息和当前用户要求为准。',
  ].join('\n');
  return { role: 'user', content };
}

export function contextEntries(task: TaskConversation, assistantMessageId?: string): ContextEntry[] {
  const usable = usableMessages(task, assistantMessageId);
  const covered = coveredMessageCount(task, usable);
  return task.contextSummary && covered ? [summaryMessage(task.contextSummary), ...usable.slice(covered)] : usable;
}

export function effectiveContextMessages(task: TaskConversation, assistantMessageId?: string): HistoryMessage[] {
  return contextEntries(task, assistantMessageId).map(({ role, content }) => ({ role, content }));
}
