// The run host, driven through the bridge against the scripted model service.

import { createHash } from 'node:crypto';
import { existsSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { type AutonomyMode, isTerminalStatus, type Task } from '../contracts/task.ts';
import { calls, planActions } from '../main/agent/testing/test-engine.ts';
import { createGate, type Reply } from '../main/testing/model-service.ts';
import { launchApp, type TestApp } from './harness/app.ts';

/**
 * Builds a scripted model reply that asks for exactly one tool.
 */
const call = (name: string, args: Record<string, unknown>): Reply => ({ toolCalls: [{ name, arguments: args }] });
const writeNote = call('write_workspace_file', { path: 'note.txt', content: '第一版' });
/**
 * A promise that never settles. Passed as `hold`, it keeps a model reply open, so the run stays
 * `running` until the app is stopped or killed.
 */
const never = new Promise(() => undefined);

/**
 * Resolves once `startRun` has been answered, not when the run ends, so callers can start several
 * tasks and then watch them. The autonomy mode is stored before the run starts, so that the run
 * begins under it; without one the task keeps the preferences it was created with.
 */
async function start(app: TestApp, prompt: string, autonomyMode?: AutonomyMode): Promise<string> {
  const { id: taskId } = await app.call('createTask');
  if (autonomyMode) await app.call('updateTaskPreferences', { taskId, preferences: { autonomyMode } });
  await app.call('startRun', { taskId, prompt });
  return taskId;
}

/**
 * Takes all statuses from a single `bootstrap` answer, so they describe one moment. The result
 * follows the order of `ids`, not that of the app's task list, and an unknown id gives
 * `undefined`, which fails the comparisons below.
 */
async function statuses(app: TestApp, ids: string[]) {
  const { tasks } = await app.call('bootstrap');
  return ids.map((id) => tasks.find((task) => task.id === id)?.status);
}

const times = <T>(count: number, value: T) => Array.from({ length: count }, () => value);
/**
 * Matching the prefix lets one predicate serve both the approval tests and the question card test.
 */
const isWaiting = ({ status }: Task) => status.startsWith('waiting_');

/** Approves whatever the run asks until it ends, and gives the tools that asked. */
async function approveAll(app: TestApp, taskId: string): Promise<string[]> {
  // The wait ends at whichever comes first, a question or the end of the run; after each approval
  // the function calls itself to wait again.
  const { approvals } = await app.waitForTask(taskId, (task) => isWaiting(task) || isTerminalStatus(task.status));
  const pending = approvals.find(({ status }) => status === 'pending');
  // With nothing pending there is nothing left to approve, and the names come from the task's
  // whole approval list, including those resolved in earlier rounds.
  if (!pending) return approvals.map(({ toolName }) => toolName);
  await app.call('resolveApproval', { approvalId: pending.id, approved: true });
  return approveAll(app, taskId);
}

test('twenty prompts over ten tasks: four run at once, the rest start in order', async () => {
  // Gate n holds the reply to model request n, counted from 0, so the test decides when each run
  // may end.
  const gates = times(20, 0).map(createGate);
  const app = await launchApp({ script: (_, index) => ({ text: '好的。', hold: gates[index]?.released }) });
  const ids: string[] = [];
  // Prompts 0 to 9 start the ten tasks and 10 to 19 wait behind them as follow-ups: task 3 gets
  // prompt 3 and later prompt 13.
  for (let number = 0; number < 10; number++) ids.push(await start(app, `你好 ${number}`));
  for (const [number, taskId] of ids.entries())
    await app.call('queueFollowUp', { taskId, prompt: `你好 ${10 + number}` });
  // Request 3 is the fourth. Waiting for it makes sure that four runs have reached the model
  // before the statuses are read.
  await app.model.request(3);
  expect(await statuses(app, ids)).toEqual([...times(4, 'running'), ...times(6, 'queued')]);

  // Each release ends one run and lets the next reach the model: gate 0 brings request 4, gate 15
  // brings request 19. The last four gates have no successor, hence the limit of 16. Waiting for
  // each request before opening the next gate keeps the starts in a fixed order.
  for (const [index, gate] of gates.entries()) {
    gate.release();
    if (index < 16) await app.model.request(index + 4);
  }
  await expect.poll(() => statuses(app, ids)).toEqual(times(10, 'completed'));
  const numbers = app.model.requests.map(({ lastUserText }) => Number(/你好 (\d+)/.exec(lastUserText)?.[1]));
  // Requests 4 to 9 must be the six queued tasks in the order they were started, ahead of any
  // follow-up. The first four start together, so their order is not checked. Twenty distinct
  // numbers mean that no prompt was lost or sent twice.
  expect(numbers.slice(4, 10)).toEqual([4, 5, 6, 7, 8, 9]);
  expect(new Set(numbers).size).toBe(20);
});

test('runs that wait for approval free their places, up to eight; a stop expires the approval', async () => {
  const app = await launchApp({ script: () => writeNote });
  const ids: string[] = [];
  for (let number = 0; number < 9; number++)
    ids.push(await start(app, '把“第一版”写入文件 note.txt', 'confirm-writes'));
  // Nine runs are started though only four may run at once. Eight can wait only if a waiting run
  // gives up its running place; the ninth stays queued because eight waiting runs is the limit.
  await expect.poll(() => statuses(app, ids), { timeout: 60_000 }).toEqual([...times(8, 'waiting_approval'), 'queued']);

  await app.call('stopRun', { taskId: ids[0] });
  const stopped = await app.waitForTask(ids[0] ?? '');
  expect(stopped).toMatchObject({
    status: 'cancelled',
    approvals: [{ status: 'expired', decisionSource: 'run-stopped' }],
  });
  // The stop has freed one of the eight waiting places, so the ninth run now starts and gets as
  // far as its own approval.
  await app.waitForTask(ids[8] ?? '', isWaiting);
  // A late yes to the expired approval must be refused. No other approval was given either, so the
  // file must not exist at all.
  await expect(
    app.call('resolveApproval', { approvalId: stopped.approvals[0]?.id ?? '', approved: true }),
  ).rejects.toThrow('该审批已处理');
  expect(existsSync(join(app.workspace, 'note.txt'))).toBe(false);
});

test('the model lists, reads, searches, writes and patches; the user takes it all back', async () => {
  const plots = 'plot,yield\nA,5.2\n';
  // The digest of the file as it is at launch. The patch below names it as the content its edit is
  // based on, so it has to be computed from the same string that fills `plots.csv`.
  const expectedSha256 = createHash('sha256').update(plots).digest('hex');
  // The array is used up in order, one reply for each model request, so its entries must match the
  // requests the run makes. The plan announces both changes before either is attempted, and the
  // two reads after the patch look at the results.
  const app = await launchApp({
    files: { 'plots.csv': plots },
    script: [
      call('list_workspace_files', {}),
      call('read_workspace_file', { path: 'plots.csv' }),
      call('search_workspace', { query: 'yield' }),
      calls(planActions('note.txt', ['apply_workspace_patch', { kind: 'change-path', target: 'plots.csv' }])),
      writeNote,
      call('apply_workspace_patch', {
        operations: [
          { type: 'update', path: 'plots.csv', expectedSha256, edits: [{ oldText: '5.2', newText: '5.4' }] },
        ],
      }),
      call('read_workspace_file', { path: 'note.txt' }),
      call('read_workspace_file', { path: 'plots.csv' }),
      // The draft, and the answer after the audit of what was done.
      ...times(2, '已写入 note.txt。'),
    ],
  });
  const taskId = await start(app, '查看项目文件，把“第一版”写入文件 note.txt', 'confirm-writes');
  // Deliberately not awaited here: it answers approvals while the next line waits for the same
  // task to end. In `confirm-writes` mode the run cannot get past its first write without it.
  const approved = approveAll(app, taskId);
  const task = await app.waitForTask(taskId);
  expect(task.status).toBe('completed');
  // Listing, reading, searching and planning did not ask; only the two tools that change files
  // did, in the order they were called.
  expect(await approved).toEqual(['write_workspace_file', 'apply_workspace_patch']);
  expect(readFileSync(join(app.workspace, 'note.txt'), 'utf8')).toBe('第一版');
  expect(readFileSync(join(app.workspace, 'plots.csv'), 'utf8')).toContain('5.4');

  // Undoing depends on the kind of change: the patched file gets its first content back, and the
  // file that the run created is removed.
  const outcome = await app.call('revertChanges', { taskId, changeIds: task.changes.map(({ id }) => id) });
  expect(outcome).toMatchObject({ ok: true, message: '已安全撤销 2 个文件。' });
  expect(readFileSync(join(app.workspace, 'plots.csv'), 'utf8')).toBe(plots);
  expect(existsSync(join(app.workspace, 'note.txt'))).toBe(false);
});

test('what the user saved between two turns is not written over by a model that remembers the file', async () => {
  // The script asks for the write whenever the turn has no tool result yet, so the second turn
  // tries the same write again without reading the file first.
  const app = await launchApp({ script: ({ toolResults }) => (toolResults.length === 0 ? writeNote : '已处理。') });
  const taskId = await start(app, '写入 note.txt', 'full-access');
  await app.waitForTask(taskId);
  // Written straight to disk, past the app, as another editor would do it. The app has to notice
  // the difference from what its own run left there.
  writeFileSync(join(app.workspace, 'note.txt'), '用户改过');
  await app.call('startRun', { taskId, prompt: '再写一遍 note.txt' });
  const task = await app.waitForTask(taskId);
  expect(task.activities.findLast(({ status }) => status === 'failed')?.detail).toContain('请重新读取文件');
  expect(readFileSync(join(app.workspace, 'note.txt'), 'utf8')).toBe('用户改过');
});

test('a question card waits for every answer, and the run goes on with them', async () => {
  const options = [
    { label: '小麦', description: '冬小麦' },
    { label: '玉米', description: '夏玉米' },
  ];
  const app = await launchApp({
    script: [
      call('request_user_input', {
        title: '选择作物',
        questions: [{ id: 'crop', header: '作物', question: '哪种作物？', options }],
      }),
      '按玉米安排。',
    ],
  });
  const { id: taskId } = await app.call('createTask');
  // The mode is set before the run starts, so that the run begins in it.
  await app.call('setTaskInteractionMode', { taskId, mode: 'plan' });
  await app.call('startRun', { taskId, prompt: '帮我规划一个田间试验' });
  const requestId = (await app.waitForTask(taskId, isWaiting)).userInputRequests[0]?.id ?? '';

  // An answer of blanks counts as no answer. The refusal must leave the request open, because the
  // next call answers the same `requestId`.
  await expect(app.call('resolveUserInput', { requestId, answers: { crop: ' ' } })).rejects.toThrow(
    '请回答“作物”后再继续。',
  );
  await app.call('resolveUserInput', { requestId, answers: { crop: '玉米' } });
  expect((await app.waitForTask(taskId)).status).toBe('completed');
  // Request 0 brought up the card, so request 1 is the one that carries the user's choice back to
  // the model as a tool result.
  expect(app.model.requests[1]?.toolResults.join()).toContain('玉米');
});

test('four parents that wait for sub-tasks leave room for them', async () => {
  const tasks = ['甲', '乙'].map((role) => ({ role, objective: `核对${role}地块`, expectedOutput: '摘要' }));
  // Holds every parent's first reply until all four have been started, so that they fill the four
  // running places together. If a parent kept its place while waiting, no sub-task could start and
  // the poll would time out.
  const parentsRunning = createGate();
  const app = await launchApp({
    script: async ({ toolResults, toolNames }) => {
      // Parents and sub-tasks share this script. A sub-task is told apart by not being offered the
      // delegation tool, and it answers at once, without waiting for the gate.
      if (!toolNames.includes('delegate_parallel_tasks')) return '已核对。';
      await parentsRunning.released;
      const plan = calls(planActions(['delegate_parallel_tasks', { kind: 'execution-kind', expected: 'compute' }]));
      // The number of tool results picks the step: 0 gives the plan, 1 the delegation, and
      // anything beyond the closing answer.
      return [plan, call('delegate_parallel_tasks', { tasks })][toolResults.length] ?? '已核对。';
    },
  });
  const ids: string[] = [];
  for (let number = 0; number < 4; number++) ids.push(await start(app, '请委派两个子任务并行协作，核对项目中的地块'));
  parentsRunning.release();
  await expect.poll(() => statuses(app, ids), { timeout: 60_000 }).toEqual(times(4, 'completed'));
  const subTasks = (await app.call('bootstrap')).tasks.filter(({ collaboration }) => collaboration);
  // Four parents with two sub-tasks each make eight.
  expect(subTasks.map(({ status }) => status)).toEqual(times(8, 'completed'));
});

test('a quit interrupts what runs or waits, keeps what is queued, and starts no follow-up', async () => {
  const app = await launchApp({
    // The first task asks for an approval; all others get a reply that never ends and so keep
    // their places until the quit.
    script: ({ lastUserText }) => (lastUserText.includes('note.txt') ? writeNote : { text: '…', hold: never }),
  });
  const ids = [await start(app, '把“第一版”写入文件 note.txt', 'confirm-writes')];
  await app.waitForTask(ids[0] ?? '', isWaiting);
  for (let number = 0; number < 5; number++) ids.push(await start(app, `你好 ${number}`));
  await app.call('queueFollowUp', { taskId: ids[1] ?? '', prompt: '然后呢' });
  // The waiting run takes none of the four running places, so four of the five later tasks run and
  // only the last is queued.
  await expect.poll(() => statuses(app, ids)).toEqual(['waiting_approval', ...times(4, 'running'), 'queued']);

  await app.stop();
  expect(app.process.exitCode).toBe(0);
  // The new script has to be in place before the app starts again, or the queued run would be
  // handed a reply that never ends.
  app.model.answerWith(() => '好的。');
  await app.start();
  // The waiting run and the four running ones are interrupted; the queued one, which had not
  // begun, runs to its end after the restart.
  await expect.poll(() => statuses(app, ids)).toEqual([...times(5, 'interrupted'), 'completed']);
  expect((await app.task(ids[0] ?? '')).approvals).toMatchObject([{ status: 'expired' }]);
  // The follow-up is kept but not sent, because the run before it was interrupted.
  expect((await app.task(ids[1] ?? '')).pendingMessages).toMatchObject([{ prompt: '然后呢' }]);
});

test('a follow-up takes its file as the run before has left it; one that cannot start says why', async () => {
  const written = createGate();
  const app = await launchApp({
    files: { 'yield.csv': 'plot,yield\n', 'old.csv': 'plot\n' },
    script: ({ lastUserText, toolResults }) => {
      if (!lastUserText.includes('改写')) return { text: '好的。' };
      const reply = call('write_workspace_file', { path: 'yield.csv', content: 'plot,yield\nA,5.2\n' });
      return toolResults.length === 0 ? reply : { text: '已写入。', hold: written.released };
    },
  });
  // Describes the file as it is on disk at the moment of the call, so it must run while the file
  // still exists.
  const attached = async (path: string) => {
    const { size, mtime } = statSync(join(app.workspace, path));
    return [
      {
        id: path,
        name: path,
        path,
        kind: 'spreadsheet' as const,
        size,
        sizeLabel: '',
        modifiedAt: mtime.toISOString(),
      },
    ];
  };
  const taskId = await start(app, '改写文件 yield.csv', 'full-access');
  await app.call('queueFollowUp', { taskId, prompt: '绘制产量图', attachments: await attached('yield.csv') });
  await app.call('queueFollowUp', { taskId, prompt: '再看旧表', attachments: await attached('old.csv') });
  // Deleted only after it has been attached, and while the first run is still held, so it is
  // certainly gone when its follow-up comes up.
  rmSync(join(app.workspace, 'old.csv'));
  // Request 1 follows the result of the write, so the new `yield.csv` is on disk before the first
  // run may end.
  await app.model.request(1);
  written.release();

  // The first follow-up has left the queue by then, so the entry at the head with a start error is
  // the one that needs `old.csv`.
  const { messages } = await app.waitForTask(taskId, ({ pendingMessages }) => pendingMessages?.[0]?.startError);
  expect(messages.map(({ content }) => content)).toContain('绘制产量图');
  // The original file has 11 bytes, `plot,yield` and a line break; the rewritten one has 6 more,
  // which makes 17. The message must show the size at the start of its run. The list may hold one
  // entry only, so the follow-up for `old.csv` has left no message.
  expect(messages.flatMap(({ attachments }) => attachments ?? [])).toMatchObject([{ path: 'yield.csv', size: 17 }]);
  await app.page.getByText('改写文件 yield.csv').first().click();
  await app.page
    .locator('.queued')
    .getByText(/old\.csv/)
    .waitFor();

  // A project that has been moved away gets no empty folder in its place.
  renameSync(app.workspace, `${app.workspace} 2`);
  await expect(app.call('startRun', { taskId, prompt: '你好' })).rejects.toThrow('项目文件夹不存在或不可读取');
  await expect(app.call('startTerminal', { taskId })).rejects.toThrow('项目文件夹不存在或不可读取');
  // Starting the app must not create the folder again at its old path either.
  await app.restart();
  expect(existsSync(app.workspace)).toBe(false);
});

test('every file that a run has overwritten before a quit can be taken back', async () => {
  const paths = times(40, 0).map((_, index) => `plot-${index}.csv`);
  const original = 'plot,yield\n'.repeat(2_000);
  const plan = calls(planActions(...paths));
  const overwrite = (path: string) =>
    call('write_workspace_file', { path, content: original.replaceAll('yield', '产量') });
  const app = await launchApp({
    files: Object.fromEntries(paths.map((path) => [path, original])),
    // With no results the model plans; with k results it overwrites file k − 1, so the files are
    // changed one after another in the order of `paths`.
    script: ({ toolResults }) => [plan, ...paths.map(overwrite)][toolResults.length] ?? '已写入。',
  });
  // A shell that ignores the hang-up keeps the services closing for a second.
  await app.call('runTerminalCommand', { taskId: (await app.call('createTask')).id, command: "trap '' HUP" });
  const taskId = await start(app, `改写这些文件：${paths.join('、')}`, 'full-access');
  // Request 8 comes after the plan and seven writes, so the quit falls in the middle of the work,
  // with most files still to do.
  await app.model.request(8);
  const beganAt = performance.now();
  await app.stop();
  expect(performance.now() - beganAt).toBeLessThan(5_000);

  await app.start();
  const { status, changes } = await app.task(taskId);
  const overwritten = paths.filter((path) => readFileSync(join(app.workspace, path), 'utf8') !== original);
  // Compares the recorded changes with the files that really differ on disk, in the same order. A
  // write without a record could not be taken back, and a record without a write would be wrong
  // too.
  expect([status, changes.map(({ path }) => path)]).toEqual(['interrupted', overwritten]);
  // Guards against an empty comparison, which would also pass if nothing had been written.
  expect(overwritten.length).toBeGreaterThan(3);
  await app.call('revertChanges', { taskId, changeIds: changes.map(({ id }) => id) });
  expect(paths.filter((path) => readFileSync(join(app.workspace, path), 'utf8') !== original)).toEqual([]);
});

test('after a kill the run starts again, and its finished write is not repeated', async () => {
  const app = await launchApp({
    script: ({ toolResults }) => (toolResults.length === 0 ? writeNote : { text: '…', hold: never }),
  });
  const taskId = await start(app, '把“第一版”写入文件 note.txt', 'full-access');
  // The second request is sent once the write has its result, so the kill comes after a finished
  // write. SIGKILL leaves the app no chance to save anything on its way out.
  await app.model.request(1);
  await app.stop('SIGKILL');

  const readBack = call('read_workspace_file', { path: 'note.txt' });
  // Set before the start, because the run resumes without a new `startRun`. A resumed run that
  // still has its write result goes on to read the file back; one that had lost it would be told
  // to write again.
  app.model.answerWith(({ toolResults }) => [writeNote, readBack][toolResults.length] ?? '已写入 note.txt。');
  await app.start();
  // The list of changes must match in length as well, so a second recorded change to `note.txt`
  // would fail here.
  expect(await app.waitForTask(taskId)).toMatchObject({
    status: 'completed',
    changes: [{ path: 'note.txt', operation: 'added' }],
  });
});
