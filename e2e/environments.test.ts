// Worktrees, git review and the terminal, used as a person uses them.

import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import type { EnvironmentMode } from '../contracts/task.ts';
import { call, calls, planActions, read, write } from '../main/agent/testing/test-engine.ts';
import {
  addOrigin,
  createRepository,
  fingerprints,
  git,
  isolateGit,
  writeFiles,
} from '../main/testing/git-repository.ts';
import type { Reply } from '../main/testing/model-service.ts';
import { temporaryFolder } from '../main/testing/temporary-folder.ts';
import { launchApp, type TestApp } from './harness/app.ts';
import { approve, button, conversation, sendPrompt, toast } from './harness/user.ts';

const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true });
const terminalOutput = (page: Page) => page.getByRole('region', { name: '终端输出' });
const printed = (page: Page, text: string | RegExp) => terminalOutput(page).getByText(text).first().waitFor();

beforeEach(isolateGit);

/** A project whose checkout has an edit, a new file, a link to outside data and an ignored file that is carried. */
async function launchWithDirtyCheckout(): Promise<{ app: TestApp; taskId: string; origin: string }> {
  // Assigned inside the before callback, so it holds the remote's path only once launchApp has
  // been awaited.
  let origin = '';
  const app = await launchApp({
    script: [],
    env: { QUILLFEN_EXECUTION_BACKEND: 'local-approved', SHELL: '/bin/bash', HOME: temporaryFolder() },
    before({ workspace }) {
      const files = {
        '.gitignore': '*.local\n',
        '.worktreeinclude': '*.local\n',
        '汇总.sh': 'echo 旧\n',
        '说明.md': '初稿\n',
      };
      origin = addOrigin(createRepository(files, workspace));
      // Written after the repository is created, so 说明.md counts as edited and the CSV file as
      // new, while key.local is ignored by git but matched by .worktreeinclude.
      writeFiles(workspace, { '说明.md': '二稿\n', '数据/产量 2026.csv': 'A,5.2\nB,6.1\n', 'key.local': '密钥' });
      symlinkSync('/mnt/遥感影像', join(workspace, '影像'));
    },
  });
  await app.page
    .getByRole('button', { name: /^新建任务/ })
    .first()
    .click();
  await app.page.locator('.blank').waitFor();
  // The click creates the task asynchronously, so its id can be read only once bootstrap lists it.
  await expect.poll(async () => (await app.call('bootstrap')).tasks).not.toEqual([]);
  return { app, origin, taskId: (await app.call('bootstrap')).tasks[0]?.id ?? '' };
}

/** The host may audit a draft and ask again, so the last reply stands. */
async function converse({ page, model }: TestApp, prompt: string, ...replies: Reply[]): Promise<void> {
  // Replies are taken from the front until one is left, which then answers every further request.
  // Without any replies the model sends an empty text.
  model.answerWith(() => (replies.length > 1 ? replies.shift() : replies[0]) ?? '');
  await sendPrompt(page, prompt);
}

const answered = (page: Page, text: string) =>
  page.locator('.answer[data-status="completed"]', { hasText: text }).waitFor();

/**
 * Returns only after the toast that reports the move, so callers can compare the files on both
 * sides at once.
 */
async function handOff(page: Page, command: '/local' | '/worktree'): Promise<void> {
  await sendPrompt(page, command);
  await button(page, '确认 Handoff').click();
  await toast(page, command === '/local' ? '已移到 Local' : '已返回关联 Worktree').waitFor();
}

async function typeCommand(page: Page, command: string): Promise<void> {
  // A command is typed only when the terminal reports that it is connected. Running it takes two
  // clicks, since each command typed here is also confirmed.
  await page.getByRole('status').filter({ hasText: '已连接' }).waitFor();
  await page.getByLabel('终端输入').fill(command);
  await button(page.locator('.terminal-input'), '运行').click();
  await button(page, '允许并运行').click();
}

test('work travels from a dirty checkout through a worktree to the remote, and every file survives', async () => {
  const { app, taskId, origin } = await launchWithDirtyCheckout();
  const { page, workspace } = app;
  await converse(app, '你好', '你好，请讲。');
  await answered(page, '请讲');
  const dirty = fingerprints(workspace);
  await handOff(page, '/worktree');
  const worktree = (await app.task(taskId)).workspacePath;
  // The worktree must match the checkout as it was before the move, and the empty status shows
  // that the checkout itself was left clean.
  expect([fingerprints(worktree), git(workspace, 'status', '--porcelain')]).toEqual([dirty, '']);

  // The agent edits and runs a script
  await converse(
    app,
    '修改文件 汇总.sh 并在终端运行命令',
    calls(planActions('汇总.sh', ['run_workspace_command', { kind: 'json-equals', path: 'code', expected: '0' }])),
    calls(write('汇总.sh', 'echo "小区数 $(cat 数据/产量*.csv | wc -l)" | tee 结果.txt\n')),
    calls(call('run_workspace_command', { command: 'sh 汇总.sh', purpose: '统计小区数' })),
    calls(read('汇总.sh'), read('结果.txt')),
    '脚本已运行，小区数为 2。',
  );
  await approve(page);
  await answered(page, '脚本已运行，小区数为 2。');
  // The CSV file has two lines, so wc counts 2. The result file belongs in the worktree alone;
  // finding it in the checkout would mean that the command ran in the wrong folder.
  expect([readFileSync(join(worktree, '结果.txt'), 'utf8'), existsSync(join(workspace, '结果.txt'))]).toEqual([
    '小区数 2\n',
    false,
  ]);

  // A review by the agent, which can only read
  await converse(
    app,
    '/review 留意引号',
    calls(call('inspect_git_changes', { scope: 'unstaged' })),
    calls(call('read_git_diff', { scope: 'unstaged', path: '汇总.sh' })),
    '未发现需要阻止合并的问题。',
  );
  await answered(page, '未发现需要阻止合并的问题');
  // The last message is the answer, so the one before it is the prompt that the command was turned
  // into.
  expect((await app.task(taskId)).messages.at(-2)?.content).toBe('审查 Git 未暂存更改：留意引号');
  expect(app.model.requests.at(-1)?.toolResults.at(-1)).toContain('-echo 旧');

  // A branch, with its upstream set in the terminal that the agent used
  await sendPrompt(page, '/worktree');
  await page.getByLabel('新分支名称').fill('试验');
  await button(page, '创建').click();
  await toast(page, '切换到新分支').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+Backquote');
  // The agent's output shows up here only if the user's panel opens the same terminal that the
  // agent ran its command in.
  await printed(page, '小区数 2');
  // The shell puts the exit code of the push in place of $?. The text 上游0 therefore comes from a
  // push that succeeded and cannot be matched by the typed command itself.
  await typeCommand(page, 'git push -qu origin HEAD; echo 上游$?');
  await printed(page, '上游0');

  // The user reviews, commits and pushes
  await sendPrompt(page, '/changes');
  await page.getByTitle('说明.md').first().click();
  await page.getByRole('region', { name: '说明.md 差异' }).locator('.added', { hasText: '+二稿' }).waitFor();
  await button(page, '全部暂存').click();
  // The five are 汇总.sh, 说明.md, the CSV file, the link 影像 and 结果.txt; key.local is ignored and
  // stays out.
  await toast(page, '已暂存 5 个文件').waitFor();
  await tab(page, '已暂存').click();
  await button(page, '提交').click();
  await page.getByLabel('提交说明').fill('统计小区数');
  await page.keyboard.press('Enter');
  await toast(page, '已创建提交').waitFor();
  // The push in the terminal already brought the branch to the remote, which leaves just the new
  // commit to send.
  await button(page, '推送 1').click();
  await button(page, '确认推送').click();
  await toast(page, '已推送 试验 → origin/试验').waitFor();
  expect(git(origin, 'log', '-1', '--format=%s', '试验')).toBe('统计小区数');

  // Both ways, and through the archive
  writeFiles(worktree, { '说明.md': '三稿\n', '图/分布.bin': new Uint8Array([0, 1, 255]) });
  symlinkSync('../数据', join(worktree, '图/来源'));
  const work = fingerprints(worktree);
  await handOff(page, '/local');
  // Moving to the checkout takes the branch along and removes the worktree's folder. The way back
  // below has to leave the checkout on main, with nothing changed and nothing ahead of the remote.
  expect([fingerprints(workspace), git(workspace, 'branch', '--show-current'), existsSync(worktree)]).toEqual([
    work,
    '试验',
    false,
  ]);
  await handOff(page, '/worktree');
  expect([fingerprints(worktree), git(workspace, 'status', '--porcelain', '--branch')]).toEqual([
    work,
    '## main...origin/main',
  ]);

  await sendPrompt(page, '/archive');
  await app.waitForTask(taskId, ({ archivedAt }) => archivedAt);
  expect(existsSync(worktree)).toBe(false);
  await expect(app.call('startTerminal', { taskId })).rejects.toThrow('该任务已归档');
  // Archiving removed the folder but not the duty to keep its work, so the project cannot be
  // dropped from the list while uncommitted changes wait to be restored.
  await expect(app.call('removeRecentWorkspace', workspace)).rejects.toThrow('Worktree 中还有未提交');
  expect((await app.call('setTaskArchived', taskId, false)).environment).toMatchObject({
    status: 'ready',
    branch: '试验',
  });
  expect(fingerprints(worktree)).toEqual(work);

  await app.call('deleteTask', taskId);
  const folders = ['worktrees', 'worktree-snapshots', 'terminal-sessions-v1'];
  // Deleting the task must clear its worktree, snapshots and terminal records. The folders
  // themselves have to remain, since readdirSync throws on a missing one.
  expect(folders.flatMap((name) => readdirSync(join(app.userData, name)))).toEqual([]);
});

test('a hand-off holds everything else off, and the start after a kill in the middle of it undoes it', async () => {
  const { app, taskId } = await launchWithDirtyCheckout();
  const { workspace } = app;
  app.model.answerWith(() => '你好，请讲。');
  const dirty = fingerprints(workspace);
  const other = (await app.call('createTask', '数据整理')).id;
  // Keeps another task of the same project busy, which has to block the hand-off. The catch is
  // attached at once because the command is cut short later, while nothing awaits it yet.
  const sleeping = app.call('runTerminalCommand', { taskId: other, command: 'sleep 600' }).catch(() => undefined);
  const handOffTo = (targetMode: EnvironmentMode) => app.call('handoffTaskEnvironment', { taskId, targetMode });
  // The refusal is turned into text for the poll to search, and is asked for again until the
  // command has started.
  await expect.poll(() => handOffTo('worktree').catch(String)).toContain('同一项目中的任务“数据整理”正在运行');
  await app.call('stopTerminal', other);
  await sleeping;
  const { workspacePath } = await handOffTo('worktree');
  await app.call('createWorktreeBranch', { taskId, branch: '试验' });

  // The hook holds the hand-off at its worst moment: the worktree is put aside, and the checkout has nothing yet.
  const gate = temporaryFolder();
  // The script deletes itself first, so checkouts made during the recovery run freely. The file
  // named held reports that the hook was reached, and the loop lasts as long as the gate folder
  // exists.
  const hook = `#!/bin/sh\nrm "$0"; touch ${gate}/held; while [ -d ${gate} ]; do sleep 0.1; done\n`;
  writeFileSync(join(workspace, '.git/hooks/post-checkout'), hook, { mode: 0o755 });
  const handoff = handOffTo('local').catch(() => 'killed');
  await expect.poll(() => readdirSync(gate), { timeout: 60_000 }).toEqual(['held']);
  // Both tasks are refused, because a hand-off touches the checkout that they share. A run of the
  // other task is the exception: it is accepted below, but has to wait in the queue.
  for (const request of [
    () => app.call('startRun', { taskId, prompt: '你好' }),
    () => app.call('runTerminalCommand', { taskId, command: 'pwd' }),
    () => app.call('runTerminalCommand', { taskId: other, command: 'pwd' }),
    () => app.call('commitGitChanges', { taskId, message: '提交' }),
    () => app.call('deleteTask', taskId),
  ]) {
    await expect(request()).rejects.toThrow('正在执行 Handoff');
  }
  expect((await app.call('startRun', { taskId: other, prompt: '你好' })).task.status).toBe('queued');
  await app.restart('SIGKILL');
  // The call must have been cut off by the kill. Any other value would mean that the hand-off
  // finished, and the recovery would not have been tested.
  expect(await handoff).toBe('killed');
  await app.page.getByText('上次退出时 Handoff 未完成，已恢复到之前的状态。').waitFor();
  expect((await app.task(taskId)).environment).toMatchObject({ status: 'ready', branch: '试验' });
  expect([fingerprints(workspacePath), git(workspace, 'status', '--porcelain', '--branch')]).toEqual([
    dirty,
    '## main...origin/main',
  ]);
  // The queued run survives the kill and has to end first, since a busy task in the same project
  // blocks a hand-off. That the next one succeeds shows that no lock was left behind.
  await app.waitForTask(other);
  await handOffTo('local');
  expect(fingerprints(workspace)).toEqual(dirty);
});

test('what exists only in a worktree is named before it goes, and an archived task always comes back', async () => {
  const { app, taskId } = await launchWithDirtyCheckout();
  const { page, workspace } = app;
  await app.call('handoffTaskEnvironment', { taskId, targetMode: 'worktree' });
  // The worktree holds changes that are on no branch, so leaving it for the checkout is refused
  // instead of losing them.
  await expect(app.call('configureTaskEnvironment', { taskId, mode: 'local' })).rejects.toThrow('未保存到分支的工作');

  // The folder is deleted by hand, and there is no snapshot
  await page.reload();
  const { workspacePath } = await app.task(taskId);
  await button(page, '更多任务操作').click();
  await page.getByRole('menuitem', { name: '删除' }).click();
  // The dialog has to list the new file by name. Cancelling keeps the task for the steps that
  // follow.
  await page.getByText('数据/产量 2026.csv').waitFor();
  await button(page, '取消').click();
  rmSync(workspacePath, { recursive: true });
  await expect(app.call('startRun', { taskId, prompt: '你好' })).rejects.toThrow('请归档后再恢复该任务，即可重建');
  await app.call('setTaskArchived', taskId, true);
  expect((await app.call('setTaskArchived', taskId, false)).environment.status).toBe('ready');
  // Without a snapshot only committed content can be rebuilt, so the text is 初稿 again and the edit
  // to 二稿 is gone with the folder.
  expect(readFileSync(join(workspacePath, '说明.md'), 'utf8')).toBe('初稿\n');

  await app.call('setTaskArchived', taskId, true);
  rmSync(join(workspace, '.git'), { recursive: true });
  // With the repository gone the worktree cannot be rebuilt, yet the call must not fail: the task
  // leaves the archive and carries the reason in its environment.
  const restored = await app.call('setTaskArchived', taskId, false);
  expect(restored.environment).toMatchObject({
    status: 'missing',
    error: expect.stringContaining('原 Git 仓库已移动'),
  });
  expect(restored.archivedAt).toBeUndefined();
});

test('the panel stages more files than one request takes, and discards only after asking', async () => {
  const { app } = await launchWithDirtyCheckout();
  const { page, workspace } = app;
  writeFiles(workspace, Object.fromEntries(Array.from({ length: 250 }, (_, plot) => [`小区/${plot}.csv`, ''])));
  // One line of 900,000 characters and 3,000 short ones, to go past what the panel shows: it stops
  // at 2,500 lines.
  writeFiles(workspace, { '说明.md': `${'坐标,'.repeat(300_000)}\n${'行\n'.repeat(3_000)}` });
  await sendPrompt(page, '/changes');
  await page.getByText('仅显示前 2500 行').waitFor();
  await expect.poll(() => page.locator('.git-diff .diff > span').count()).toBe(2_500);
  await button(page.locator('.git-files li', { hasText: '说明.md' }), '丢弃未暂存更改').click();
  await button(page, '确认丢弃').click();
  await toast(page, '已丢弃 1 个未暂存文件').waitFor();
  expect(readFileSync(join(workspace, '说明.md'), 'utf8')).toBe('初稿\n');

  await button(page, '全部暂存').click();
  await page.getByText('未暂存范围干净').waitFor();
  await tab(page, '已暂存').click();
  app.model.answerWith(() => '未发现需要阻止合并的问题。');
  await button(page, 'AI 只读审查').click();
  await conversation(page).getByText('审查 Git 已暂存更改').waitFor();
  await button(page, '全部取消暂存').click();
  // The 250 plot files, the CSV file under 数据 and the link 影像 make 252; 说明.md was discarded before
  // and no longer counts.
  await toast(page, '已取消暂存 252 个文件').waitFor();
});

test('the terminal takes input, stays at the end of a flood, and comes back after a restart', async () => {
  const { app, taskId } = await launchWithDirtyCheckout();
  const input = app.page.getByLabel('终端输入');
  await sendPrompt(app.page, '/terminal');
  // The first read takes the crop and the second an empty line. The parentheses run exit in a
  // subshell, which sets the exit code to 2 without closing the terminal's shell.
  await typeCommand(app.page, 'read crop; read enter; echo "作物：$crop"; (exit 2)');
  await app.page.getByRole('status').filter({ hasText: '运行中' }).waitFor();
  await expect(app.call('stageGitFiles', { taskId, paths: ['说明.md'] })).rejects.toThrow('仍有终端命令在运行');
  await input.fill('冬小麦');
  await input.press('Enter');
  // A program that says "press Enter to go on" gets an empty line.
  await expect.poll(() => input.inputValue()).toBe('');
  await input.press('Enter');
  await printed(app.page, '作物：冬小麦');
  await toast(app.page, '命令已结束，退出码 2').waitFor();

  // The sleep keeps the command running after its 200,000 lines, so the next command can start
  // only if Control+C really stops it.
  await typeCommand(app.page, 'seq 1 200000; sleep 600');
  await printed(app.page, '较早的终端输出已按本地显示上限折叠');
  await input.press('Control+c');
  // The sum is worked out by the shell, so 最后2 matches the output and not the typed command.
  await typeCommand(app.page, 'echo 最后$((1+1))');
  await printed(app.page, '最后2');
  // Distance in pixels between the visible part and the end of the output: with a height of 1,000,
  // scrolled by 600 in an area of 400, it is 0.
  const fromEnd = () =>
    terminalOutput(app.page).evaluate((area) => area.scrollHeight - area.scrollTop - area.clientHeight);
  await expect.poll(fromEnd).toBeLessThan(52);
  await app.page.getByRole('status').filter({ hasText: '已连接' }).waitFor();
  // The first press recalls the echo command, the second the seq command before it.
  await input.press('ArrowUp');
  await input.press('ArrowUp');
  expect(await input.inputValue()).toMatch(/^seq /);

  const { pid = 0 } = await app.call('inspectTerminal', taskId);
  await app.restart();
  // Signal 0 only asks whether the process exists. If no pid was reported, the default 0 addresses
  // the test's own process group, nothing is thrown and the check fails.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH');
  expect((await app.call('inspectTerminal', taskId)).output.slice(-300)).toContain('最后2');
});

test('a refresh stores what happened to the worktree outside, and a single command runs in it', async () => {
  const { app, taskId } = await launchWithDirtyCheckout();
  const { environment } = await app.call('configureTaskEnvironment', { taskId, mode: 'worktree' });
  const worktree = environment.worktreePath ?? '';
  // The branch is made by git itself, without the application's own branch request. The output of
  // pwd shows where the command ran, and its exit code 3 must come back unchanged.
  expect(await app.call('runCommand', 'git switch -qc 田间试验; pwd; exit 3', taskId)).toMatchObject({
    code: 3,
    stdout: expect.stringContaining(worktree),
  });
  expect((await app.call('refreshTaskEnvironment', taskId)).environment.branch).toBe('田间试验');
  rmSync(worktree, { recursive: true });
  await app.call('refreshTaskEnvironment', taskId);
  // Read from the task again, not from the answer to the refresh, to show that the new state was
  // stored.
  expect((await app.task(taskId)).environment.status).toBe('missing');
});
