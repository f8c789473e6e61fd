/*
 * Picks the old messages that the next summary takes in, and renders them as the text to be
 * summarised. The selection starts behind what the prior summary covers, leaves the newest
 * messages alone, and is cut back to an answer and to the token cap. It is undefined when too
 * little remains. The prior summary travels along, so that the new one can build on it.
 */
import type { CompactionRecord, TaskMessage } from '../../../contracts/task.ts';
import { distinct } from '../../../contracts/values.ts';
import { coveredMessageCount, type TaskConversation, usableMessages } from './effective-messages.ts';
import { messageTokens } from './token-estimate.ts';

const PRESERVED_MESSAGES = 6;
const MIN_PRESERVED_MESSAGES = 4;
const MAX_COMPACTED_TOKENS = 72_000;
const MIN_MESSAGES_OF_FIRST_COMPACTION = 4;
const MIN_MESSAGES_OF_LATER_COMPACTION = 2;

export interface CompactionSelection
  extends Pick<CompactionRecord, 'throughMessageId' | 'compactedMessageIds' | 'sourceCharacters'> {
  priorSummary?: CompactionRecord;
  /** Those that no summary covers yet. */
  messages: TaskMessage[];
}

/** A summary always ends with an answer, so that no question is parted from it. */
function throughLastAnswer(messages: TaskMessage[]): TaskMessage[] {
  // Without an answer findLastIndex gives -1, and the slice is empty.
  return messages.slice(0, messages.findLastIndex(({ role }) => role === 'assistant') + 1);
}

function withinTokenCap(messages: TaskMessage[]): TaskMessage[] {
  let tokens = 0;
  const firstBeyond = messages.findIndex((message) => {
    tokens += messageTokens([message]);
    return tokens > MAX_COMPACTED_TOKENS;
  });
  // The message that crosses the cap stays out, and so does a question right before it. When none
  // crosses it, or no answer lies below it, the whole range is returned.
  const capped = firstBeyond === -1 ? [] : throughLastAnswer(messages.slice(0, firstBeyond));
  return capped.length ? capped : messages;
}

export function selectContextCompaction(
  task: TaskConversation,
  preserveMessages = PRESERVED_MESSAGES,
): CompactionSelection | undefined {
  const priorSummary = task.contextSummary;
  const usable = usableMessages(task);
  // A caller that passes 0 still keeps 4 messages back. Of 10 uncovered messages, question and
  // answer in turn, the default leaves the first 4, just enough for a first summary. Of 9 it
  // leaves 3, the last a question, so 2 remain and nothing is selected.
  const early = usable.slice(coveredMessageCount(task, usable), -Math.max(MIN_PRESERVED_MESSAGES, preserveMessages));
  const messages = withinTokenCap(throughLastAnswer(early));
  const last = messages.at(-1);
  const minimum = priorSummary ? MIN_MESSAGES_OF_LATER_COMPACTION : MIN_MESSAGES_OF_FIRST_COMPACTION;
  if (!last || messages.length < minimum) return undefined;
  // The ids need distinct because messages are selected again when the one that the prior summary
  // ended with is gone.
  return {
    priorSummary,
    messages,
    throughMessageId: last.id,
    compactedMessageIds: distinct([...(priorSummary?.compactedMessageIds ?? []), ...messages.map(({ id }) => id)]),
    sourceCharacters: messages.reduce((sum, { content }) => sum + content.length, priorSummary?.sourceCharacters ?? 0),
  };
}

export function compactionSourceText({ priorSummary, messages }: CompactionSelection): string {
  return [
    ...(priorSummary ? [`已有早期摘要：\n${priorSummary.summary}`] : []),
    '需要并入摘要的后续原始消息：',
    ...messages.map(
      ({ role, content }, index) => `### ${index + 1}. ${role === 'user' ? '用户' : 'Quillfen'}\n${content}`,
    ),
  ].join('\n\n');
}
