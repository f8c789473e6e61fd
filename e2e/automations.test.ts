// Unattended runs under a test clock, and the agent's own management of them, in the real window.

import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, rmdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type AutomationInput, type AutomationRun, isFinishedRun } from '../contracts/automations.ts';
import { call, calls, planActions, read, write } from '../main/agent/testing/test-engine.ts';
import { createRepository, isolateGit } from '../main/testing/git-repository.ts';
import { createGate, type Reply } from '../main/testing/model-service.ts';
import { temporaryFolder } from '../main/testing/temporary-folder.ts';
import { type LaunchOptions, launchApp, type TestApp } from './harness/app.ts';
import { PATIENCE } from './harness/attach.ts';
import { approve, button, conversation, sendPrompt, toast } from './harness/user.ts';

/** 7 January 2030 is a Monday. */
const january = (day: number, time: string) =>
  new Date(`2030-01-${String(day).padStart(2, '0')}T${time}+08:00`).toISOString();

/**
 * Starts the app with its time taken from a file outside its own folders. The file survives a
 * stop, so a test can move time while the app is closed as well as while it runs.
 */
async function launchWithClock(options: LaunchOptions) {
  const clockFile = join(temporaryFolder(), 'now');
  function setClock(time: string): void {
    // Written beside the clock file and then renamed over it, so the app cannot read a
    // half-written time.
    writeFileSync(`${clockFile}.next`, time);
    renameSync(`${clockFile}.next`, clockFile);
  }
  // The file has to exist before the launch. 08:00 is one hour before the first due time of the
  // schedule in `daily`, so nothing is due at the start.
  setClock(january(7, '08:00'));
  return { app: await launchApp({ ...options, setup: { clockFile } }), setClock };
}

/**
 * Saves a daily automation, first due at 09:00 on 7 January. `fields` is spread last and replaces
 * whole values: `projects: []` leaves no project at all instead of adding none to the default one.
 */
function daily(app: TestApp, fields: Partial<AutomationInput> = {}) {
  return app.call('saveAutomation', {
    name: '巡检',
    prompt: '你好',
    destination: 'new-task',
    projects: [{ path: app.workspace }],
    schedule: { type: 'rrule', startsAt: january(7, '09:00'), rrule: 'FREQ=DAILY', timezone: 'Asia/Shanghai' },
    ...fields,
  });
}

/** The runs of the newest automation, once there are so many and all have ended. */
function finishedRuns(app: TestApp, count: number): Promise<AutomationRun[]> {
  // A failed expectation makes `waitFor` try again. Both the number and the state must fit: for a
  // count of 2, a finished and a running run give [true, false] and the wait goes on, and a third
  // run would keep it from succeeding. The newest run comes first.
  return vi.waitFor(async () => {
    const runs = (await app.call('listAutomations'))[0]?.runs ?? [];
    expect(runs.map(isFinishedRun)).toEqual(Array(count).fill(true));
    return runs;
  }, PATIENCE);
}

/**
 * Puts a recording class in place of the page's Notification and returns a reader of what was
 * recorded, each entry as "title|body". The recorder lives in the window, so a reload or restart
 * discards it and it must be installed afterwards.
 */
async function watchNotifications({ page }: TestApp): Promise<() => Promise<string[]>> {
  // The closing 0 makes the result of the evaluation a plain number instead of the class.
  await page.evaluate(`window.notices = []; window.Notification = class {
    constructor(title, { body }) { notices.push(title + '|' + body); }
  }; 0`);
  return () => page.evaluate('notices');
}

test('a weekly report comes due, is written, notified, read and reverted; a late plan is refused', async () => {
  const { app, setClock } = await launchWithClock({ script: [], files: { 'plots.csv': 'plot,ph\nA,6.5\n' } });
  const { page, model } = app;
  const report = join(app.workspace, 'report.md');
  const notices = await watchNotifications(app);
  await button(page, '定时任务').first().click();
  await button(page, '新建任务').last().click();
  await page.getByLabel('名称').fill('土壤周报');
  await page.getByLabel('每次运行的完整指令').fill('读取 plots.csv，把小结写入 report.md');
  await page.getByLabel('无人值守权限').selectOption('workspace-write');
  await page.getByLabel('计划类型').selectOption('weekly');
  await page.getByLabel('开始时间与执行时刻').fill('2030-01-07T09:00');
  await page.getByLabel('IANA 时区').fill('Asia/Shanghai');
  await button(page, '保存自动化').click();
  // The shown due time proves that the automation was saved before the clock is moved.
  await page.getByText('2030/1/7 09:00:00').waitFor();

  // Kept in a variable because both runs attempt the same write: the first after planning it, the
  // second after a plan that comes too late.
  const writeReport = calls(write('report.md', '# 周报\n\n地块 A 的 pH 为 6.5。\n'));
  // The plan comes before the reading and the writing, which is the order that lets an unattended
  // write through.
  model.enqueue(calls(planActions('report.md')), calls(read('plots.csv')), writeReport, calls(read('report.md')));
  model.answerWith(() => '小结已写入 report.md。');
  // Moved once the replies are queued, since the run that comes due starts asking the model.
  setClock(january(7, '09:00'));
  const [run] = await finishedRuns(app, 1);
  expect(run).toMatchObject({ status: 'completed', scheduledFor: january(7, '09:00') });
  expect(readFileSync(report, 'utf8')).toContain('6.5');
  // The instruction to plan all writes first is part of what the model is sent, not of the prompt
  // typed above.
  expect((await model.request()).lastUserText).toContain('先调用 plan_execution 列出全部写入');
  await expect.poll(notices).toEqual(['自动化已完成 · 土壤周报|小结已写入 report.md。']);

  await page.locator('.automation-rows .row', { has: page.locator('.badge') }).click();
  // Opening the row marks the run as read, which reaches the stored run a little later, hence the
  // poll.
  await expect.poll(async () => (await finishedRuns(app, 1))[0]?.readAt).toBeDefined();
  await button(page, '打开任务').click();
  await conversation(page).getByText('小结已写入').waitFor();
  const { id: taskId, changes } = await app.task(run?.taskId ?? '');
  // The run created the report, so reverting its changes removes the file. This also clears the
  // way for the second half, where a report left over would hide whether the write was refused.
  await app.call('revertChanges', { taskId, changeIds: changes.map(({ id }) => id) });
  expect(existsSync(report)).toBe(false);

  // The same steps, but reading comes before the plan. The plan is then late and the write is
  // refused.
  model.enqueue(calls(read('plots.csv')), calls(planActions('report.md')), writeReport);
  model.answerWith(() => '需要关注：写入被拒绝，本周没有生成小结。');
  // The next Monday, seven days after the first run.
  setClock(january(14, '09:00'));
  const [late] = await finishedRuns(app, 2);
  expect(existsSync(report)).toBe(false);
  // Nobody is there to answer an unattended run, so the write is refused outright and no approval
  // is left waiting.
  expect((await app.task(late?.taskId ?? '')).approvals).toEqual([]);
});

test('three days closed give one run, and a missing folder fails it without being created', async () => {
  const { app, setClock } = await launchWithClock({ script: () => '未发现重要变化。' });
  const project = join(app.home, 'disk');
  mkdirSync(project);
  await daily(app, { projects: [{ path: project }] });
  await app.stop();
  // Due times on 7, 8, 9 and 10 January at 09:00 have passed by now. They give a single run, dated
  // to the first of them, and the next one is due on 11 January.
  setClock(january(10, '12:00'));
  await app.start();
  expect(await finishedRuns(app, 1)).toMatchObject([{ status: 'completed', scheduledFor: january(7, '09:00') }]);
  expect((await app.call('listAutomations'))[0]?.nextRunAt).toBe(january(11, '09:00'));

  // Installed after the restart, which brought a new page, and after the first run has ended, so
  // the list holds the failure alone.
  const notices = await watchNotifications(app);
  // `rmdirSync` accepts only an empty folder, so this also fails if the first run left something
  // behind.
  rmdirSync(project);
  setClock(january(11, '09:00'));
  await expect.poll(notices).toEqual([`自动化需要关注 · 巡检|项目文件夹不存在或不可读取：${project}`]);
  expect(existsSync(project)).toBe(false);
});

test('a worktree project runs in a worktree of its own, unless it is no repository', async () => {
  const repository = temporaryFolder();
  // A worktree needs a commit to check out. Name, address and signing are given on the command
  // line, so the commit does not depend on the Git settings of the computer. The text is split at
  // spaces below, so no argument may contain one.
  const commit =
    '-c user.name=Test -c user.email=test@example.com -c commit.gpgsign=false commit --allow-empty -m start';
  for (const command of ['init --quiet', commit]) execFileSync('git', command.split(' '), { cwd: repository });
  const { app } = await launchWithClock({ script: () => '未发现重要变化。' });
  // Both projects ask for a worktree, but only the first is a repository.
  const projects = [repository, app.workspace].map((path) => ({ path, environment: 'worktree' as const }));
  await app.call('runAutomationNow', (await daily(app, { projects })).id);
  const tasks = await Promise.all((await finishedRuns(app, 2)).map(({ taskId }) => app.task(taskId ?? '')));
  // Newest first, so the order is the reverse of `projects`: the plain folder, which fell back to
  // running locally, stands before the repository.
  expect(tasks).toMatchObject([
    { status: 'completed', environment: { mode: 'local' } },
    { status: 'completed', environment: { mode: 'worktree', sourceWorkspacePath: repository } },
  ]);
});

test('a task at work is skipped, and a run that a quit cut off is settled at the next start', async () => {
  // Each reply waits on a gate of its own that nothing opens, so the run stays at work until the
  // app is restarted.
  const { app } = await launchWithClock({ script: () => ({ text: '好的。', hold: createGate().released }) });
  const { id: taskId } = await app.call('createTask');
  const { id } = await daily(app, { destination: 'existing-task', taskId, projects: [] });
  await app.call('runAutomationNow', id);
  // The model must have been asked before the second start, so that the task is certainly busy by
  // then.
  await app.model.request();
  // The second start is recorded as skipped and does not wait for the first to end.
  expect((await app.call('runAutomationNow', id))[0]?.runs).toMatchObject([
    { status: 'skipped' },
    { status: 'running' },
  ]);
  await expect(app.call('deleteAutomation', id)).rejects.toThrow('自动化仍有运行中的任务');
  await expect(app.call('installUpdate')).rejects.toThrow('仍有任务或终端命令正在运行');

  await app.restart();
  // The skipped run counts as finished too, so there are two. The one cut off is the older and
  // stands second.
  const [, cutOff] = await finishedRuns(app, 2);
  expect(cutOff).toMatchObject({ status: 'failed', error: '应用退出前自动化运行未形成可续跑检查点。' });
});

test('checks that return to one task outlast its context budget', async () => {
  // 12 characters repeated 200 times make 2,400 for each answer, or 21,600 after nine runs,
  // besides the prompts and whatever else each request carries.
  const answer = '各个地块都没有重要变化。'.repeat(200);
  const { app } = await launchWithClock({
    // A request that offers no tools is the one for the summary, and it gets a short text so that
    // compacting really shrinks the task.
    script: ({ toolNames }) => (toolNames.length > 0 ? answer : '此前均无变化。'),
  });
  const { id: taskId } = await app.call('createTask');
  await app.call('updateTaskPreferences', { taskId, preferences: { autoCompact: true, contextBudgetTokens: 32_000 } });
  const { id } = await daily(app, {
    destination: 'existing-task',
    taskId,
    prompt: '检查田间试验的随机区组设计与土壤养分施肥记录',
  });
  // Each run is awaited before the next starts, because a run on a busy task would be skipped. The
  // first entry is the newest run, so every round checks its own error.
  for (let count = 1; count <= 9; count++) {
    await app.call('runAutomationNow', id);
    expect((await finishedRuns(app, count))[0]?.error).toBeUndefined();
  }
  // Without this, the test would also pass if the budget had simply never been reached.
  expect((await app.task(taskId)).contextSummary?.trigger).toBe('automatic');
});

test('the text of a matching skill counts when a task is compacted before its run', async () => {
  // The body is 9 characters repeated 1,200 times, 10,800 in all. That equals the six answers
  // below together, at 1,800 each, so leaving the skill out of the count would matter.
  const skill = `---\nname: plot-check\ndescription: 地块巡检\n---\n${'逐个地块核对记录。'.repeat(1_200)}`;
  const { app } = await launchWithClock({
    script: ({ toolNames }) => (toolNames.length > 0 ? '各个地块都没有重要变化。'.repeat(150) : '此前均无变化。'),
    files: { '.quillfen/skills/plot-check/SKILL.md': skill },
  });
  const { id: taskId } = await app.call('createTask');
  await app.call('updateTaskPreferences', { taskId, preferences: { autoCompact: true, contextBudgetTokens: 32_000 } });
  // The prompt names the skill with `$plot-check`, so its text belongs to each of these runs.
  const { id } = await daily(app, { destination: 'existing-task', taskId, prompt: '按 $plot-check 检查项目里的记录' });
  for (let count = 1; count <= 6; count++) {
    await app.call('runAutomationNow', id);
    expect((await finishedRuns(app, count))[0]?.error).toBeUndefined();
  }
  expect((await app.task(taskId)).contextSummary?.trigger).toBe('automatic');
});

test('in conversation the agent creates, moves, pauses and deletes an automation', async () => {
  const { app } = await launchWithClock({ script: [] });
  const { page, model } = app;
  const automation = async () => (await app.call('listAutomations'))[0];
  // Plays one exchange: the replies are queued before the prompt is sent, then the change is
  // approved, and the final answer marks the end. Each exchange must raise an approval, so a
  // change that went through without asking would leave `approve` with nothing to confirm.
  async function ask(prompt: string, answer: string, ...steps: Reply[]): Promise<void> {
    model.enqueue(...steps);
    model.answerWith(() => answer);
    await sendPrompt(page, prompt);
    await approve(page);
    await conversation(page).getByText(answer, { exact: true }).waitFor();
  }
  // `runAt` carries no offset and is read in `timezone`: 09:00 in Shanghai is 01:00 UTC, which is
  // what `january` yields.
  const once = (runAt: string) => {
    return {
      name: '墒情检查',
      prompt: '检查墒情',
      destination: 'new-task',
      scheduleType: 'once',
      runAt,
      timezone: 'Asia/Shanghai',
    };
  };
  const list = calls(call('list_automations'));
  await page
    .getByRole('button', { name: /^新建任务/ })
    .first()
    .click();
  await conversation(page).getByText('开题报告').first().waitFor({ state: 'detached' });

  await ask(
    '建一个定时任务，明天九点检查墒情',
    '已创建墒情检查。',
    calls(call('create_or_update_automation', once('2030-01-08T09:00'))),
  );
  // The call named no project, so the automation took the one of the conversation.
  expect(await automation()).toMatchObject({ nextRunAt: january(8, '09:00'), projects: [{ path: app.workspace }] });
  const id = (await automation())?.id;
  await ask(
    '把这个定时任务改到后天',
    '已改到后天。',
    // A request that refers back counts as complex, and its changes must be planned.
    calls(planActions(['create_or_update_automation', { kind: 'json-equals', path: 'status', expected: 'active' }])),
    list,
    calls(call('create_or_update_automation', { id, ...once('2030-01-09T09:00') })),
  );
  // Passing the `id` changes the existing automation. A second one would show at the deletion
  // below, which would then leave one behind.
  expect((await automation())?.nextRunAt).toBe(january(9, '09:00'));
  await ask('暂停墒情检查定时任务', '已暂停墒情检查。', calls(call('set_automation_status', { id, action: 'pause' })));
  expect((await automation())?.status).toBe('paused');
  await ask('删除墒情检查定时任务', '已删除墒情检查。', calls(call('delete_automation', { id })));
  expect(await automation()).toBeUndefined();
});

test('a run opens from its automation though its project is not listed; a deleted task says so', async () => {
  const { app } = await launchWithClock({ script: () => '未发现重要变化。' });
  const { page } = app;
  const project = join(app.home, 'disk');
  mkdirSync(project);
  const { id } = await daily(app, { projects: [{ path: project }] });
  // Goes back to the centre each time. The first button belongs to the newest run, so after
  // another run it opens the new task.
  const openResult = async () => {
    await button(page, '定时任务').first().click();
    await page.locator('.automation-rows .row').click();
    await button(page, '打开任务').first().click();
  };
  await app.call('runAutomationNow', id);
  await finishedRuns(app, 1);
  await page.locator('.sidebar').getByText('disk', { exact: true }).waitFor();
  await openResult();
  await conversation(page).getByText('未发现重要变化。').waitFor();

  // Taking the project off the list leaves the automation and its run in place, but the run's task
  // counts as deleted afterwards.
  await app.call('removeRecentWorkspace', project);
  await page.reload();
  await openResult();
  await toast(page, '该任务已删除。').waitFor();
  // The automation still works: its next run makes a new task, and the folder returns to the
  // sidebar.
  await app.call('runAutomationNow', id);
  await finishedRuns(app, 2);
  await openResult();
  await conversation(page).getByText('未发现重要变化。').waitFor();
  await page.locator('.sidebar').getByText('disk', { exact: true }).waitFor();
});

test('an automation made in a worktree belongs to the project', async () => {
  isolateGit();
  const { app } = await launchWithClock({
    script: [
      calls(
        call('create_or_update_automation', {
          name: '墒情检查',
          prompt: '检查墒情',
          destination: 'new-task',
          scheduleType: 'once',
          runAt: '2030-01-08T09:00',
          timezone: 'Asia/Shanghai',
        }),
      ),
      '已创建墒情检查。',
    ],
    // The project folder has to be a repository before the task can be given a worktree.
    before: ({ workspace }) => void createRepository({ 'plots.csv': 'plot\n' }, workspace),
  });
  const { id: taskId } = await app.call('createTask');
  await app.call('configureTaskEnvironment', { taskId, mode: 'worktree' });
  await app.call('startRun', { taskId, prompt: '建一个定时任务，明天九点检查墒情' });
  // The run stops at the approval for creating the automation, and goes on once that is answered.
  const { approvals } = await app.waitForTask(taskId, ({ status }) => status === 'waiting_approval');
  await app.call('resolveApproval', { approvalId: approvals[0]?.id ?? '', approved: true });
  // Shows that the task really worked in another folder. Otherwise the next check would prove
  // nothing.
  expect((await app.waitForTask(taskId)).workspacePath).not.toBe(app.workspace);
  expect(await app.call('listAutomations')).toMatchObject([{ projects: [{ path: app.workspace }] }]);
});

test('an automation whose task is archived or deleted says so, and is not resumed', async () => {
  const { app, setClock } = await launchWithClock({ script: () => '未发现重要变化。' });
  const { page } = app;
  const { id: taskId } = await app.call('createTask', '墒情');
  const { id } = await daily(app, { destination: 'existing-task', taskId, projects: [] });
  await app.call('runAutomationNow', id);
  await finishedRuns(app, 1);
  await page.reload();
  // Installed after the reload, which would have discarded it, and after the manual run, whose
  // notice is not wanted in the list.
  const notices = await watchNotifications(app);
  const openCentre = () => button(page, '定时任务').first().click();
  await openCentre();
  await button(page, '打开任务').click();
  await expect.poll(async () => (await finishedRuns(app, 1))[0]?.readAt).toBeDefined();

  await button(page, '更多任务操作').click();
  await page.getByRole('menuitem', { name: '归档聊天' }).click();
  await toast(page, '恢复之前，自动化“巡检”无法运行').waitFor();
  await openCentre();
  await page.locator('.automation-detail').getByText('目标任务已归档').waitFor();
  // The automation is still active, so it comes due for an archived task. The run fails with a
  // notice and does not bring the task back.
  setClock(january(7, '09:00'));
  await expect.poll(notices).toEqual(['自动化需要关注 · 巡检|目标任务不存在、已归档或不是主任务。']);
  await button(page, '暂停').click();
  await button(page, '恢复').click();
  await toast(page, '目标任务已归档或删除。').waitFor();
  // The refused resumption leaves the automation paused.
  expect(await app.call('listAutomations')).toMatchObject([{ status: 'paused' }]);

  // Once the task is out of the archive, the same button works.
  await app.call('setTaskArchived', taskId, false);
  await button(page, '恢复').click();
  await toast(page, '自动化已恢复').waitFor();
  await button(page, '打开任务').last().click();
  await button(page, '更多任务操作').click();
  await page.getByRole('menuitem', { name: '删除聊天' }).click();
  // The warning appears before the deletion is confirmed, while the user can still turn back.
  await page.getByText('删除后，自动化“巡检”将无法运行。').waitFor();
  await button(page, '永久删除').click();
  await toast(page, '任务已删除').waitFor();
  await openCentre();
  await page.locator('.automation-detail').getByText('目标任务已删除').waitFor();
});

test('the centre pauses, edits and deletes an automation', async () => {
  // No replies are scripted, because the clock stays at 08:00 and nothing comes due.
  const { app } = await launchWithClock({});
  const { page } = app;
  await daily(app);
  await button(page, '定时任务').first().click();
  await button(page, '暂停').click();
  await toast(page, '自动化已暂停').waitFor();
  await button(page, '编辑').click();
  await page.getByLabel('名称').fill('每日巡检');
  // The answer must be in place before the click that opens the dialog.
  app.answerNextDialog([app.home]);
  await button(page, '添加项目').click();
  // The second switch appears with the added project. Saving earlier could miss it.
  await page.getByRole('switch').nth(1).waitFor();
  await button(page, '保存自动化').click();
  await page.getByText('每天 · 09:00 · 2 个项目').waitFor();
  // Editing changes the name and the projects but does not resume a paused automation.
  expect(await app.call('listAutomations')).toMatchObject([{ name: '每日巡检', status: 'paused' }]);
  await button(page, '删除').click();
  await button(page, '确认删除').click();
  await page.getByText('还没有自动化').waitFor();
});
