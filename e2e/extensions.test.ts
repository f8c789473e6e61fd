// MCP servers, packs, plugins, skills and project instructions, from the window to the model's request.

import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isTerminalStatus } from '../contracts/task.ts';
import { call, calls, planActions } from '../main/agent/testing/test-engine.ts';
import { dynamicToolName } from '../main/extensions/mcp.ts';
import {
  isAlive,
  readTool,
  realServerProgram,
  scriptedServer,
  writeTool,
} from '../main/extensions/testing/test-servers.ts';
import { skillText } from '../main/extensions/testing/test-skills.ts';
import type { Reply } from '../main/testing/model-service.ts';
import { temporaryFolder } from '../main/testing/temporary-folder.ts';
import { launchApp, type TestApp } from './harness/app.ts';
import { approve, button, promptBox, sendPrompt, toast } from './harness/user.ts';

/**
 * Gives two model turns: first a plan whose success check is that `ok` in the tool's JSON result
 * equals true, then the planned call itself. The arguments go in unchanged, so the caller decides
 * what the tool does.
 */
const plannedCall = (tool: string, args: Record<string, unknown>) => [
  calls(planActions([tool, { kind: 'json-equals', path: 'ok', expected: 'true' }])),
  calls(call(tool, args)),
];

/** The model plays `replies` and then repeats `answer`, however often an audit sends it back. */
function script(app: TestApp, replies: Reply[], answer = '好的。'): void {
  // Replies are shifted out of the caller's own array, so one array can't serve two scripts. An
  // empty array gives `answer` from the first request on.
  app.model.answerWith(() => replies.shift() ?? answer);
}

/** Sends a prompt in the shown task and waits for the end of that run. */
async function run(app: TestApp, prompt: string, decide?: () => Promise<void>) {
  // This snapshot is taken before the prompt goes out; its message count is the baseline for the
  // wait below.
  const [task] = (await app.call('bootstrap')).tasks;
  if (!task) throw new Error('There is no task.');
  await sendPrompt(app.page, prompt);
  // The approval question comes up during the run, so the decision has to be made after sending
  // and before waiting for the end. Without `decide`, a run that asks would hang until the wait
  // times out.
  await decide?.();
  // A task that has run before still carries its old terminal status. Without the check for new
  // messages, the second run of a test would return at once with the result of the first.
  return app.waitForTask(
    task.id,
    ({ messages, status }) => messages.length > task.messages.length && isTerminalStatus(status),
  );
}

async function useCommand({ page }: TestApp, command: string): Promise<void> {
  await promptBox(page).fill(command);
  // Enter should pick the suggested command, so the list has to be open first.
  await page.getByRole('option').first().waitFor();
  await promptBox(page).press('Enter');
}

const lastRequest = (app: TestApp) => app.model.requests.at(-1);

test('a real file server: added in the window, its writes approved or refused, used again after a kill', async () => {
  // An empty script is still a script: `launchApp` makes the scripted service the active provider,
  // and each run sets its own replies later through `script`.
  const app = await launchApp({ script: [] });
  const { page } = app;
  const shared = temporaryFolder();
  await useCommand(app, '/mcp');
  await button(page, '添加服务').click();
  await page.getByLabel('服务名称').fill('文件');
  await page.getByLabel('启动命令').fill(process.execPath);
  // Each line becomes one argument, here the server's program and the folder that it serves.
  await page.getByLabel('参数（每行一项）').fill(`${realServerProgram('filesystem')}\n${shared}`);
  await page.getByLabel('启动超时').fill('60000');
  await page.getByLabel('工具白名单').fill('write_file, read_text_file, search_files');
  // A bare name without "=" must be refused. The form keeps its other fields, so this one alone is
  // filled in again before the second save.
  await page.getByLabel('环境变量').fill('TOKEN');
  await button(page, '保存服务').click();
  await page.getByText('“TOKEN”应使用 KEY=VALUE 格式').waitFor();
  await page.getByLabel('环境变量').fill('TOKEN=top-secret');
  await button(page, '保存服务').click();
  await button(page, '连接并刷新').click();
  // Three tools because the list of allowed tools above names three, whatever else the server
  // offers.
  await page.getByText('STDIO · 3 项工具').waitFor();
  expect(await page.getByText('输入/输出均由宿主契约校验').count()).toBe(3);
  // The variable's value must not stand in the stored settings as plain text.
  expect(readFileSync(join(app.userData, 'mcp-servers-v1.json'), 'utf8')).not.toContain('top-secret');
  await page.keyboard.press('Escape');

  // The id is part of the tool names that the model calls; the pid is kept for the kill further
  // down.
  const [server] = await app.call('listMcpServers');
  if (!server?.pid) throw new Error('The file server is not running.');
  const { id, pid } = server;
  const write = (name: string) =>
    plannedCall(dynamicToolName(id, 'write_file'), { path: join(shared, name), content: '亩产' });
  script(app, write('a.txt'), '已写入 a.txt。');
  const approved = await run(app, '用文件服务写入 a.txt', () => approve(page));
  expect(approved.messages.at(-1)).toMatchObject({ status: 'completed', content: '已写入 a.txt。' });
  expect(readFileSync(join(shared, 'a.txt'), 'utf8')).toBe('亩产');

  script(app, write('b.txt'), '你拒绝了写入，b.txt 未创建。');
  const refused = await run(app, '再写入 b.txt', () => page.getByRole('button', { name: /^拒绝/ }).last().click());
  expect(refused.status).toBe('completed');
  // The refusal goes back to the model as a tool result, so the run completes with an answer
  // instead of failing.
  expect(lastRequest(app)?.toolResults.join()).toContain('用户拒绝 MCP 工具：文件 / write_file');
  expect(existsSync(join(shared, 'b.txt'))).toBe(false);

  // The server gets no chance to say goodbye. Once the host has noticed, the next run calls a tool
  // of the dead server, and the read can succeed only if the host starts it again.
  process.kill(pid, 'SIGKILL');
  await expect.poll(async () => (await app.call('listMcpServers'))[0]?.status).toBe('disconnected');
  script(app, [calls(call(dynamicToolName(id, 'read_text_file'), { path: join(shared, 'a.txt') }))], '内容是“亩产”。');
  expect((await run(app, '读一下 a.txt')).messages.at(-1)?.content).toBe('内容是“亩产”。');
  expect(lastRequest(app)?.toolResults.at(-1)).toContain('亩产');
});

test('packs, a plugin with its service and skill, and project rules reach the runs and outlive a restart', async () => {
  const app = await launchApp({ script: [] });
  const { command, args } = scriptedServer('lab', { tools: [readTool] });
  const plugin = temporaryFolder({
    '.codex-plugin/plugin.json': JSON.stringify({
      name: 'field-kit',
      version: '1.0.0',
      description: '田间工具',
      skills: 'skills',
    }),
    '.mcp.json': JSON.stringify({ mcpServers: { lab: { command, args } } }),
    'skills/notes/SKILL.md': skillText('field-notes', '# 田间记录\n每条记录都写明小区编号。'),
    'skills/notes/references/codes.md': '小区编号从东向西排列。',
  });
  // Reads `app.page` at each call, because the restart below replaces the page and a locator made
  // earlier would belong to the closed window.
  const entry = (name: string) => app.page.getByRole('article', { name, exact: true });

  await button(app.page, '自定义').click();
  for (const pack of ['工作区知识检索', '地理坐标工具']) {
    await button(entry(pack), '启用插件').click();
    await entry(pack).getByText('工具已接入智能体').waitFor();
  }
  // The answer has to be queued before the click: a dialog that finds the queue empty gets an
  // empty selection.
  app.answerNextDialog([plugin]);
  await button(app.page, '从文件夹安装').click();
  await button(entry('field-kit'), '启用').click();
  await button(entry('field-kit'), '已连接').waitFor();
  await button(app.page.getByLabel('Customize'), '技能').click();
  await app.page.getByRole('switch', { name: '停用本地代码审查' }).click();
  app.answerNextDialog([temporaryFolder({ 'SKILL.md': skillText('sampling', '# 采样\n先去除地表残茬。') })]);
  await button(app.page, '安装技能').click();
  await app.page.getByText('先去除地表残茬。').waitFor();
  // Of 26 skills, the local code review was just switched off. The 26 include the plugin's
  // `field-notes` and the installed `sampling`.
  await app.page.getByText('25/26 已启用').waitFor();

  // What follows reads the state back from disk: packs, plugin, skills and the switched-off review
  // must all have been stored.
  await app.restart();
  await useCommand(app, '/init');
  await toast(app.page, 'AGENTS.md').waitFor();
  await useCommand(app, '$field');
  await expect.poll(() => promptBox(app.page).inputValue()).toBe('$field-notes ');
  script(app, [calls(call('read_skill_reference', { skill: 'field-notes', path: 'codes.md' }))]);
  // Names one enabled and one disabled skill. The text of the first must reach the model, while
  // the second must add nothing, even though the user asked for it.
  await run(app, '$field-notes $code-review 请读取 codes.md 里的小区编号');
  const request = lastRequest(app);
  expect(request?.system).toContain('Do not invent citations');
  expect(request?.lastUserText).toContain('每条记录都写明小区编号。');
  expect(request?.lastUserText).not.toContain('<skill name="code-review"');
  expect(request?.toolResults.join()).toContain('小区编号从东向西排列。');
  // Server tools are told by their prefix. The plugin's server declares one tool; the others come
  // with the two packs.
  expect(request?.toolNames.filter((name) => name.startsWith('mcp_'))).toHaveLength(8);

  await useCommand(app, '/goal');
  await app.page.getByRole('tab', { name: '项目指令' }).click();
  await app.page.getByText('已加载 1 个指令源').waitFor();
  await button(app.page, '返回任务').click();
  await useCommand(app, '/skills');
  await app.page.getByText('25/26 已启用').waitFor();
  await button(app.page.getByLabel('Customize'), '插件').click();
  await button(entry('field-kit'), '移除').click();
  await button(entry('field-kit'), '确认移除').click();
  await entry('field-kit').waitFor({ state: 'detached' });
  expect((await app.call('listMcpServers')).map(({ name }) => name)).toEqual(['工作区知识检索', '地理坐标工具']);
  // Counts all listed skills, not the enabled ones: 26 less the plugin's `field-notes` leaves 25,
  // with the code review still among them though it is off.
  expect(await app.call('listSkills')).toHaveLength(25);

  const elsewhere = await app.call('createTask');
  app.answerNextDialog([temporaryFolder()]);
  const { workspacePath } = (await app.call('chooseWorkspace')) ?? {};
  await app.call('moveTaskToWorkspace', { taskId: elsewhere.id, workspacePath: workspacePath ?? '' });
  await app.call('startRun', { taskId: elsewhere.id, prompt: '列出项目里的文件' });
  await app.waitForTask(elsewhere.id);
  // Fewer than the 8 above: the plugin is gone, and this task works in another, empty folder.
  expect(lastRequest(app)?.toolNames.filter((name) => name.startsWith('mcp_'))).toHaveLength(2);
});

test('mute, crashing, flooding and schema-breaking servers stop neither the run nor the window', async () => {
  const app = await launchApp({ script: [] });
  const callLog = join(temporaryFolder(), 'calls');
  // This pattern backtracks exponentially: on 64 letters "a" followed by "!", a plain regex engine
  // would try an astronomical number of splits and block its process.
  const hostile = { ...readTool, name: 'match', inputSchema: { properties: { text: { pattern: '^(a+)+$' } } } };
  // The short timeout keeps a server that never answers from holding up the test.
  await app.call('saveMcpServer', { ...scriptedServer('哑', { mute: true }), startupTimeoutMs: 1_000 });
  await app.call('saveMcpServer', scriptedServer('洪', { flood: 'x\n' }));
  const crashing = await app.call('saveMcpServer', scriptedServer('崩', { crashAtStart: '坏了' }));
  // `type: 7` is not valid JSON Schema. A tool with such a schema must not cost its server the
  // connection, as the last status below shows.
  const tools = [writeTool, hostile, { name: 'odd', inputSchema: { type: 7 } }];
  const { id } = await app.call('saveMcpServer', scriptedServer('怪', { tools, callLog }));

  script(app, [calls(call(dynamicToolName(id, 'match'), { text: `${'a'.repeat(64)}!` }))], '这个工具无法使用。');
  expect((await run(app, '用匹配工具检查 a.txt')).status).toBe('completed');
  expect(lastRequest(app)?.toolResults.join()).toContain('已在发送到外部服务前拒绝');
  // In the order of saving: the mute server, the flooding one, the one that crashes at start, and
  // the one with broken schemas.
  expect((await app.call('listMcpServers')).map(({ status }) => status)).toEqual([
    'failed',
    'connected',
    'failed',
    'connected',
  ]);

  const dyingWrite = () => plannedCall(dynamicToolName(id, 'change'), { crash: true });
  // Four replies: plan and write, then the same again, as from a model that retries after the
  // server died during the call.
  script(app, [...dyingWrite(), ...dyingWrite()]);
  expect((await run(app, '把 a.txt 交给实验室', () => approve(app.page))).status).toBe('failed');
  // A single line proves that the second write never reached the server, since the first may
  // already have taken effect. `match` is missing too, so that call was stopped before sending.
  expect(readFileSync(callLog, 'utf8')).toBe('change\n');

  // The same failing server, so far tolerated, now ends the run with an error because it is marked
  // as required.
  await app.call('saveMcpServer', { id: crashing.id, required: true });
  expect((await run(app, '再检查一次 a.txt')).lastError?.message).toContain('必需 MCP 服务“崩”启动失败');
});

test('a run goes on after a refusal, and a server started by npx ends with its connection and with the application', async () => {
  const app = await launchApp({ script: [] });
  const pidFile = join(temporaryFolder(), 'pid');
  const { args = [], ...server } = scriptedServer('实验室', { tools: [readTool], staysAlive: true, pidFile });
  // `npx -c` takes one command string, so the server becomes a descendant of npx and not the
  // host's direct child. Ending npx alone would not be enough.
  const command = [process.execPath, ...args].join(' ');
  const { id } = await app.call('saveMcpServer', { ...server, command: 'npx', args: ['-c', command] });
  script(app, [calls(call(dynamicToolName(id, 'look'), { refusal: '没有这块地' }))], '实验室没有这块地的记录。');
  expect((await run(app, '用实验室的工具检查 a.txt')).messages.at(-1)?.content).toBe('实验室没有这块地的记录。');
  expect(lastRequest(app)?.toolResults.at(-1)).toContain('没有这块地');

  const pids = [Number(readFileSync(pidFile, 'utf8'))];
  await app.call('restartMcpServer', id);
  // The new server has overwritten the file with its own pid, so the list now holds the old
  // process and the new one, in that order.
  pids.push(Number(readFileSync(pidFile, 'utf8')));
  await expect.poll(() => pids.map(isAlive)).toEqual([false, true]);
  // An orderly quit, which must take the remaining server with it.
  await app.stop();
  await expect.poll(() => pids.map(isAlive)).toEqual([false, false]);
});

test('with a damaged file of servers the application starts, runs go on, and the page tells why', async () => {
  const app = await launchApp({ script: [] });
  const file = join(app.userData, 'mcp-servers-v1.json');
  // Written while the application runs, and read at the restart.
  writeFileSync(file, '{"version":2}');
  await app.restart();
  script(app, []);
  expect((await run(app, '列出项目里的文件')).status).toBe('completed');
  await useCommand(app, '/mcp');
  await app.page.getByText(`MCP 配置版本不受支持。（${file}）`).waitFor();
  // The unreadable settings must stay as they were, not be replaced by an empty list.
  expect(readFileSync(file, 'utf8')).toBe('{"version":2}');
});
