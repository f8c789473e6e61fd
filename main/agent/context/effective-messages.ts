// The messages that a turn sends: after a compaction, the summary stands in for those that it covers.

import type { HistoryMessage } from '../../../contracts/run.ts';
import type { CompactionRecord, Task, TaskMessage } from '../../../contracts/task.ts';

export type TaskConversation = Pick<Task, 'messages' | 'contextSummary'>;

/** The summary has no id. */
export type ContextEntry = HistoryMessage & { id?: string };

/**
 * Of the answers to a prompt that was run more than once, only the newest that has text counts, and none while another
 * is being written: a model would go on where an earlier one broke off, or refuse a conversation that ends with it.
 */
export function usableMessages(task: TaskConversation, assistantMessageId?: string): TaskMessage[] {
  const usable: TaskMessage[] = [];
  let isAnswered = false;
  for (const message of task.messages.toReversed()) {
    const { id, role, content, status, steering } = message;
    const isOpen = id === assistantMessageId || status === 'queued' || status === 'streaming';
    const hasText = content.trim() !== '';
    if (hasText && !isOpen && (role === 'user' || !isAnswered)) usable.push(message);
    // What the user sent into a running turn belongs to the prompt before it.
    if (role === 'user') isAnswered &&= steering === true;
    else isAnswered ||= hasText || isOpen;
  }
  return usable.reverse();
}

/** How many of the usable messages the summary covers; none when its last message is gone. */
export function coveredMessageCount({ messages, contextSummary }: TaskConversation, usable: TaskMessage[]): number {
  if (!contextSummary) return 0;
  const last = messages.findIndex(({ id }) => id === contextSummary.throughMessageId);
  const covered = new Set(messages.slice(0, last + 1));
  return usable.filter((message) => covered.has(message)).length;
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
