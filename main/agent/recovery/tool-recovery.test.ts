/*
 * Follows a failure from its text to a lesson: how it is classified, when it blocks a tool, what
 * the model is told, and how a later success is stored and offered to other tasks. Tests that need
 * a store open their own, and beginRun adds a task with a fresh recovery to it. Several tasks on
 * one store stand for what is learnt over time.
 */
import { expect, test } from 'vitest';
import { refusals } from '../../../contracts/refusals.ts';
import type { VeskStore } from '../../store/store.ts';
import { openTestStore } from '../../testing/test-store.ts';
import { anticipatedPlaybookCategories, beginToolRecovery, deterministicToolFailureCategory } from './tool-recovery.ts';

/**
 * Anticipates no failure as it stands, so each category in a result comes from what a test
 * changes.
 */
const outlook = {
  prompt: '',
  researchRequired: false,
  executionPlanRequired: false,
  attachmentCount: 0,
  autonomyMode: 'standard',
} as const;
const timeout = { kind: 'returned', text: '命令运行超过 120 秒，已停止。' } as const;

async function beginRun(store: VeskStore, prompt: string) {
  const task = await store.createTask();
  const run = { ...outlook, task, prompt, runId: `run of ${task.id}`, provider: { id: 'p', model: 'm' } };
  return { task, recovery: await beginToolRecovery(store, run) };
}

// Includes near misses: a line break between the two words, or the words in the wrong order,
// leaves the text unclassified. The first case has signs of two categories and shows that the
// earlier row wins.
test.each([
  ['ENOENT: call plan_execution', 'execution-plan'],
  [refusals.queryNotPlanned('q', 'web', []), 'retrieval-plan'],
  ['No Such File or Directory', 'missing-path'],
  ['文件“a.csv”不存在，可能已被移动或删除。', 'missing-path'],
  ['Attachment is not authorized', 'attachment-authorization'],
  ['attachment\nauthorization', undefined],
  [timeout.text, 'timeout'],
  ['ETIMEDOUT', 'timeout'],
  [refusals.writeRejected('write_workspace_file'), 'approval'],
  ['approval has expired', 'approval'],
  ['expired before approval', undefined],
])('%j is classified as %s', (text, category) => {
  expect(deterministicToolFailureCategory(text)).toBe(category);
});

test('a run anticipates failures from its prompt and its setting', () => {
  expect(anticipatedPlaybookCategories({ ...outlook, prompt: '读这份 pdf', autonomyMode: 'confirm-writes' })).toEqual([
    'missing-path',
    'approval',
  ]);
  expect(anticipatedPlaybookCategories({ ...outlook, attachmentCount: 1 })).toEqual([
    'missing-path',
    'attachment-authorization',
  ]);
});

test('only a second timeout or a second refused approval blocks a tool', async () => {
  const { store } = await openTestStore();
  const { recovery } = await beginRun(store, '');
  const book = async (text: string) => JSON.parse(await recovery.bookFailure('run', { kind: 'returned', text }));
  // Failures are counted per tool and category. Two missing paths do not block, and one refusal
  // plus one timeout are two separate counts of 1, so the tool is still free.
  for (const text of ['ENOENT', 'ENOENT', '用户拒绝', timeout.text]) await book(text);
  expect(recovery.blockedToolNames.size).toBe(0);
  expect((await book(timeout.text)).repair).toMatchObject({ category: 'timeout', attempt: 2, toolBlockedForRun: true });
  // Unclassified text is not counted, hence attempt 1 after five earlier failures of the same
  // tool. The error is cut at 4,000 characters because the call returned, and the observed value
  // at 1,200.
  expect(await book('x'.repeat(5_000))).toMatchObject({
    ok: false,
    error: 'x'.repeat(4_000),
    repair: { category: 'unclassified', attempt: 1, observedValue: 'x'.repeat(1_200) },
  });
  expect(store.agentReliabilitySnapshot().days[0]?.counts).toHaveProperty('execution:timeout:failed');
});

test('after a refused declaration of a CRS the way on is named', async () => {
  const { recovery } = await beginRun((await openTestStore()).store, '');
  // Holds the phrase 与声明的坐标系 but no sign of a category, so the alternatives come from the text
  // itself.
  const text = '图层坐标像是经纬度，与声明的坐标系“EPSG:32650”不符；请先核对数据的坐标系，再重投影到米制坐标系。';
  const { repair } = JSON.parse(await recovery.bookFailure('buffer_geojson', { kind: 'threw', text }));
  expect(repair.admissibleAlternatives).toMatchObject([
    { tools: ['analyze_geojson'] },
    { tools: ['reproject_geojson'] },
  ]);
});

test('a recovery that two tasks verified is offered to a third, which reports how it went', async () => {
  const { store } = await openTestStore();
  // The playbook is still empty for the second task, so a lesson that one task verified is not
  // offered yet. The prompt 批量处理 makes the run anticipate timeouts, the category this lesson
  // belongs to.
  for (let tasks = 0; tasks < 2; tasks++) {
    const { task, recovery } = await beginRun(store, '批量处理');
    expect(recovery.playbook).toEqual([]);
    await recovery.bookFailure('read_workspace_file', timeout);
    // The first tool is the one that failed and the second is no recovery tool, so both are passed
    // over. The third verifies the lesson and clears the pending failure, which leaves the fourth
    // nothing to verify.
    for (const tool of ['read_workspace_file', 'web_search', 'read_terminal_session', 'list_workspace_files']) {
      await recovery.verifyRecoveries(tool);
    }
    expect(store.getTask(task.id)?.verifiedAgentLessons).toMatchObject([
      {
        recoveryTool: 'read_terminal_session',
        evidence: `${timeout.text}\n恢复工具 read_terminal_session 已成功返回。`,
      },
    ]);
  }

  const { recovery } = await beginRun(store, '批量处理');
  // A timeout lesson is not preventive, so nothing applies until this run has met a timeout
  // itself.
  expect(recovery.playbookApplications('read_terminal_session')).toEqual([]);
  // Another tool fails than in the first two tasks. The entry applies all the same, since pending
  // failures are kept by category.
  await recovery.bookFailure('run_workspace_command', timeout);
  const applications = recovery.playbookApplications('read_terminal_session');
  await recovery.recordPlaybookApplications(applications, 'read_terminal_session', { kind: 'succeeded' });
  expect(store.verifiedAgentPlaybook()).toMatchObject([{ selectionCount: 1, applicationSuccesses: 1 }]);
});
