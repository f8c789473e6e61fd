/*
 * Checks how a prompt becomes a run: queueing stores the messages and a queue record, preparing
 * turns that record into a running task with the history for the model, and cancelling removes it
 * as long as the run has not started. The tests go through a real store on disk, which some of
 * them reopen to see what a restart would find. Refusals are checked together with what they leave
 * in the task.
 */
import { existsSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import type { AttachmentRecord, Task } from '../../contracts/task.ts';
import { openTestStore } from '../testing/test-store.ts';
import { NO_GUIDANCE } from './admission/turn-preparation.ts';
import { gitReviewReadOnlyTools, planModeTools, scheduledReadOnlyTools } from './run-mode-tools.ts';
import { cancelQueuedAgentTurn, prepareAgentTurn, prepareQueuedAgentTurn, queueAgentTurn } from './turn-admission.ts';

const PLOTS: AttachmentRecord = {
  id: 'a1',
  name: 'plots.csv',
  path: 'plots.csv',
  kind: 'spreadsheet',
  sizeLabel: '9 B',
};

/**
 * Opens a store with one new task. The change is applied as an ordinary store update, so a test
 * starts from a stored state, not from one held in memory alone.
 */
async function openTask(change: (task: Task) => void = () => undefined) {
  const opened = await openTestStore();
  const { id } = await opened.store.createTask();
  await opened.store.updateTask(id, change);
  return { ...opened, id };
}

describe('queueing', () => {
  test('a turn survives a restart, and the follow-up that it sends is gone with the same write', async () => {
    const { store, id, reopen } = await openTask();
    // Forty characters, because the title is cut at thirty while the prompt must stay whole. The
    // prompt is sent with a space at both ends, which the queue record no longer has.
    const followUpId = (await store.enqueueFollowUp(id, '土'.repeat(40), [], true)).pendingMessages?.[0]?.id;
    const { runId } = await queueAgentTurn(store, id, ` ${'土'.repeat(40)} `, [], false, { followUpId });
    // Read from the reopened store, so what follows holds for the file on disk.
    const task = (await reopen()).getTask(id);
    expect(task).toMatchObject({
      title: '土'.repeat(30),
      status: 'queued',
      activeRunId: runId,
      queuedRun: { runId, prompt: '土'.repeat(40), mode: 'standard', recoveryAttempts: 0 },
      messages: [
        { role: 'user', status: 'completed', runId },
        { role: 'assistant', status: 'queued', content: '' },
      ],
    });
    expect(task?.activities.at(-1)).toMatchObject({ label: '已加入后台队列', status: 'waiting' });
    expect(task?.pendingMessages).toBeUndefined();
  });

  // Writing to /dev/full fails with ENOSPC, as on a full disk. Systems without this device skip
  // the test.
  test.skipIf(!existsSync('/dev/full'))('a turn that finds no room gives its follow-up its place back', async () => {
    const { store, id } = await openTask();
    // The middle one of three is sent: put back at either end, it would break the order checked
    // below.
    for (const prompt of ['甲', '乙', '丙']) await store.enqueueFollowUp(id, prompt, [], true);
    const followUpId = store.getTask(id)?.pendingMessages?.[1]?.id;
    // Stops the clock, because the name of the temporary file contains the time. The link below
    // must have exactly the name that the store is about to write to.
    vi.setSystemTime(Date.now());
    onTestFinished(() => void vi.useRealTimers());
    symlinkSync('/dev/full', `${store.filePath}.${process.pid}-${Date.now()}.tmp`);

    await expect(queueAgentTurn(store, id, '乙', [], false, { followUpId })).rejects.toThrow('ENOSPC');
    expect(store.getTask(id)?.pendingMessages?.map(({ prompt }) => prompt)).toEqual(['甲', '乙', '丙']);
  });

  test('a title that the user typed stays', async () => {
    const { store, id } = await openTask((task) => Object.assign(task, { title: '我的试验' }));
    expect((await queueAgentTurn(store, id, '你好')).task.title).toBe('我的试验');
  });

  // The second row is refused for its activeRunId, although its status says failed. The last one
  // asks for a retry in a task without a user message.
  test.each<[Partial<Task>, string, boolean, string]>([
    [{ archivedAt: '2026-01-01T00:00:00.000Z' }, '你好', false, '该任务已归档'],
    [{ status: 'failed', activeRunId: 'r' }, '你好', false, '正在后台运行或排队'],
    [{}, ' ', false, '请输入任务内容。'],
    [{}, '你好', true, '没有可重试的用户任务。'],
  ])('refusal %# leaves no trace', async (state, prompt, retry, message) => {
    const { store, id } = await openTask((task) => Object.assign(task, state));
    await expect(queueAgentTurn(store, id, prompt, [], retry)).rejects.toThrow(message);
    // Neither the prompt nor a placeholder for the answer was stored.
    expect(store.getTask(id)?.messages).toEqual([]);
  });

  test('of two prompts sent at once, one is admitted', async () => {
    const { store, id } = await openTask();
    // The second call starts before the first has settled, so a check made apart from the write
    // would admit both.
    const outcomes = await Promise.allSettled([queueAgentTurn(store, id, '一'), queueAgentTurn(store, id, '二')]);
    expect(outcomes.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  });

  test.each([
    ['git-review', gitReviewReadOnlyTools],
    ['scheduled', scheduledReadOnlyTools],
  ] as const)('the retry of a steered %s run keeps its prompt and its restrictions', async (mode, allowedToolNames) => {
    // The task is in plan mode, but the run is expected to be queued as 'agent': the restrictions
    // of its own mode apply instead.
    const { store, id } = await openTask((task) => Object.assign(task, { interactionMode: 'plan' }));
    await queueAgentTurn(store, id, '审查', [PLOTS], false, { mode, runInstructions: ' 只读 ' });
    await cancelQueuedAgentTurn(store, id);
    // Puts a steering message between the prompt and the cancelled answer. It is now the last user
    // message, and a retry that simply took that one would send '快一点' instead of '审查'.
    await store.updateTask(id, ({ messages }) => {
      messages.splice(1, 0, { id: 's', role: 'user', content: '快一点', createdAt: '', steering: true });
    });
    // No prompt, attachments or mode are given, so they must come from the cancelled run. The
    // wider permission asked for here does not widen its list of tools.
    const { task } = await queueAgentTurn(store, id, undefined, [], true, { permission: 'workspace-write' });
    expect(task.queuedRun).toMatchObject({ prompt: '审查', attachments: [PLOTS], mode, interactionMode: 'agent' });
    // The retry adds one assistant message and does not repeat the prompt.
    expect(task.messages.map(({ role }) => role)).toEqual(['user', 'user', 'assistant', 'assistant']);
    const prepared = await prepareQueuedAgentTurn(store, id);
    expect(prepared.allowedToolNames).toEqual(allowedToolNames);
    expect(prepared.history.at(-1)?.content).toContain('<run-mode-instructions>\n只读\n</run-mode-instructions>');
  });
});

describe('starting', () => {
  test('attachments, skills and inventory reach the model, but not the stored message', async () => {
    const { store, id } = await openTask();
    writeFileSync(join(store.getTask(id)?.workspacePath ?? '', 'plots.csv'), 'plot,pH');
    await queueAgentTurn(store, id, '看看', [PLOTS]);
    const { history, task, authorizedAttachments, allowedToolNames } = await prepareQueuedAgentTurn(store, id, {
      ...NO_GUIDANCE,
      skillContext: '<skill/>',
      skillNames: ['土壤'],
    });
    // The expression also fixes the order: prompt, attachment list with the content of the file,
    // skills, inventory. The s flag lets the dots run across line breaks.
    expect(history).toEqual([
      {
        role: 'user',
        content: expect.stringMatching(/^看看\n\n本轮附件清单：.*plot,pH.*<skill\/>\n\n<task-attachment-inventory>/s),
      },
    ]);
    // Undefined means that no list narrows the tools of an ordinary turn.
    expect([authorizedAttachments, allowedToolNames]).toEqual([[PLOTS], undefined]);
    // The stored message keeps the bare prompt. The queue record is still there while the run is
    // going, which lets a restart find it.
    expect(task).toMatchObject({
      status: 'running',
      queuedRun: {},
      messages: [{ content: '看看' }, { status: 'streaming' }],
    });
    expect(task.activities.at(-1)?.detail).toBe(
      '已登记 1 个附件，并提取 1 个附件的实际内容与结构。 已启用 Skills：土壤。',
    );
    // A run that has started is no longer queued, so there is nothing to cancel here.
    expect(await cancelQueuedAgentTurn(store, id)).toBeUndefined();
  });

  test('a run that a crash interrupted says so when it starts again', async () => {
    const { store, id, reopen } = await openTask((task) => Object.assign(task, { interactionMode: 'plan' }));
    await queueAgentTurn(store, id, '规划');
    await prepareQueuedAgentTurn(store, id);
    // The first start was never finished, so the reopened store hands the turn out a second time
    // and counts one recovery.
    const { task, activityId, allowedToolNames } = await prepareQueuedAgentTurn(await reopen(), id);
    expect(task.activities.find((activity) => activity.id === activityId)?.detail).toContain('恢复第 1 次执行');
    expect(allowedToolNames).toEqual(planModeTools);
  });

  test('a cancelled turn never starts', async () => {
    const { store, id } = await openTask();
    const { runId } = await queueAgentTurn(store, id, '你好');
    // A run id that does not match cancels nothing, so a late cancel cannot hit a newer run.
    expect(await cancelQueuedAgentTurn(store, id, 'another')).toBeUndefined();
    const task = await cancelQueuedAgentTurn(store, id, runId);
    expect([task?.status, task?.activeRunId, task?.queuedRun]).toEqual(['cancelled', undefined, undefined]);
    await expect(prepareQueuedAgentTurn(store, id)).rejects.toThrow('排队任务不存在、已取消或已开始执行。');
  });

  test.each([
    ['a conversation beyond its budget', 16_000, 4_000, '估算上下文 16,207 tokens，已达到本轮 16,000 token 预算'],
    [
      'a budget that leaves a conversation no room',
      13_000,
      600,
      '上下文预算 13,000 tokens 放不下系统指令和工具说明，请调到 16,000 以上。',
    ],
  ])('%s is refused', async (_case, contextBudgetTokens, length, message) => {
    const { store, id } = await openTask((task) => Object.assign(task.agentPreferences, { contextBudgetTokens }));
    // Queueing accepts both prompts. The size is estimated when the turn is prepared, as the
    // history is put together there.
    await queueAgentTurn(store, id, '土'.repeat(length));
    await expect(prepareQueuedAgentTurn(store, id)).rejects.toThrow(message);
  });

  test('a direct turn runs at once, without a queue record', async () => {
    const { store, id } = await openTask();
    const { task, runId } = await prepareAgentTurn(store, id, '你好');
    expect([task.status, task.activeRunId, task.queuedRun]).toEqual(['running', runId, undefined]);
    // The running turn blocks the next one, though it has no queue record.
    await expect(prepareAgentTurn(store, id, '再来')).rejects.toThrow('正在后台运行或排队');
  });
});
