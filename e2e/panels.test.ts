// The panels beside the conversation, used as a person uses them.

import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { planActions } from '../main/agent/testing/test-engine.ts';
import type { Reply } from '../main/testing/model-service.ts';
import { fixture } from '../main/workspace/fixtures/documents.ts';
import { launchApp, type TestApp } from './harness/app.ts';
import { button, promptBox, sendPrompt, toast } from './harness/user.ts';

/**
 * Makes a reply with a single tool call, so a script of several runs them one round after the
 * other.
 */
const call = (name: string, args: Record<string, unknown>): Reply => ({ toolCalls: [{ name, arguments: args }] });
const pane = (page: Page) => page.getByRole('complementary', { name: '右侧工作区' });
/**
 * Picks the visible panel among the pane's direct children, so a hidden one that is still in the
 * document does not match.
 */
const shownPanel = (page: Page) => pane(page).locator('> .tool-panel:visible');
const shown = (within: Locator, text: string | RegExp) => within.getByText(text).first().waitFor();
const tab = (within: Locator, name: string) => within.getByRole('tab', { name, exact: true });
/**
 * A hidden element has no box. Zeros in its place let a poll try again where reading from null
 * would throw.
 */
const sizeOf = async (locator: Locator) => (await locator.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };

async function startTask(app: TestApp): Promise<void> {
  await app.look(1200, 820);
  await promptBox(app.page).waitFor();
  await app.page.keyboard.press('Control+n');
  await app.page.locator('.blank').waitFor();
}

async function chooseFromTabMenu(page: Page, item: string): Promise<void> {
  await button(page, '标签页与面板操作').click();
  await page.getByRole('menuitem', { name: item }).click();
}

/** Leaves the pointer pressed. */
async function dragBy(page: Page, handleName: string, right: number, down: number): Promise<void> {
  // The grip is taken in its middle. The caller releases the pointer itself, which lets it look at
  // the sizes while the drag still lasts.
  const { x, y, width, height } = await sizeOf(page.getByRole('separator', { name: handleName }));
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2 + right, y + height / 2 + down, { steps: 3 });
}

const paragraphs = (count: number) => Array.from({ length: count }, (_, at) => `第 ${at + 1} 段：小区按随机区组排列。`);
/**
 * Holds what a Markdown reader can easily get wrong: a lone asterisk, a tag inside code, a comment
 * in a code block that looks like a heading, and a heading marked by underlining. The outline must
 * come to three entries. The 1,200 paragraphs put the last heading far below the first screen, so
 * that jumping to it has something to show.
 */
const report = [
  '# 产量报告',
  '相关系数为 0.72*，工具标记 `<quillfen_actions>` 只是引文。',
  '```r\n# 注释不是标题\nlm(yield ~ n)\n```',
  '方法\n---',
  ...paragraphs(1_200),
  '## 结论',
  ...paragraphs(40),
].join('\n\n');

test('a run writes two files: one is kept and read, the other taken back', async () => {
  const app = await launchApp({
    script: [
      { toolCalls: [planActions('报告.md', '产量.csv')] },
      call('write_workspace_file', { path: '报告.md', content: report }),
      call('write_workspace_file', { path: '产量.csv', content: 'plot,yield\nA,5.2\n' }),
      call('read_workspace_file', { path: '报告.md' }),
      call('read_workspace_file', { path: '产量.csv' }),
      ...Array.from({ length: 4 }, () => '已写入 报告.md 和 产量.csv。'),
    ],
  });
  const { page } = app;
  await startTask(app);
  await sendPrompt(page, '把结果写入文件 报告.md 和 产量.csv');
  await page.locator('.answer[data-status="completed"]').waitFor();

  await page.getByRole('button', { name: /^变更审查 · / }).click();
  const kept = pane(page).getByRole('article', { name: '报告.md' });
  const reverted = pane(page).getByRole('article', { name: '产量.csv' });
  await button(kept, '查看差异').click();
  await shown(kept.locator('.diff .added'), '+# 产量报告');
  await button(reverted, '查看差异').click();
  expect(await pane(page).locator('.diff .added').allTextContents()).toContain('+A,5.2');
  // Opening the second difference has to close the first.
  expect(await kept.locator('.diff').count()).toBe(0);
  await button(kept, '保留').click();
  await shown(kept, '已保留');

  // A file that was edited since is not overwritten
  const table = join(app.workspace, '产量.csv');
  // Kept as bytes, so that the file can later be put back exactly as the run wrote it.
  const written = readFileSync(table);
  writeFileSync(table, '手工改过');
  await button(reverted, '撤销').click();
  await button(page, '校验并撤销').click();
  await shown(reverted, '存在冲突');
  expect(readFileSync(table, 'utf8')).toBe('手工改过');
  writeFileSync(table, written);
  // The confirmation is still on offer after the conflict. It goes through once the file again
  // holds what the run wrote.
  await button(page, '校验并撤销').click();
  await shown(reverted, '已撤销');
  // For a file that the run created, taking the change back means deleting it. The one that was
  // kept is not touched.
  expect([existsSync(table), existsSync(join(app.workspace, '报告.md'))]).toEqual([false, true]);

  await page.getByRole('button', { name: /^成果预览 · / }).click();
  await shown(pane(page), '真实任务成果');
  await page.keyboard.press('Control+Alt+b');
  await pane(page)
    .getByRole('button', { name: /检查本地运行轨迹/ })
    .click();
  await shown(pane(page), /^最近检查点 #\d+/);
  await page.keyboard.press('Control+j');
  // The drawer offers the same view of results as the pane, so it has to show the same heading.
  await tab(page.locator('.tool-drawer'), '成果').click();
  await shown(page.locator('.tool-drawer'), '真实任务成果');
  await page.keyboard.press('Control+j');

  await page
    .locator('.task .deliverable', { hasText: '报告.md' })
    .getByRole('button', { name: /^打开/ })
    .first()
    .click();
  const reader = page.getByRole('dialog', { name: '报告.md Markdown 阅读器' });
  await shown(reader, '相关系数为 0.72*，工具标记');
  await expect
    .poll(() => reader.locator('.reader-outline .row').allTextContents())
    .toEqual(['产量报告', '方法', '结论']);
  await button(reader, '结论').click();
  // Entries are numbered from 0, so the third heading has the number 2. The distance is taken from
  // the reader's own top edge, and polled because scrolling may last several frames.
  const distanceFromTop = async () =>
    Math.abs((await sizeOf(reader.locator('[data-outline="2"]'))).y - (await sizeOf(reader.getByRole('article'))).y);
  await expect.poll(distanceFromTop).toBeLessThan(20);
  await page.keyboard.press('Escape');
  await reader.waitFor({ state: 'detached' });
});

test('files are previewed, found by their content and opened again with their tab', async () => {
  // Long enough to need shortening in the list, with an ending that tells it from similar files.
  const longName = `黄淮海平原${'冬小麦品种比较试验'.repeat(6)}_田间布置.csv`;
  const feature = { type: 'Feature', properties: { 处理: 'N1' }, geometry: { type: 'Point', coordinates: [116, 35] } };
  const app = await launchApp({
    files: {
      '资料/trial.docx': fixture('trial.docx'),
      '资料/trial.xlsx': fixture('trial.xlsx'),
      '资料/printed.pdf': fixture('printed.pdf'),
      '资料/scan.png': fixture('scan.png'),
      '资料/小区.geojson': JSON.stringify({ type: 'FeatureCollection', features: [feature, feature] }),
      '资料/高程.tif': new Uint8Array([73, 73, 42, 0, 0, 0, 0, 0]),
      '笔记.txt': '第一行\n砂姜黑土的容重\n',
      [longName]: '地块,产量\n',
    },
  });
  const { page } = app;
  await startTask(app);
  await page.keyboard.press('Control+Alt+b');
  await chooseFromTabMenu(page, '打开文件');
  const files = shownPanel(page);
  const preview = files.getByRole('region', { name: '文件预览' });
  const cutName = files.locator('.file-name', { hasText: longName });
  // The name is cut in its middle: the start and the ending with its extension stay readable on
  // either side of the ellipsis.
  await expect.poll(() => cutName.getAttribute('data-shown')).toMatch(/^黄淮.*….*_田间布置\.csv$/);
  await files.getByRole('button', { name: /^资料/ }).click();
  await files.getByRole('button', { name: /^trial\.docx/ }).waitFor();
  // Makes a new file tab when a preview is already shown, so the files opened before stay open
  // behind it. Closing one further below relies on that.
  const open = async (name: string) => {
    if (await preview.isVisible()) await button(files, '新建文件标签').click();
    await files.locator('.file-rows .row', { hasText: name }).click();
    await tab(pane(page).getByRole('tablist', { name: '工作区标签' }), name).waitFor();
  };

  for (const [name, format] of [
    ['trial.docx', 'Word 文档'],
    ['trial.xlsx', 'Excel 工作簿'],
    ['printed.pdf', 'PDF 文档'],
  ] as const) {
    await open(name);
    await shown(preview, format);
    // A long document is drawn in slices. The busy mark has to go before the document counts as
    // shown.
    await preview.locator('.sliced-document[aria-busy="false"] .prose').first().waitFor();
  }
  // The loop ends with the PDF, so this tab belongs to its preview.
  await tab(preview, '结构').click();
  await shown(preview, '可复核结构');

  await open('scan.png');
  // Reads the number at the start of the label. An empty label gives NaN, which fails the
  // comparison below, so the poll goes on.
  const percentage = async () => Number.parseInt((await preview.locator('.percentage').textContent()) ?? '', 10);
  await expect.poll(percentage).toBeLessThan(75);
  const fitted = await percentage();
  await button(preview, '放大图片').click();
  expect(await percentage()).toBe(fitted + 25);
  // Starting from 40, for example, one step up gives 65, and two steps down give 40 and then 25.
  // The lower limit holds there, which is why the button is disabled afterwards.
  for (const _ of Array.from({ length: 2 })) await button(preview, '缩小图片').click();
  await button(preview, '顺时针旋转').click();
  await shown(preview, '25% · 旋转 90°');
  expect(await button(preview, '缩小图片').isDisabled()).toBe(true);
  await button(preview, '适合窗口').click();
  const [picture, stage] = [await sizeOf(preview.getByRole('img')), await sizeOf(preview.locator('.image-stage'))];
  expect([picture.width <= stage.width, picture.height <= stage.height]).toEqual([true, true]);

  await open('高程.tif');
  await button(preview, '打开文件').click();
  // The whole list is compared: none of the previews before this one may have opened a program of
  // the desktop.
  await expect.poll(() => app.opened).toEqual([join(app.workspace, '资料/高程.tif')]);
  await open('小区.geojson');
  // The collection holds one feature twice. The first fact counts both copies, while the other two
  // stay at 1 although each copy brings its own geometry and property.
  expect(await preview.locator('.fact-counts dd').allTextContents()).toEqual(['2', '1', '1']);

  // Closing the last file shows the one before it
  await button(files, '关闭 小区.geojson').click();
  await shown(preview, '空间数据需要 GIS 引擎');

  await button(files, '新建文件标签').click();
  await files.getByLabel('搜索文件名和文件内容').fill('砂姜');
  await shown(files, '找到 1 个结果');
  // A result names the file and the line, and the word stands in the second line of the note.
  await files.getByRole('button', { name: /^笔记\.txt:2/ }).click();
  await shown(preview, '砂姜黑土的容重');

  writeFileSync(join(app.workspace, '笔记.txt'), '潮土的容重\n');
  // The file changed on disk while it was shown. Reading it again is asked for here by hand.
  await button(files, '刷新文件').click();
  await shown(preview, '潮土的容重');

  // Goes back to the page before the task and forward again. Waiting for the pane to go makes sure
  // that the window has really left before it returns.
  const leaveAndReturn = async () => {
    await page.keyboard.press('Control+BracketLeft');
    await pane(page).waitFor({ state: 'detached' });
    await page.keyboard.press('Control+BracketRight');
  };
  await leaveAndReturn();
  await shown(preview, '潮土的容重');
  rmSync(join(app.workspace, '笔记.txt'));
  // The tab remembers which file it showed and reads it anew on return. With the file gone, a
  // notice names it and the tab falls back to its general title.
  await leaveAndReturn();
  await toast(page, '文件“笔记.txt”不存在').waitFor();
  await tab(pane(page), '文件').waitFor();
});

test('a goal with three steps reaches the next run', async () => {
  const app = await launchApp({ script: () => '好的。' });
  const { page } = app;
  await startTask(app);
  await page.keyboard.press('Control+Alt+b');
  await pane(page)
    .getByRole('button', { name: /^设定长期目标/ })
    .click();
  const editor = page.getByRole('region', { name: '任务目标与执行计划' });
  const steps = ['整理小区产量', '方差分析', '撰写报告'];
  for (const title of steps) {
    await button(editor, '添加步骤').click();
    // Types into whatever has the focus, so adding a step must put the cursor in the new step's
    // field.
    await page.keyboard.insertText(title);
  }
  await button(editor, '保存').click();
  // Steps without a goal are refused, but must not be lost: the same three are given their states
  // and saved below.
  await toast(page, '请先填写持久目标，再保存步骤计划').waitFor();
  await editor.getByRole('textbox', { name: '持久目标' }).fill('完成秸秆还田试验的年度分析');
  await editor.getByLabel('第 1 步的状态').selectOption('已完成');
  await editor.getByLabel('第 2 步的状态').selectOption('进行中');

  // The Escape that closes a layer above the editor keeps what was typed
  await page.keyboard.press('Control+k');
  await page.locator('.palette').waitFor();
  await page.keyboard.press('Escape');
  await editor.getByLabel('目标状态').click();
  await page.keyboard.press('Escape');
  // One of the three steps was set to done above. The one in progress does not count.
  await shown(editor, '1/3 步');
  await button(editor, '保存').click();
  await toast(page, '持久目标与计划已保存').waitFor();

  await page.keyboard.press('Control+Alt+b');
  // The step in progress is the second, and the pane names it as the current one.
  await shown(pane(page), '当前：方差分析');
  await sendPrompt(page, '继续');
  const { system } = await app.model.request(0);
  // The goal is of use only if the model hears of it, so the very first request has to carry it
  // and each step's title in its system text.
  for (const text of ['完成秸秆还田试验的年度分析', ...steps]) expect(system).toContain(text);
});

test('tabs, drags and a changed shortcut, and what a restart keeps of them', async () => {
  const app = await launchApp();
  // Reassigned after the restart, which gives a new page. `paneWidth` and `drawerHeight` read the
  // variable at each call and so follow it, while locators made once, such as `strip`, stay with
  // the old page.
  let { page } = app;
  await startTask(app);
  await page.keyboard.press('Control+Alt+b');
  const strip = pane(page).getByRole('tablist', { name: '工作区标签' });
  const selection = () =>
    strip.getByRole('tab').evaluateAll((tabs) => tabs.map((each) => each.ariaSelected === 'true'));
  for (let count = 0; count < 3; count++) await button(page, '新建工作区标签').click();
  // Three further tabs are too many for the strip's width. That it has scrolled shows that the
  // newest was brought into view.
  await expect.poll(() => strip.evaluate(({ scrollLeft }) => scrollLeft)).toBeGreaterThan(0);
  // The new tabs stand second to fourth, so the middle one of them is the third of all.
  await tab(strip, '新标签页').nth(1).click();
  expect(await selection()).toEqual([false, false, true, false]);
  await button(shownPanel(page), '文件').click();
  await shownPanel(page).getByLabel('搜索文件名和文件内容').waitFor();
  await chooseFromTabMenu(page, '关闭当前标签');
  // Four tabs are left after one was closed, so the file panel had opened as a fifth. The
  // selection passes to the last that remains.
  expect(await selection()).toEqual([false, false, false, true]);

  // The pane resists below its least width, and closes further on
  const paneWidth = async () => (await sizeOf(pane(page))).width;
  // Dragging to the right makes the pane narrower. From 328, its least width, 28 more would give
  // 300, but it yields by about a fifth of that: 328 − 0.22 × 28 = 321.84. On release it springs
  // back to 328.
  await dragBy(page, '调整右侧工作区宽度', 28, 0);
  await expect.poll(paneWidth).toBeCloseTo(321.84, 1);
  await page.mouse.up();
  await expect.poll(paneWidth).toBe(328);
  // Widens the pane from 328 to 428. The next drag asks for 228, which is far enough below the
  // least width to close it.
  await dragBy(page, '调整右侧工作区宽度', -100, 0);
  await page.mouse.up();
  await dragBy(page, '调整右侧工作区宽度', 200, 0);
  await page.mouse.up();
  await pane(page).waitFor({ state: 'detached' });
  await page.keyboard.press('Control+Alt+b');
  // The pane returns with the width it had before the closing drag, not with the one where that
  // drag ended.
  await expect.poll(paneWidth).toBe(428);

  const drawerHeight = async () => (await sizeOf(page.locator('.tool-drawer'))).height;
  await page.keyboard.press('Control+j');
  await dragBy(page, '调整底部面板高度', 0, -300);
  // 399 is the greatest height here. While the pointer is held, the drawer may stand 14 above it,
  // and it settles back on release.
  await expect.poll(drawerHeight).toBe(399 + 14);
  await page.mouse.up();
  await expect.poll(drawerHeight).toBe(399);
  // A double click sets the height back, and the arrow key then takes one step down from there.
  // The result is what the restart has to keep.
  await page.getByRole('separator', { name: '调整底部面板高度' }).dblclick();
  await page.getByRole('separator', { name: '调整底部面板高度' }).press('ArrowDown');
  await expect.poll(drawerHeight).toBe(288);
  await button(page, '关闭底部工具面板').click();

  await page.keyboard.press('Control+Shift+Slash');
  const search = page.getByLabel('搜索命令，或直接按下快捷键');
  const command = page.getByRole('listitem', { name: '切换底部面板' });
  await button(command, '录入').click();
  // Escape ends the recording without giving the command a new key, so Control+j still finds it
  // below.
  await page.keyboard.press('Escape');
  // Within the search field a shortcut is looked up and not carried out, which leaves the one
  // command that it belongs to.
  await search.press('Control+j');
  expect(await page.locator('.shortcut-settings li').count()).toBe(1);
  await button(command, '录入').click();
  await page.keyboard.press('Control+k');
  // Control+k already opens the palette. A taken key is refused, and so is one that is needed for
  // editing text.
  await page.getByText('该按键已被另一项命令占用，请先修改冲突项。').waitFor();
  await button(command, '录入').click();
  await page.keyboard.press('Control+c');
  await page.getByText('用于编辑文字，不能设为快捷键').waitFor();
  await button(command, '录入').click();
  await page.keyboard.press('Control+Alt+m');
  await page.getByText('1 项已自定义').waitFor();
  await page.keyboard.press('Escape');
  // The new key has to work at once, without a restart.
  await page.keyboard.press('Control+Alt+m');
  await page.locator('.tool-drawer').waitFor();

  await app.restart();
  page = app.page;
  await shown(pane(page), '专业能力');
  // Read once and not polled, since the pane should appear with its kept width from the start.
  expect(await paneWidth()).toBe(428);
  // The drawer answers to the recorded key, so the shortcut has outlived the restart together with
  // the height.
  await page.keyboard.press('Control+Alt+m');
  await expect.poll(drawerHeight).toBe(288);
});
