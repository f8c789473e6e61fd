// The conversation as a model receives it: as plain messages, and in a provider's own items where those were kept.

import { isRawToolProtocolText } from '../../../contracts/providers.ts';
import type { HistoryMessage, ProviderNativeInput } from '../../../contracts/run.ts';
import type { ProviderConfig } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { isNativeProtocol } from '../../providers/provider-conversation.ts';
import type { VeskStore } from '../../store/store.ts';
import { CONTEXT_RUNTIME_RESERVE_TOKENS } from './context-metrics.ts';
import { contextEntries, effectiveContextMessages, type TaskConversation } from './effective-messages.ts';
import { estimateTextTokens, messageTokens } from './token-estimate.ts';

const UNEXECUTED_CALL_NOTE =
  '上次模型输出了未执行的工具调用文本，因此那一轮没有取得检索结果。后续必须重新调用工具核验，不能把那段文本当作证据。';

const PLAIN_ITEMS: Record<ProviderNativeInput['protocol'], (message: HistoryMessage) => JsonObject> = {
  'openai-responses': ({ role, content }) => ({ role, content }),
  anthropic: ({ role, content }) => ({ role, content }),
  google: ({ role, content }) => ({ role: role === 'assistant' ? 'model' : 'user', parts: [{ text: content }] }),
  bedrock: ({ role, content }) => ({ role, content: [{ text: content }] }),
};

function isUnexecutedCall({ role, content }: HistoryMessage): boolean {
  return role === 'assistant' && isRawToolProtocolText(content);
}

export function messageHistory(task: TaskConversation, assistantMessageId: string): HistoryMessage[] {
  return effectiveContextMessages(task, assistantMessageId).map((message) =>
    isUnexecutedCall(message) ? { ...message, content: UNEXECUTED_CALL_NOTE } : message,
  );
}

/** For each element of a history, the items that the provider returned for it, if any are to be sent. */
type StoredAnswers = (JsonObject[] | undefined)[];

/** Stored items hold every tool result of their turn. The oldest answers give theirs up until the history fits. */
function fittedToBudget(answers: StoredAnswers, history: HistoryMessage[], budgetTokens: number): StoredAnswers {
  if (!answers.some(Boolean)) return answers;
  const fitted: StoredAnswers = [];
  let freeTokens = budgetTokens - CONTEXT_RUNTIME_RESERVE_TOKENS - messageTokens(history);
  for (const [index, message] of [...history.entries()].reverse()) {
    const items = answers[index];
    if (!items) continue;
    freeTokens -= estimateTextTokens(JSON.stringify(items)) - messageTokens([message]);
    if (freeTokens < 0) break;
    fitted[index] = items;
  }
  return fitted;
}

/** `history` is the turn's final history, with every text appended to its last user message. */
export function providerNativeInputHistory(
  store: Pick<VeskStore, 'providerContinuations'>,
  task: TaskConversation & Pick<Task, 'id'>,
  assistantMessageId: string,
  history: HistoryMessage[],
  provider: Pick<ProviderConfig, 'id' | 'model' | 'protocol'> | undefined,
  budgetTokens: number,
): ProviderNativeInput | undefined {
  if (!provider) return undefined;
  const { id: providerId, model, protocol } = provider;
  if (!isNativeProtocol(protocol)) return undefined;
  const entries = contextEntries(task, assistantMessageId);
  const canContinue = entries.length === history.length && !task.messages.some(isUnexecutedCall);
  const stored = canContinue ? store.providerContinuations(task.id, providerId, model, protocol) : undefined;
  const answers = entries.map(({ id, role }) => (id && role === 'assistant' ? stored?.get(id) : undefined));
  const fitted = fittedToBudget(answers, history, budgetTokens);
  const items = history.flatMap((message, index) => fitted[index] ?? [PLAIN_ITEMS[protocol](message)]);
  return { providerId, model, protocol, items };
}
