// The conversation and the composer, used as a person uses them.

import { existsSync, readFileSync, renameSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { NEW_TASK_TITLE } from '../contracts/task.ts';
import { planActions } from '../main/agent/testing/test-engine.ts';
import { createGate, type Reply } from '../main/testing/model-service.ts';
import { launchApp } from './harness/app.ts';
import { sampleAnswer, storeLongConversation } from './harness/long-conversation.ts';
import { approve, button, conversation, promptBox, sendPrompt, toast } from './harness/user.ts';

const call = (name: string, args: Record<string, unknown>): Reply => ({ toolCalls: [{ name, arguments: args }] });
const never = new Promise(() => undefined);

const shown = (page: Page, text: string) => conversation(page).getByText(text).first().waitFor();
/**
 * Waits for the completed state too, so text that is still streaming in does not count.
 */
const answered = (page: Page, text: string) =>
  page.locator('.answer[data-status="completed"]', { hasText: text }).waitFor();
const queuedPrompts = (page: Page) => page.locator('.queue .queued b').allTextContents();
/**
 * Gives 0 at the very end: a height of 2000 with 600 visible, scrolled to 1400, leaves 0. Callers
 * accept anything under 2, as scrollTop can be a fraction.
 */
const distanceFromEnd = (page: Page) =>
  conversation(page).evaluate(({ scrollHeight, clientHeight, scrollTop }) => scrollHeight - clientHeight - scrollTop);

test('a whole conversation, and all of it again after a restart', async () => {
  const app = await launchApp({ script: [], files: { '小区.csv': 'plot,yield\nA,5.2\n' } });
  const { page, model } = app;
  // The host may audit a draft and ask again, so the last reply stands until the next scene.
  const play = (...replies: Reply[]) =>
    model.answerWith(() => (replies.length > 1 ? replies.shift() : replies[0]) ?? '');

  // A prompt with a file, and a write that has to be approved
  await page
    .getByRole('button', { name: /^新建任务/ })
    .first()
    .click();
  await page.locator('.blank').waitFor();
  await button(page, '帮我批准').click();
  await page.getByRole('menuitemradio', { name: /^请求批准/ }).click();
  app.answerNextDialog([join(app.workspace, '小区.csv')]);
  await page.getByRole('button', { name: '添加文件等内容' }).click();
  await page.getByRole('menuitem', { name: '添加附件' }).click();
  await button(page, '移除附件 小区.csv').waitFor();
  // Holds back the write call, so that the approval appears while the user is in the middle of
  // typing.
  const typing = createGate();
  play(
    call('read_workspace_file', { path: '小区.csv' }),
    { toolCalls: [planActions('摘要.md')] },
    {
      toolCalls: [{ name: 'write_workspace_file', arguments: { path: '摘要.md', content: '产量 5.2' } }],
      hold: typing.released,
    },
    call('read_workspace_file', { path: '摘要.md' }),
    '**结果：**已写入摘要，取样深度 0~20 cm 与 20~40 cm。',
  );
  await sendPrompt(page, '把“产量 5.2”写入文件 摘要.md');
  await page.locator('.timeline li[data-status="completed"]', { hasText: '小区.csv' }).first().waitFor();
  await promptBox(page).fill('写到一半');
  typing.release();
  await button(page, '批准并继续').waitFor();
  await page.keyboard.type('的话 ');
  await page.keyboard.press('Enter');
  // The dialog opened in mid-sentence. The keys typed after that, among them a space and Enter,
  // must neither reach the prompt nor press the approve button, so the file does not exist yet.
  expect([await promptBox(page).inputValue(), existsSync(join(app.workspace, '摘要.md'))]).toEqual(['写到一半', false]);
  await approve(page);
  // The tildes must survive as text. Some Markdown dialects read a pair of single tildes as
  // strikethrough, and the match would then fail.
  await answered(page, '0~20 cm 与 20~40 cm');
  expect(readFileSync(join(app.workspace, '摘要.md'), 'utf8')).toBe('产量 5.2');
  // By the CommonMark rules, ** after punctuation and directly before a letter does not close bold
  // text, so this answer is bold only if the app treats the case specially.
  expect(await page.locator('.answer strong').textContent()).toBe('结果：');

  // A question card in plan mode, and steering of the run that it resumes
  await button(page, '计划').click();
  const options = [
    { label: '小麦', description: '冬小麦' },
    { label: '玉米', description: '夏玉米' },
  ];
  // Keeps the resumed run at its file listing until the new instruction has been given; the next
  // request then has to carry it.
  const steering = createGate();
  play(
    call('request_user_input', {
      title: '选择作物',
      questions: [{ id: 'crop', header: '作物', question: '哪种？', options }],
    }),
    { toolCalls: [{ name: 'list_workspace_files', arguments: {} }], hold: steering.released },
    '按玉米安排，设四次重复。',
  );
  await sendPrompt(page, '帮我规划下一步');
  await page.getByRole('button', { name: '夏玉米' }).click();
  await button(page, '提交并继续').click();
  await shown(page, '已用于恢复本轮计划');
  await sendPrompt(page, '改成四次重复');
  await button(page, '调整方向').click();
  await shown(page, '改成四次重复');
  steering.release();
  await answered(page, '设四次重复');
  expect(model.requests.at(-1)?.lastUserText).toContain('改成四次重复');
  await expect.poll(() => distanceFromEnd(page)).toBeLessThan(2);

  // Stop, retry, and a follow-up that waits for the retried run
  await button(page, '执行').click();
  const retried = createGate();
  // Taken before the prompt is sent: the current count is the index of the next request, here the
  // one that hangs.
  const stoppedRequest = model.request(model.requests.length);
  // One reply for each run: the first hangs until it is stopped, the retry waits at the gate, and
  // the last answers the queued message.
  play({ text: '', hold: never }, { text: '这次说完了。', hold: retried.released }, '不客气。');
  await sendPrompt(page, '你好');
  await stoppedRequest;
  await page.locator('.composer .run:enabled').waitFor();
  await promptBox(page).press('Escape');
  await shown(page, '生成已停止。');
  await button(page, '重新运行').click();
  await sendPrompt(page, '谢谢');
  await toast(page, '已加入待发送').waitFor();
  await button(page, '待发送消息操作').click();
  await page.getByRole('menuitem', { name: '启用队列模式' }).click();
  await page.getByText('当前轮结束后自动发送').waitFor();
  retried.release();
  await answered(page, '不客气。');

  // Finding a word, with the caret staying in the field
  await page.keyboard.press('Control+f');
  await page.getByPlaceholder('在当前任务中查找').waitFor();
  await page.keyboard.type('夏至');
  await page.getByText('0 处').waitFor();
  await page.getByPlaceholder('在当前任务中查找').fill('设四');
  await page.getByText('1 处').waitFor();
  await page.keyboard.type('次重复');
  // The hit is marked with the CSS highlight API, not with elements. The registry entry is a set
  // of ranges, and the first one turned into a string is the marked text.
  const highlighted = `String([...(CSS.highlights.get('find-match') ?? [])][0])`;
  await expect.poll(() => page.evaluate(highlighted)).toBe('设四次重复');

  const before = await conversation(page).textContent();
  await app.restart();
  // The restart brings a new window, so app.page is read again here instead of the page taken at
  // the start.
  await expect.poll(() => conversation(app.page).textContent()).toBe(before);
});

test('what is typed stays, and a closed approval is found again in the conversation', async () => {
  const script = '# 读取\nyields = [5.2, 6.1]\nprint(sum(yields))\n';
  const app = await launchApp({ script: [], files: { '小区.csv': 'plot,yield\nA,5.2\n' } });
  const { page, model } = app;
  const taskRow = (name: string) => page.locator('.sidebar .task-row', { hasText: name });

  // A start that is refused for a file that has gone, and a visit to another page with half a prompt
  await page
    .getByRole('button', { name: /^新建任务/ })
    .first()
    .click();
  app.answerNextDialog([join(app.workspace, '小区.csv')]);
  await page.getByRole('button', { name: '添加文件等内容' }).click();
  await page.getByRole('menuitem', { name: '添加附件' }).click();
  await button(page, '移除附件 小区.csv').waitFor();
  // The attachment still points at the old name, so the run fails at its start and the prompt has
  // to come back to the composer.
  renameSync(join(app.workspace, '小区.csv'), join(app.workspace, '产量.csv'));
  await sendPrompt(page, '汇总各小区的产量');
  await shown(page, '运行失败');
  await expect.poll(() => promptBox(page).inputValue()).toBe('汇总各小区的产量');
  await button(page, '移除附件 小区.csv').click();
  await button(page, '计划').click();
  await button(page, '执行').click();
  await button(page, '图像').first().click();
  await page.getByLabel('描述要创建的图像').fill('土壤剖面');
  await button(page, '创建图像任务').click();
  // The image task has a draft of its own; going back to the first task must bring back that
  // task's draft, not this one.
  await expect.poll(() => promptBox(page).inputValue()).toBe('请创建图像：土壤剖面');
  await taskRow(NEW_TASK_TITLE).click();
  await expect.poll(() => promptBox(page).inputValue()).toBe('汇总各小区的产量');

  // An approval whose dialog is closed
  const replies: Reply[] = [
    { toolCalls: [planActions('汇总.py')] },
    call('write_workspace_file', { path: '汇总.py', content: script }),
    call('read_workspace_file', { path: '汇总.py' }),
    '已写入 汇总.py。',
  ];
  // Hands out the replies in order and then repeats the last one, so an extra request still gets
  // an answer.
  model.answerWith(() => (replies.length > 1 ? replies.shift() : replies[0]) ?? '');
  await button(page, '帮我批准').click();
  await page.getByRole('menuitemradio', { name: /^请求批准/ }).click();
  await sendPrompt(page, '把汇总脚本写入文件 汇总.py');
  await button(page, '暂时关闭审批窗口').click();
  await page.locator('.timeline li[data-status="waiting"]').waitFor();
  expect(await page.locator('.work .writing, .timeline .spinner').count()).toBe(0);
  await button(page, '等待你的批准').click();
  // Compares the full text, so the leading # line and the final line break must be shown as they
  // are, not rendered.
  expect(await page.getByRole('dialog').locator('figure', { hasText: '文件内容' }).locator('pre').textContent()).toBe(
    script,
  );
  await approve(page);
  await answered(page, '已写入');
});

test('while one task compacts its context, others are stopped and written to, and then it is stopped too', async () => {
  const app = await launchApp({ script: [] });
  await storeLongConversation(app, '长对话', 12);
  const taskId = (await app.call('bootstrap')).tasks.find(({ title }) => title === '长对话')?.id ?? '';
  const preferences = { autoCompact: true, contextBudgetTokens: 14_000 };
  await app.call('updateTaskPreferences', { taskId, preferences });
  const { page, model } = app;
  // Only the third prompt gets an answer. Everything else hangs, the compaction included, which
  // keeps the long task busy while the others are used.
  model.answerWith(({ lastUserText }) => (lastUserText.includes('第三') ? '不客气。' : { text: '', hold: never }));
  const startTask = async (prompt: string) => {
    await page
      .getByRole('button', { name: /^新建任务/ })
      .first()
      .click();
    await page.locator('.blank').waitFor();
    await sendPrompt(page, prompt);
  };
  // The preferences were set by a direct call, so the page is loaded again before the meter is
  // read; with this budget it has to show the danger state.
  await page.reload();
  await page.locator('.sidebar .task-row', { hasText: '长对话' }).click();
  await page.locator('.context-meter.danger').waitFor();

  await sendPrompt(page, '接着比较');
  await shown(page, '正在先压缩较早的对话');
  expect((await model.request(0)).lastUserText).toContain('<context-to-compact>');
  await startTask('你好');
  // Request 0 is still held, so request 1 shows that another task can run during a compaction.
  await model.request(1);
  await button(page, '停止').click();
  await shown(page, '生成已停止。');
  await startTask('你好，这是第三个');
  await answered(page, '不客气。');

  await page.locator('.sidebar .task-row', { hasText: '长对话' }).click();
  await button(page, '停止').click();
  // The prompt was waiting for the compaction and had not been sent on, so it returns to the
  // composer and the task is completed again, not failed.
  await expect.poll(() => promptBox(page).inputValue()).toBe('接着比较');
  expect((await app.task(taskId)).status).toBe('completed');
});

test('the queue is reordered by hand and by key, edited, and sent on after a stop', async () => {
  const app = await launchApp({
    script: [
      { text: '', hold: never },
      { text: '', hold: never },
    ],
  });
  const { page } = app;
  await sendPrompt(page, '你好');
  await app.model.request(0);
  for (const prompt of ['甲', '乙', '丙']) await sendPrompt(page, prompt);
  const queueIsFree = () => page.locator('.queue button:enabled', { hasText: '调整方向' }).first().waitFor();
  // Reads the order from the app's own state, not from the page, which may already show a move
  // that is not stored.
  const storedOrder = async () => {
    await queueIsFree();
    return (await app.call('bootstrap')).tasks
      .flatMap((task) => task.pendingMessages ?? [])
      .map(({ prompt }) => prompt);
  };
  await expect.poll(storedOrder).toEqual(['甲', '乙', '丙']);

  await button(page, '拖动调整“甲”的顺序').hover();
  await page.mouse.down();
  const lastRow = await page.locator('.queue .queued').last().boundingBox();
  // Moves in five steps, so the page sees a drag in progress, and ends 40 pixels below the top of
  // the last row. The rows already change places before the button is released; the stored order
  // is checked after it.
  await page.mouse.move(lastRow?.x ?? 0, (lastRow?.y ?? 0) + 40, { steps: 5 });
  await expect.poll(() => queuedPrompts(page)).toEqual(['乙', '丙', '甲']);
  await page.mouse.up();
  await expect.poll(storedOrder).toEqual(['乙', '丙', '甲']);
  await queueIsFree();
  await button(page, '拖动调整“丙”的顺序').press('Alt+ArrowUp');
  await expect.poll(() => queuedPrompts(page)).toEqual(['丙', '乙', '甲']);

  await button(page, '待发送消息操作').first().click();
  await page.getByRole('menuitem', { name: '编辑消息' }).click();
  await page.keyboard.type('改');
  await page.keyboard.press('Control+Enter');
  // The menu edited the first entry, 丙, into 丙改. Index 2 is now 甲, so 丙改 and 乙 remain.
  await button(page, '从待发送队列删除').nth(2).click();
  await expect.poll(storedOrder).toEqual(['丙改', '乙']);

  await button(page, '停止').click();
  // The last entry is sent, not the first: 乙 goes out in request 1 and 丙改 stays in the queue.
  await button(page, '继续发送').last().click();
  expect((await app.model.request(1)).lastUserText).toContain('乙');
  await expect.poll(() => queuedPrompts(page)).toEqual(['丙改']);
});

test('a mention attaches a project file, and the model menu and its slider set the effort', async () => {
  const { page } = await launchApp({ script: [], files: { '数据/容重.csv': 'a\n1\n' } });
  await promptBox(page).fill('核对@容重');
  await page.getByRole('option', { name: '容重.csv' }).waitFor();
  // Enter takes the listed file and does not send. The typed 容重 is replaced by the full path in
  // brackets and a space.
  await promptBox(page).press('Enter');
  await button(page, '移除附件 容重.csv').waitFor();
  expect(await promptBox(page).inputValue()).toBe('核对@[数据/容重.csv] ');

  await sendPrompt(page, '/model');
  await page.getByRole('menuitem', { name: '推理强度' }).hover();
  await page.getByRole('menuitemradio', { name: '高', exact: true }).click();
  await button(page, '推理强度：高').waitFor();
  await page.locator('.composer .model').click();
  await page.getByRole('menuitem', { name: '高级' }).click();
  await page.getByRole('slider', { name: '智能强度' }).press('ArrowRight');
  await button(page, '推理强度：极高').waitFor();
});

test('a long conversation follows its end until the user leaves it, by wheel or by rail', async () => {
  const answer = createGate();
  const app = await launchApp({ script: [{ text: sampleAnswer(31), hold: answer.released }] });
  await storeLongConversation(app, '长对话', 30);
  const { page } = app;
  await page.locator('.stream[aria-busy="false"]').waitFor();
  await expect.poll(() => distanceFromEnd(page)).toBeLessThan(2);
  // One table for each stored turn, so all 30 must be drawn once the stream is no longer busy.
  expect(await page.locator('.answer table').count()).toBe(30);

  await page.getByRole('scrollbar', { name: '对话缩略轨道' }).press('Home');
  await expect.poll(() => conversation(page).evaluate(({ scrollTop }) => scrollTop)).toBe(0);
  await page.locator('.overview > .popover', { hasText: '比较第 1 组' }).waitFor();

  await sendPrompt(page, '你好');
  await app.model.request(0);
  // Sending a prompt returns to the end, even from the very top where the rail had left the view.
  await expect.poll(() => distanceFromEnd(page)).toBeLessThan(2);
  await conversation(page).hover();
  await page.mouse.wheel(0, -300);
  // After a wheel move of 300 pixels the view must stay where it is: over 280 from the end now,
  // and over 500 when the answer has grown below it. Following the end would bring the distance
  // back under 2.
  await expect.poll(() => distanceFromEnd(page)).toBeGreaterThan(280);
  answer.release();
  await answered(page, '第 31 轮');
  expect(await distanceFromEnd(page)).toBeGreaterThan(500);
});
