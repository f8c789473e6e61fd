/*
 * Runs the task operations through a real store opened for each test, from refusals to forks,
 * sub-tasks, queues, verification and search. `storeWithTask` puts a task straight into the state
 * a case needs, and the case then calls the public operation and looks at the task or list it
 * returns. The table of refusals also compares the whole bootstrap state before and after.
 * Expected search scores are exact sums of the weights in the search index, so a changed weight
 * shows up here.
 */
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { QueuedRun } from '../../../contracts/run.ts';
import type { Task } from '../../../contracts/task.ts';
import { openTestStore } from '../../testing/test-store.ts';
import { localEnvironment, now, type VeskStore } from '../store.ts';
import { message, summary } from '../testing/records.ts';

/**
 * The fields are assigned inside `updateTask`, past the checks of the dedicated operations, so
 * that states such as running or archived can be set without a real run.
 */
async function storeWithTask(fields: Partial<Task> = {}) {
  const opened = await openTestStore();
  const { id } = await opened.store.createTask();
  await opened.store.updateTask(id, (task) => Object.assign(task, fields));
  return { ...opened, id };
}

const delegate = (store: VeskStore, parentTaskId: string) =>
  store.createDelegatedTask({
    parentTaskId,
    delegatedByRunId: 'r',
    role: '审稿',
    objective: '目标',
    expectedOutput: '',
  });
/**
 * Only the run id and the request time matter to these tests; the cast stands in for the other
 * fields of a queued run.
 */
const queued = (runId: string, requestedAt: string): Partial<Task> => ({
  status: 'queued',
  queuedRun: { runId, requestedAt } as QueuedRun,
});
const followUp = { id: 'f', prompt: '问', attachments: [], createdAt: now(), updatedAt: now() };
const attachment = { id: 'x', name: 'a.pdf', path: 'a.pdf', kind: 'document', sizeLabel: '1 KB' } as const;
/**
 * Each step is valid alone; only the pair breaks the rule.
 */
const twoInProgress = Array(2).fill({ title: '步', status: 'in_progress' });

// Each row gives part of the expected message, the task's starting fields and the operation. Texts
// and counts lie just past their limits, such as 101 characters, 9 attachments or 2,000,001
// tokens. Empty preferences are refused too while a run is active, since the busy check comes
// first. In the last row the goal is valid and the plan is not, so it also proves that the goal
// isn't applied alone.
test.each<[string, Partial<Task>, (store: VeskStore, id: string) => Promise<unknown>]>([
  ['任务名称应为 1–100 个字符。', {}, (store, id) => store.renameTask(id, '长'.repeat(101))],
  ['任务正在运行，请停止后再创建分支。', { status: 'running' }, (store, id) => store.forkTask(id)],
  ['分支起点不属于当前任务。', {}, (store, id) => store.forkTask(id, 'gone')],
  ['任务已归档', { archivedAt: now() }, (store, id) => store.enqueueFollowUp(id, '问')],
  ['后续消息应为 1–20000 个字符。', {}, (store, id) => store.enqueueFollowUp(id, '长'.repeat(20_001))],
  ['最多保留 20 条', { pendingMessages: Array(20).fill(followUp) }, (store, id) => store.enqueueFollowUp(id, '问')],
  ['最多附带 8 个附件', {}, (store, id) => store.enqueueFollowUp(id, '问', Array(9).fill(attachment))],
  ['排序清单无效', { pendingMessages: [followUp] }, (store, id) => store.reorderFollowUps(id, ['f', 'f'])],
  ['与当前队列不一致', { pendingMessages: [followUp] }, (store, id) => store.reorderFollowUps(id, ['g'])],
  ['当前没有待发送消息。', {}, (store, id) => store.setFollowUpQueueEnabled(id, true)],
  ['不能修改推理与上下文设置', { activeRunId: 'r' }, (store, id) => store.updateTaskAgentPreferences(id, {})],
  ['任务上下文预算应为', {}, (store, id) => store.updateTaskAgentPreferences(id, { contextBudgetTokens: 2_000_001 })],
  ['不能更改上下文摘要', { status: 'queued' }, (store, id) => store.setTaskContextSummary(id, undefined)],
  [
    '同一计划只能有一个进行中的步骤。',
    {},
    (store, id) => store.updateTaskControl(id, { goal: { objective: '目标' }, plan: { steps: twoInProgress } }),
  ],
])('refusing with %s changes nothing', async (refusal, fields, operation) => {
  const { store, id } = await storeWithTask(fields);
  const before = store.bootstrap();
  // `toThrow` with a string looks for a part of the message, so a row needs only the telling
  // words.
  await expect(operation(store, id)).rejects.toThrow(refusal);
  expect(store.bootstrap()).toEqual(before);
});

test('a task whose run the host still holds is busy', async () => {
  const runningTaskIds = new Set<string>();
  const { store } = await openTestStore({ runningTaskIds });
  const { id } = await store.createTask();
  // The id is added after the store was opened, and the task's own status says nothing of a run.
  // The refusal therefore shows that the store looks at the live set and not at a copy taken on
  // opening.
  runningTaskIds.add(id);
  await expect(store.setTaskInteractionMode(id, 'plan')).rejects.toThrow('当前轮次运行期间');
});

// The title already ends in a branch suffix with a number, and the fork's title must carry just
// one suffix.
test('a fork copies the conversation under new ids, and leaves the worktree to its source', async () => {
  const { store, id, workspacePath } = await storeWithTask({
    title: '试验·分支 2',
    pinnedAt: now(),
    messages: [
      message('u', 'user', { attachments: [attachment], runId: 'r', status: 'completed' }),
      message('a', 'assistant', { status: 'failed' }),
      message('b', 'user'),
    ],
    contextSummary: summary('s', ['u', 'a']),
  });
  // The source moves into a managed worktree first, so that the local environment and the original
  // path expected below can't simply be copied from it.
  await store.updateTaskEnvironment(
    id,
    { ...localEnvironment(workspacePath), mode: 'worktree', managed: true },
    '/tree',
  );

  // The fork point is included: `u` and `a` are copied and `b` is left out. `toMatchObject`
  // compares array lengths too, so a third message would fail the test.
  const fork = await store.forkTask(id, 'a');
  const ids = fork.messages.map((copy) => copy.id);
  expect(fork).toMatchObject({
    title: '试验 · 分支',
    workspacePath,
    environment: { mode: 'local', managed: false },
    fork: { sourceTaskId: id, sourceMessageId: 'a' },
    messages: [{ content: '内容 u' }, { status: 'completed' }],
    contextSummary: { throughMessageId: ids[1], compactedMessageIds: ids },
    contextCompactionHistory: [fork.contextSummary],
  });
  // Neither run ids nor the old ids of the messages and the attachment may survive in the copies.
  expect(JSON.stringify(fork.messages)).not.toMatch(/runId|"id":"[uax]"/);
  expect(fork.pinnedAt).toBeUndefined();
  // The summary reaches through `a`, so a fork that ends at `u` can't use it: it would tell of a
  // message the fork doesn't have.
  expect((await store.forkTask(id, 'u')).contextSummary).toBeUndefined();
});

test('sub-tasks follow their parent through environment, archive and deletion', async () => {
  const { store, id, folder } = await storeWithTask();
  const child = await delegate(store, id);
  // Delegation is one level deep, which is why a tree needs no more than a task and its direct
  // children.
  await expect(delegate(store, child.id)).rejects.toThrow('协作子任务不能继续创建下级任务。');
  // Only the child is active here, yet archiving the parent must be refused.
  await store.updateTask(child.id, (task) => Object.assign(task, queued('r', now())));
  await expect(store.archiveTask(id, true)).rejects.toThrow('正在后台运行');

  const workspacePath = join(folder, 'tree');
  // The environment changes while the child is queued, so its waiting run must receive the new
  // path as well.
  await store.updateTaskEnvironment(id, { ...localEnvironment(folder), managed: true }, workspacePath);
  // Ends the child's activity so that archiving can pass, but leaves `queuedRun` in place for the
  // check of its path below.
  await store.updateTask(child.id, (task) => Object.assign(task, { status: 'completed' }));
  const { archivedAt } = await store.archiveTask(id, true);
  // Parent and child carry the same `archivedAt`, and only the parent manages the worktree.
  expect(store.taskTree(id)).toMatchObject([
    { environment: { managed: true }, workspacePath, updatedAt: archivedAt },
    { environment: { managed: false }, queuedRun: { workspacePath }, archivedAt },
  ]);
  await store.deleteTask(id);
  // Deleting the parent takes the child along; the five tasks left are ones this test didn't
  // create.
  expect(store.liveTasks()).toHaveLength(5);
});

test('the queue is ordered by request times that always increase', async () => {
  // A time far ahead of the clock forces the store to count on from the latest request instead of
  // using the present.
  const future = '2999-01-01T00:00:00.000Z';
  const { store, id } = await storeWithTask(queued('first', future));
  // Neither time is stored in a task between the two calls, yet the second is still one
  // millisecond later, so the store must remember what it gave out last.
  const times = [store.nextQueueRequestedAt(), store.nextQueueRequestedAt()];
  expect(times).toEqual(['2999-01-01T00:00:00.001Z', '2999-01-01T00:00:00.002Z']);
  const later = await store.createTask();
  await store.updateTask(later.id, (task) => Object.assign(task, queued('second', times[1]!)));
  expect(store.queuedTasks().map((task) => task.id)).toEqual([id, later.id]);
});

test('follow-ups are queued, moved and removed', async () => {
  const { store, id } = await storeWithTask();
  const prompts = (task: Task) => task.pendingMessages?.map(({ prompt }) => prompt);
  // The spaces around the prompt are trimmed before it is stored, as the later comparisons show.
  await store.enqueueFollowUp(id, ' 一 ', [], true);
  const task = await store.enqueueFollowUp(id, '二');
  const [first = '', second = ''] = task.pendingMessages?.map((pending) => pending.id) ?? [];
  expect(task.followUpQueueEnabled).toBe(false);
  // Moving the first entry further up changes nothing and isn't refused.
  expect(prompts(await store.moveFollowUp(id, first, -1))).toEqual(['一', '二']);
  expect(prompts(await store.moveFollowUp(id, first, 1))).toEqual(['二', '一']);
  expect(prompts(await store.reorderFollowUps(id, [first, second]))).toEqual(['一', '二']);
  await store.deleteFollowUp(id, first);
  // With its last entry gone the list itself is removed from the task, not left behind empty.
  expect(await store.deleteFollowUp(id, second)).not.toHaveProperty('pendingMessages');
});

test('a verification stays only with the unchanged goal or step that earned it', async () => {
  const { store, id } = await storeWithTask();
  const verification = { runId: 'r', ledgerVersion: 1, tools: ['t'], summary: '已核对', recordedAt: now() };
  const goal = { objective: '目标', status: 'completed' } as const;
  const step = { title: '步', status: 'completed' } as const;
  const first = await store.updateTaskControl(id, {
    goal: { ...goal, verification },
    plan: { steps: [{ ...step, verification }] },
  });
  // The same step with its id but without the verification, as a caller would send it back
  // unchanged.
  const known = { ...step, id: first.plan?.steps[0]?.id };

  // The step is sent twice under one id. The first copy claims the stored step with its time and
  // verification; the second gets a new id and no verification.
  const again = await store.updateTaskControl(id, { goal, plan: { steps: [known, known] } });
  expect(again.goal?.verification).toEqual(verification);
  expect(again.plan?.steps).toEqual([
    first.plan?.steps[0],
    { ...step, id: expect.any(String), updatedAt: expect.any(String) },
  ]);
  expect(again.plan?.steps[1]?.id).not.toBe(known.id);

  // With no status given, the new objective inherits `completed` but not the verification. The
  // plan isn't mentioned and therefore stays.
  const changed = await store.updateTaskControl(id, { goal: { objective: '新目标' } });
  expect([changed.goal?.status, changed.goal?.verification, changed.plan]).toEqual([
    'completed',
    undefined,
    again.plan,
  ]);
  // Null removes the goal, while a blank explanation with no steps amounts to no plan.
  const removed = await store.updateTaskControl(id, { goal: null, plan: { explanation: ' ', steps: [] } });
  expect([removed.goal, removed.plan]).toEqual([undefined, undefined]);
});

describe('search', () => {
  // The activity's text is its label, a space and this detail, so the word starts at 3 + 60 = 63.
  // The preview runs from 63 − 52 = 11 to 187, which is 8 to 184 within `long`, with text cut off
  // at both ends.
  const long = `${'前'.repeat(60)}Needle${'后'.repeat(200)}`;
  const fields: Partial<Task> = {
    title: 'Maize trial',
    messages: [message('m', 'user', { content: '玉米\n  产量' })],
    activities: [{ id: 'v', label: '步骤', detail: long, status: 'completed', kind: 'read', createdAt: now() }],
    plan: { steps: [{ id: 's', title: '灌溉', status: 'pending', updatedAt: now() }], updatedAt: now() },
  };

  // In the first row the words lie in different places: the title scores 120 + 80 = 200 and beats
  // the plan step's 66 + 80 = 146. In the second one message holds both words and the whole query:
  // 80 + 2 × 80 + 80 + 36 = 356. In the last row a single unknown word is enough for no hit.
  test.each<[string, object[]]>([
    ['ＭＡＩＺＥ 灌溉', [{ matchKind: 'title', score: 200 }]],
    ['玉米 产量', [{ matchKind: 'message', messageId: 'm', preview: '玉米 产量', score: 356 }]],
    ['needle', [{ matchKind: 'activity', preview: `…${long.slice(8, 184)}…` }]],
    ['maize 不存在', []],
  ])('for %s', async (query, hits) => {
    const { store } = await storeWithTask(fields);
    expect(store.searchTasks(query)).toMatchObject(hits);
  });

  test('sees each change, lists pinned tasks first and never a sub-task', async () => {
    const { store, id } = await storeWithTask(fields);
    // Fills the index before the rename, so the search below would miss the new title if the store
    // kept the old texts.
    await store.prepareTaskSearch();
    await store.renameTask(id, '审稿');
    await store.setTaskPinned(id, true);
    await delegate(store, id);
    await store.createTask();
    // 120 + 80 + 80 + 36 for the title, and 8 for the pin. The sub-task with the same word as its
    // role must not appear.
    expect(store.searchTasks('审稿')).toMatchObject([{ taskId: id, score: 324 }]);
    expect(store.searchTasks(' ', 2)).toMatchObject([{ taskId: id, score: 20 }, { score: 10 }]);
  });
});
