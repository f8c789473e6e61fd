/*
 * Checks which answers may carry a provider continuation, how these are found again, when they are
 * dropped and that the file holds them only encrypted. The first test takes one task through a
 * series of saves, each expectation building on those before it; the second prunes plain records
 * directly.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { createSecretStore } from '../base/secret-store.ts';
import { openTestStore } from '../testing/test-store.ts';
import { dropOldestContinuations } from './continuations.ts';
import { message, summary } from './testing/records.ts';

test('continuations are sealed, found by their source, and pruned with their answers', async () => {
  const { store, reopen } = await openTestStore();
  const { id: taskId } = await store.createTask();
  await store.updateTask(taskId, ({ messages }) => {
    messages.push(message('u', 'user'), message('a', 'assistant'), message('b', 'assistant', { status: 'failed' }));
    messages.push(message('c', 'assistant'));
  });
  // The marker word in each item is what the file is later searched for.
  const save = (assistantMessageId: string, items: unknown[] = [{ thought: `私密 ${assistantMessageId}` }]) =>
    store.saveProviderContinuation({
      taskId,
      assistantMessageId,
      providerId: 'p',
      model: 'm',
      protocol: 'google',
      items,
    });
  const kept = (from = store) => [...from.providerContinuations(taskId, 'p', 'm', 'google').keys()];

  // A user message and an empty list are turned down with false; the failed answer b is accepted
  // for now.
  expect([await save('u'), await save('a', []), await save('a'), await save('b')]).toEqual([false, false, true, true]);
  await expect(save('c', [[]])).rejects.toThrow('模型原生续接项格式无效。');
  expect(kept()).toEqual(['a', 'b']);
  // Saving for the later answer c removes that of the failed b, while a keeps its own.
  await save('c');
  expect(kept()).toEqual(['a', 'c']);
  // Once the summary covers u and a, the next save drops the continuation of a.
  await store.setTaskContextSummary(taskId, summary('s', ['u', 'a']));
  await save('c');
  expect(kept()).toEqual(['c']);

  const fork = await store.forkTask(taskId);
  // The fork's messages have ids of their own, so c is looked up by its position there.
  expect([...store.providerContinuations(fork.id, 'p', 'm', 'google')]).toEqual([
    [fork.messages[3]?.id, [{ thought: '私密 c' }]],
  ]);
  expect(store.providerContinuations(taskId, 'p', 'm', 'anthropic').size).toBe(0);
  expect(readFileSync(store.filePath, 'utf8')).not.toContain('私密');
  expect(kept(await reopen())).toEqual(['c']);
  // Under another key the entries can't be opened; they are left out and nothing throws.
  expect(kept(await reopen({ secrets: createSecretStore(randomBytes(32)) }))).toEqual([]);
});

test('beyond the total the oldest continuations go, whichever task has them', () => {
  const source = { assistantMessageId: 'a', providerId: 'p', model: 'm', protocol: 'google', itemCount: 1 } as const;
  const record = (createdAt: string) => ({ ...source, encryptedPayload: 'x'.repeat(10), createdAt });
  // Four payloads of 10 characters make 40, so the limit of 20 leaves the newest two, '3' and '4'.
  // Task two loses its only record, and its key must go as well.
  const continuations = { one: [record('2'), record('4')], two: [record('1')], three: [record('3')] };
  dropOldestContinuations(continuations, 20);
  expect(continuations).toEqual({ one: [record('4')], three: [record('3')] });
});
