// Shortcuts, slash commands and the composer's controls lead where they say, and nothing typed is lost on the way.

import { expect, test } from 'vitest';
import { calls, planActions } from '../main/agent/testing/test-engine.ts';
import { launchApp } from './harness/app.ts';
import { storeLongConversation } from './harness/long-conversation.ts';
import { button, promptBox, sendPrompt, toast } from './harness/user.ts';

/**
 * A reply held on this promise stays unfinished, so a run lasts until the test stops it.
 */
const never = new Promise(() => undefined);

test('what is typed outlasts pages and panels, and the caret comes back to it', async () => {
  const { page } = await launchApp();
  const { keyboard } = page;
  // Matches just while the text field has the focus, so it waits for the caret and does not place
  // it.
  const awaitCaret = () => page.locator('.composer > textarea:focus').waitFor();
  await awaitCaret();
  // A skill that mentions the word is listed above the command.
  await keyboard.type('/research');
  await page.getByRole('listbox', { name: '斜杠命令' }).getByText('内置').first().waitFor();
  await keyboard.press('Enter');
  await page.getByRole('heading', { name: '研究依据库' }).waitFor();
  await keyboard.press('Control+n');
  await awaitCaret();
  await keyboard.type('写到');

  await button(page, '目标').click();
  await page.getByLabel('持久目标').waitFor();
  await keyboard.press('Escape');
  await awaitCaret();
  await keyboard.type('一');
  await keyboard.press('Control+,');
  await page.locator('.settings').waitFor();
  await keyboard.press('Escape');
  await awaitCaret();
  await keyboard.type('半');
  // The three pieces 写到, 一 and 半 were typed without a click in between. They join in order only if
  // each return put the caret back at the end of the text.
  expect(await promptBox(page).inputValue()).toBe('写到一半');

  await keyboard.press('Control+Alt+n');
  await page.getByLabel('快速询问').fill('还没问完');
  await keyboard.press('Control+Alt+b');
  await keyboard.press('Control+`');
  await page.locator('.terminal-input input:focus').waitFor();
  await keyboard.press('Control+Alt+n');
  // The unsent question must still be there after the side panel was toggled and the terminal had
  // the caret.
  await expect.poll(() => page.getByLabel('快速询问').inputValue()).toBe('还没问完');

  await button(page, '资料库').click();
  await keyboard.press('Control+g');
  await page.getByRole('option', { name: '东北黑土' }).click();
  await page.locator('.task-title', { hasText: '东北黑土' }).waitFor();
  await keyboard.press('Control+f');
  await promptBox(page).click();
  // The press comes from the composer this time, and the focus has to move from there to the
  // search field.
  await keyboard.press('Control+f');
  await page.locator('.find input:focus').waitFor();
  await keyboard.press('Escape');
  expect(await promptBox(page).inputValue()).toBe('写到一半');
});

test('a link that is refused while the window opens is still reported', async () => {
  const { page } = await launchApp({ setup: { argv: ['quillfen://nowhere'] } });
  await page.getByRole('alertdialog', { name: '无法打开 Quillfen 链接' }).waitFor();
});

test('a compaction is stopped, made and undone, and a goal is paused and cleared', async () => {
  const app = await launchApp({ script: [{ text: '', hold: never }] });
  await storeLongConversation(app, '长对话', 8);
  const { page, model } = app;
  await sendPrompt(page, '/compact');
  // Waits until the model has the request, so that there is a running compaction to stop.
  await model.request(0);
  await button(page, '停止压缩').click();
  await toast(page, '上下文压缩已取消').waitFor();
  model.answerWith(() => '已核对各处理的碳储量，全量还田提高耕层有机碳。'.repeat(4));
  await button(page, '建立摘要检查点').click();
  await page.getByText('10 条已压缩').waitFor();
  await button(page, '恢复完整上下文').click();
  await page.getByText('尚未建立').waitFor();

  await button(page, '目标').click();
  await page.getByLabel('持久目标').fill('完成碳储量报告');
  await page.getByRole('button', { name: /^保存/ }).click();
  await page.locator('.toast', { hasText: '保存' }).waitFor();
  await button(page, '首页').click();
  await button(page, '暂停目标').click();
  await page.getByText('已暂停的目标').waitFor();
  await button(page, '清除目标').click();
  await page.getByLabel('当前持久目标').waitFor({ state: 'detached' });
});

test('a sub-task is stopped and run again on a card that keeps its place', async () => {
  const tasks = ['甲', '乙'].map((role) => ({ role, objective: `核对${role}地块`, expectedOutput: '摘要' }));
  const delegation = [
    calls(planActions(['delegate_parallel_tasks', { kind: 'execution-kind', expected: 'compute' }])),
    { toolCalls: [{ name: 'delegate_parallel_tasks', arguments: { tasks } }] },
  ];
  // A request that offers the delegation tool is taken for the parent's. Its count of tool results
  // picks the reply: 0 plans, 1 delegates, 2 or more gives the final text. Other requests are the
  // sub-tasks', and they hang.
  const { page, model } = await launchApp({
    script: ({ toolNames, toolResults }) =>
      toolNames.includes('delegate_parallel_tasks')
        ? (delegation[toolResults.length] ?? '已核对。')
        : { text: '', hold: never },
  });
  await sendPrompt(page, '请委派两个子任务并行协作，核对项目中的地块');
  // Counted from zero: requests 0 and 1 are the parent's, so number 3 means that both sub-tasks
  // have started.
  await model.request(3);
  await page.getByText('2 个智能体正在并行核验').waitFor();
  const roles = () => page.locator('.sub-task .fold-line > b').allTextContents();
  const order = await roles();
  await button(page, '停止这个协作子任务').last().click();
  // The reply already held for the other sub-task is not affected and keeps hanging, so the one
  // completed card is the one that was run again.
  model.answerWith(() => '已核对。');
  await button(page, '重新运行这个协作子任务').click();
  await page.locator('.sub-task[data-status="completed"]').waitFor();
  expect(await roles()).toEqual(order);
});
