/*
 * Checks the token estimate, the budget status and the choice of what to compact as plain
 * functions, then runs whole compactions against a scripted model service and a test store. The
 * tables pin exact boundaries, so a change to an estimate or a limit shows up there first. The
 * later tests share one ten-message conversation and follow it through repeated summaries, an
 * empty answer, a cancellation and a time-out. Gates hold a reply back until the test has seen the
 * outcome it waits for.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { TaskMessage } from '../../contracts/task.ts';
import { createGate, startModelService } from '../testing/model-service.ts';
import { openTestStore } from '../testing/test-store.ts';
import { selectContextCompaction } from './context/compaction-selection.ts';
import { inspectContextMetrics } from './context/context-metrics.ts';
import { effectiveContextMessages } from './context/effective-messages.ts';
import { estimateTextTokens } from './context/token-estimate.ts';
import { compactTaskContext } from './context-compaction.ts';

/**
 * Ids start at m1 and roles alternate from the user, so odd ids are questions and even ids are
 * answers. The expected end points below rely on this.
 */
function conversation(count: number, content = '土'.repeat(200)): TaskMessage[] {
  return Array.from({ length: count }, (_, index) => ({
    id: `m${index + 1}`,
    role: index % 2 ? 'assistant' : 'user',
    content,
    createdAt: '2026-01-01T00:00:00.000Z',
  }));
}

// The last row holds four characters in six UTF-16 units, because two of them are surrogate pairs,
// and still expects 4. Counting by string length would give another figure.
test.each([
  ['', 0],
  [' ', 1],
  ['土壤', 3],
  ['土壤，作物', 5],
  ['a'.repeat(38), 10],
  ['𠀀の한😀', 4],
])('%s counts as %i tokens', (text, tokens) => {
  expect(estimateTextTokens(text)).toBe(tokens);
});

// With no messages the status comes from the fixed reserve alone. The first column is the budget
// asked for, the second the one applied: 0 falls back to 128,000, 3,000,000 is lowered to
// 2,000,000 and 5,000 is raised to 8,000.
test.each([
  [0, 128_000, 'ok'],
  [3_000_000, 2_000_000, 'ok'],
  [18_000, 18_000, 'warning'],
  [14_000, 14_000, 'critical'],
  [12_500, 12_500, 'overflow'],
  [5_000, 8_000, 'overflow'],
])('the reserve alone makes a budget of %i, as %i, %s', (budget, budgetTokens, status) => {
  expect(inspectContextMetrics({ messages: [] }, budget)).toMatchObject({ budgetTokens, status });
});

// Each end that is found has an even id, so no question is cut from its answer. Ten messages leave
// m5 to m10, the last three rounds, untouched. With twenty long ones the same rule would allow
// m14, but size stops the selection at m6.
test.each([
  ['nine messages', conversation(9), undefined],
  ['ten messages', conversation(10), 'm4'],
  ['more than one request may hold', conversation(20, '土'.repeat(10_000)), 'm6'],
  ['a first exchange beyond the cap', conversation(12, '土'.repeat(50_000)), 'm6'],
])('a compaction of %s ends at an answer', (_name, messages, throughMessageId) => {
  expect(selectContextCompaction({ messages })?.throughMessageId).toBe(throughMessageId);
});

describe('compactTaskContext', () => {
  // Builds a store whose active provider is the scripted service, which answers requests in the
  // order of replies. The service is closed when the calling test finishes.
  async function openConversation(replies: Parameters<typeof startModelService>[0]) {
    const service = await startModelService(replies);
    onTestFinished(() => service.close());
    const { store } = await openTestStore();
    await store.saveProvider({ ...service.providerInput(), activate: true });
    const { id } = await store.createTask();
    await store.updateTask(id, (task) => {
      // Only index 0 is replaced: the first message, which is sure to be compacted, carries the
      // constraint that must survive.
      task.messages = conversation(10).map((message, index) =>
        index ? message : { ...message, content: '不要修改原始数据文件。' },
      );
    });
    return { service, store, id };
  }

  test("each summary covers the one before it and keeps the user's constraints", async () => {
    const { service, store, id } = await openConversation(['第一份摘要', '第二份摘要']);
    const first = await compactTaskContext(store, id);
    expect(first.task.contextSummary?.summary).toMatch(/^第一份摘要.*不要修改原始数据文件/s);
    // Seven is the summary plus m5 to m10. Nothing more can be compacted until new messages
    // arrive, which the rejection below confirms.
    expect(first.metrics).toMatchObject({ includedMessages: 7, totalMessages: 10, canCompact: false });
    expect(first.metrics.estimatedTokens).toBe(first.task.contextSummary?.estimatedTokensAfter);
    await expect(compactTaskContext(store, id)).rejects.toThrow('没有足够的早期对话');

    // Slicing a conversation of twelve from index 10 gives m11 and m12, which continue the stored
    // ids and roles. With six messages kept, the next summary reaches m6.
    await store.updateTask(id, ({ messages }) => messages.push(...conversation(12).slice(10)));
    const { task } = await compactTaskContext(store, id, '', undefined, 'automatic');
    expect(service.requests[1]?.lastUserText).toContain('已有早期摘要：\n第一份摘要');
    // The count runs from m1, not from the end of the first summary: six messages, though only m5
    // and m6 are newly covered.
    expect(task.contextSummary).toMatchObject({ throughMessageId: 'm6', sourceMessageCount: 6, trigger: 'automatic' });
    expect(task.activities.at(-1)?.detail).toContain('将 6 条早期消息');
    expect(effectiveContextMessages(task)[0]?.content).toContain('source_messages=6>\n第二份摘要');
  });

  test('neither an empty answer nor a cancelled request stores anything', async () => {
    const gate = createGate();
    // The blank reply serves the first attempt, the held one the second. Its text cannot arrive
    // before the abort, as the gate opens only after the rejection.
    const { service, store, id } = await openConversation([' ', { text: '太迟', hold: gate.released }]);
    await expect(compactTaskContext(store, id)).rejects.toThrow();
    const controller = new AbortController();
    const compaction = compactTaskContext(store, id, '', controller.signal);
    // Waits until the second request has reached the service, so the abort hits a request in
    // flight and not one that was never sent.
    await service.request(1);
    controller.abort();
    await expect(compaction).rejects.toThrow('上下文压缩已取消。');
    gate.release();
    expect(store.getTask(id)?.contextSummary).toBeUndefined();
  });

  test('a model that stays silent is given up after 90 seconds', async () => {
    const gate = createGate();
    const { store, id } = await openConversation([{ text: '太迟', hold: gate.released }]);
    // Set after the service and store are ready, and limited to two functions, so other timers and
    // network work stay real. The clock can jump right after the call because compactTaskContext
    // awaits nothing before it enters withinLimits.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const compaction = compactTaskContext(store, id);
    vi.advanceTimersByTime(90_000);
    vi.useRealTimers();
    await expect(compaction).rejects.toThrow('上下文压缩超时，请稍后重试。');
    gate.release();
  });
});
