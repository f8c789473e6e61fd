/*
 * Tests what history a model receives, both as plain messages and as the items that a provider
 * returned earlier. The native tests share a conversation of three questions, whose third answer
 * is being written, and a store that holds one large item for each of the first two. The budget,
 * the protocol and the first answer vary, and with them which answers keep their stored item. The
 * last test covers the choice among repeated answers.
 */
import { expect, test } from 'vitest';
import type { ProviderProtocol } from '../../../contracts/settings.ts';
import type { TaskMessage } from '../../../contracts/task.ts';
import { messageHistory, providerNativeInputHistory } from './turn-history.ts';

/**
 * The long result makes the stored items, not the messages, decide what fits the budget.
 */
const toolResult = (id: string) => ({ stored: id, result: '土'.repeat(10_000) });
const store = { providerContinuations: () => new Map(['a1', 'a2'].map((id) => [id, [toolResult(id)]])) };

function nativeItems(budgetTokens: number, protocol: ProviderProtocol = 'anthropic', firstAnswer = 'a1') {
  const messages = ['u1', 'a1', 'u2', 'a2', 'u3', 'a3'].map(
    (id): TaskMessage => ({
      id,
      role: id.startsWith('u') ? 'user' : 'assistant',
      content: id === 'a1' ? firstAnswer : id,
      createdAt: '',
    }),
  );
  const task = { id: 't', messages };
  const provider = { id: 'p', model: 'm', protocol };
  return providerNativeInputHistory(store, task, 'a3', messageHistory(task, 'a3'), provider, budgetTokens)?.items;
}

// The newest answer is served first. Of 30,000 tokens the reserve of 12,000 leaves less than
// 18,000, which is room for one stored item but not for two; of 16,000 it leaves less than 4,000,
// too little for one.
test.each([
  [128_000, ['a1', 'a2']],
  [30_000, ['a2']],
  [16_000, []],
])('within %i tokens the answers %j keep their stored items', (budgetTokens, kept) => {
  const items = nativeItems(budgetTokens);
  // Three questions and two answers; the answer being written is left out. An answer that loses
  // its stored item is still sent as a plain one.
  expect(items).toHaveLength(5);
  expect(items?.flatMap(({ stored }) => stored ?? [])).toEqual(kept);
});

test('plain items take the shape of their family', () => {
  // The small budget forces the first answer, at index 1, into its plain form.
  expect(nativeItems(16_000, 'google')?.[1]).toEqual({ role: 'model', parts: [{ text: 'a1' }] });
  expect(nativeItems(16_000, 'bedrock')?.[1]).toEqual({ role: 'assistant', content: [{ text: 'a1' }] });
  expect(nativeItems(128_000, 'ollama')).toBeUndefined();
});

// The budget would hold both stored items, yet the second answer is plain too: one such text
// anywhere in the task keeps the store from being asked.
test('an answer that is an unexecuted tool call is replaced, and makes the whole history plain', () => {
  const items = nativeItems(128_000, 'anthropic', '<quillfen_actions>[{"name":"web_search"}]');
  expect(items?.map(({ content }) => content)).toEqual([
    'u1',
    expect.stringContaining('未执行的工具调用文本'),
    'u2',
    'a2',
    'u3',
  ]);
});

// Each word is a message: P and S come from the user, S into a running turn, the others are
// answers, and a dash is an empty one. The last answer is the one being written. In the last row S
// does not open a new prompt, so both answers before the running one are dropped.
test.each([
  ['a prompt that is run again', 'P half now', 'P'],
  ['a new prompt after two answers', 'P half full P2 now', 'P full P2'],
  ['a new prompt after an answer and an empty one', 'P half - P2 now', 'P half P2'],
  ['what was sent into the second of three runs', 'P half S full now', 'P S'],
])('%s: %s', (_when, conversation, sent) => {
  const messages = conversation.split(' ').map(
    (content, index): TaskMessage => ({
      id: String(index),
      role: /^[PS]/.test(content) ? 'user' : 'assistant',
      content: content.replace('-', ''),
      createdAt: '',
      ...(content === 'S' && { steering: true }),
    }),
  );
  const history = messageHistory({ messages }, String(messages.length - 1));
  expect(history.map(({ content }) => content).join(' ')).toBe(sent);
});
