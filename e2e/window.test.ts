/*
 * Drives the launched app through its real window and checks what the user sees, often against
 * what the main process has stored. Each test launches its own app, so tests share no tasks or
 * settings. Steps are paced by waiting for a visible result or by polling, because the page
 * follows the store with a delay; a plain `expect` comes only where an earlier wait has settled
 * the value. Answers to file dialogs are set before the click that asks for them.
 */
import { once } from 'node:events';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { launchApp } from './harness/app.ts';
import { storeTasks } from './harness/many-tasks.ts';
import { button, conversation, promptBox, sendPrompt, toast } from './harness/user.ts';

const sidebar = (page: Page) => page.locator('.sidebar');
const section = (page: Page, name: string) => sidebar(page).getByRole('region', { name, exact: true });
const menuItem = (page: Page, name: string) => page.getByRole('menuitem', { name, exact: true });
/**
 * Takes the direct child label only, so text nested deeper in a row does not get into the names.
 */
const names = (rows: Locator) => rows.locator('> .label').allTextContents();
const shownTitle = (page: Page) => page.locator('.task-title').textContent();
const sidebarWidth = async (page: Page) => (await sidebar(page).boundingBox())?.width;

/**
 * The row is sought in the sidebar alone, but the menu item in the whole page. Names match exactly
 * for the item, so a longer entry cannot be hit by mistake.
 */
async function chooseFromMenu(page: Page, row: string, item: string): Promise<void> {
  await button(sidebar(page), row).click({ button: 'right' });
  await menuItem(page, item).click();
}

/**
 * Presses 4 pixels inside the handle's left edge and 100 below its top, then moves in four steps
 * so that the page gets moves between press and release. `way` is in screen pixels, and a negative
 * one goes left.
 */
async function dragBy(page: Page, handle: Locator, way: number): Promise<void> {
  const { x, y } = (await handle.boundingBox()) ?? { x: 0, y: 0 };
  await page.mouse.move(x + 4, y + 100);
  await page.mouse.down();
  await page.mouse.move(x + 4 + way, y + 100, { steps: 4 });
  await page.mouse.up();
}

/** Drops what lies at a path as the desktop would, so that the page gets a file object with a place on disk. */
async function dropFromDesktop(target: Locator, path: string): Promise<void> {
  // Playwright's mouse cannot bring in a file from outside the page, so the drag is sent through
  // the browser's own protocol, which takes a path.
  const session = await target.page().context().newCDPSession(target.page());
  const { x, y } = (await target.boundingBox()) ?? { x: 0, y: 0 };
  const data = { items: [], files: [path], dragOperationsMask: 1 };
  // The order matters: a page accepts a drop only after it has seen the drag enter and pass over
  // the target.
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, x: x + 20, y: y + 10, data });
  }
}

test('a task is created, renamed, pinned, moved, forked, archived and found, and all of it survives a restart', async () => {
  const app = await launchApp({ script: ['全量还田提高了碳储量。'] });
  let { page } = app;
  const otherProject = join(app.home, '坡耕地');
  mkdirSync(otherProject);

  await button(page.getByRole('navigation', { name: '主要功能' }), '新建任务 Ctrl+N').click();
  // A function and not a value, so that each poll reads the row selected at that moment.
  const selectedId = () => page.locator('.task-row[aria-current]').getAttribute('data-task-id');
  // Waits until the first task of the store is also the selected row; before that, the right click
  // could hit another task.
  await expect.poll(async () => (await app.call('bootstrap')).tasks[0]?.id === (await selectedId())).toBe(true);
  await page.locator('.task-row[aria-current]').click({ button: 'right' });
  await menuItem(page, '重命名').click();
  await page.getByLabel('任务名称').fill('秸秆试验');
  await page.keyboard.press('Enter');
  await toast(page, '任务已重命名').waitFor();

  await chooseFromMenu(page, '秸秆试验', '置顶');
  await button(section(page, '置顶'), '秸秆试验').waitFor();

  await chooseFromMenu(page, '秸秆试验', '移至项目…');
  app.answerNextDialog([otherProject]);
  await button(page, '打开新的项目文件夹').click();
  await toast(page, '已移至项目：坡耕地').waitFor();

  await sendPrompt(page, '你好');
  await conversation(page).getByText('全量还田提高了碳储量。').waitFor();
  // The answer's text can show before the run has ended, and the steps below need a task at rest.
  await page.locator('.task-row.is-running').waitFor({ state: 'detached' });
  await chooseFromMenu(page, '秸秆试验', '移至项目…');
  // Picks a project other than the current one, which the started task must refuse.
  await page.getByRole('option', { selected: false }).click();
  await toast(page, '任务已经开始，不能再移到其他项目。').waitFor();
  await button(page, '取消').click();
  await chooseFromMenu(page, '秸秆试验', '创建分支…');
  await expect.poll(() => shownTitle(page)).toBe('秸秆试验 · 分支');
  await chooseFromMenu(page, '秸秆试验 · 分支', '归档');
  await toast(page, '任务已归档').waitFor();

  await page.keyboard.press('Control+g');
  await page.keyboard.type('碳储量');
  // The task and its fork both hold the answer, hence two matches; the next step takes the
  // archived one.
  await page.getByText('2 个匹配').waitFor();
  await page.getByRole('option').filter({ hasText: '已归档' }).click();
  await page.getByText('此任务已归档').waitFor();
  await dragBy(page, page.getByLabel('调整左侧栏宽度'), 60);

  await app.restart();
  // The restart brings a new page, and locators made from the old one would no longer work.
  page = app.page;
  await button(section(page, '置顶'), '秸秆试验').waitFor();
  await button(sidebar(page), '已归档 1').click();
  await button(sidebar(page), '秸秆试验 · 分支').waitFor();
  // The drag of 60 on a sidebar 292 wide gives 352, and the width must outlive the restart.
  expect(await sidebarWidth(page)).toBe(352);
  expect((await app.call('bootstrap')).tasks.find(({ title }) => title === '秸秆试验')?.workspacePath).toBe(
    otherProject,
  );
});

test('dragging reorders projects and moves a task, and a second window follows the order', async () => {
  const app = await launchApp();
  // The second returned path belongs to 乙, and 草稿 is the first task given, stored as `task-0`.
  const [, second] = await storeTasks(app, ['甲', '乙'], [{ title: '草稿', status: 'idle' }, { title: '报告' }]);
  const { page } = app;
  const projects = (of: Page) => names(section(of, '项目').locator('.project'));

  // Listening starts before the click, or a window that opens quickly would be missed.
  const opening = page.context().waitForEvent('page');
  await chooseFromMenu(page, '草稿', '在新窗口中打开');
  const other = await opening;
  await expect.poll(() => shownTitle(other)).toBe('草稿');

  await button(sidebar(page), '草稿').dragTo(button(sidebar(page), '乙'));
  await expect.poll(async () => (await app.task('task-0')).workspacePath).toBe(second);
  // Releases at a fixed point 25 pixels below the top of 乙, so that 甲 lands after it and the order
  // turns from 甲, 乙 to 乙, 甲.
  await button(sidebar(page), '甲').dragTo(button(sidebar(page), '乙'), { targetPosition: { x: 60, y: 25 }, steps: 4 });
  await expect.poll(() => projects(page)).toEqual(['乙', '甲']);
  await expect.poll(() => projects(other)).toEqual(['乙', '甲']);
});

test('a dropped folder becomes a project and a dropped file an attachment; Ctrl+Q quits', async () => {
  const app = await launchApp({ files: { '样点.csv': 'plot,ph' } });
  const { page } = app;
  const folder = join(app.home, '坡耕地');
  mkdirSync(folder);
  await dropFromDesktop(section(page, '项目'), folder);
  await toast(page, '已打开项目并新建任务：坡耕地').waitFor();
  await dropFromDesktop(promptBox(page), join(app.workspace, '样点.csv'));
  await page.locator('.composer').getByText('样点.csv').waitFor();

  // Listens before the key is pressed, as the process may exit before the next line runs.
  const exited = once(app.process, 'exit');
  // The window may be gone before the key is released.
  await page.keyboard.press('Control+q').catch(() => undefined);
  // The exit event gives code and signal: zero and null mean that the app ended by itself and was
  // not killed.
  expect(await exited).toEqual([0, null]);
});

test('the activity view counts down to a first run, and a failed sync is not shown as a success', async () => {
  const app = await launchApp();
  const { page } = app;
  // 60 hours are two and a half days, so the label reads 2 and the seconds the test takes cannot
  // change it.
  const runAt = new Date(Date.now() + 60 * 3_600_000).toISOString();
  await app.call('saveAutomation', {
    name: '巡检',
    prompt: '你好',
    destination: 'new-task',
    projects: [{ path: app.workspace }],
    schedule: { type: 'once', runAt, timezone: 'UTC' },
  });
  await promptBox(page).waitFor();
  await page.keyboard.press('Control+Alt+u');
  await page.locator('.activity-item', { hasText: '巡检' }).getByText('2 天后').waitFor();

  const disk = join(app.home, '网盘');
  mkdirSync(disk);
  await button(page, '账户').click();
  await menuItem(page, '创建本地身份').click();
  await page.getByLabel('显示名称').fill('林研究员');
  await page.keyboard.press('Enter');
  app.answerNextDialog([disk]);
  await page.getByRole('button', { name: '选择同步文件夹' }).click();
  await button(page, '立即同步').waitFor();
  // After the reload the summary has to come from a fresh page and not from what the setup left on
  // screen.
  await page.reload();
  await button(page, '账户').click();
  const summary = page.locator('.account-popover').getByRole('menuitem').first();
  await summary.click();
  await summary.getByText('已安全同步').waitFor();
  // The folder goes only after one sync has succeeded, so an old success message is there to be
  // wrongly kept.
  rmSync(disk, { recursive: true });
  await summary.click();
  await summary.locator('.problem').waitFor();
  // Reads the text just once, which is enough because the wait for the problem has already shown
  // the new state.
  expect(await summary.textContent()).not.toContain('已安全同步');
});

test('under zoom, menus open at the pointer and the resizer follows it; dragged far enough it closes the sidebar', async () => {
  const app = await launchApp();
  await storeTasks(app, ['甲'], [{ title: '草稿' }]);
  const { page } = app;
  await app.look(1400, 900);
  await button(sidebar(page), '草稿').waitFor();
  await page.keyboard.press('Control+Equal');
  await toast(page, '界面缩放 110%').waitFor();

  const row = await button(sidebar(page), '草稿').boundingBox();
  await page.mouse.click(290, (row?.y ?? 0) + 10, { button: 'right' });
  const menu = await page.getByRole('menu').boundingBox();
  // The menu's right edge must lie at the pointer; a precision of -1 allows a difference of less
  // than 5.
  expect((menu?.x ?? 0) + (menu?.width ?? 0)).toBeCloseTo(290, -1);
  await page.keyboard.press('Escape');

  const handle = page.getByLabel('调整左侧栏宽度');
  // At 110% zoom, 110 screen pixels are 100 of the page's own, so the width goes from 292 to 392.
  await dragBy(page, handle, 110);
  expect(await handle.getAttribute('aria-valuenow')).toBe('392');
  await app.look(760, 900);
  // The narrower window holds the sidebar down to 331, without replacing the width the user chose.
  await expect.poll(() => handle.getAttribute('aria-valuenow')).toBe('331');
  await app.look(1400, 900);
  // At this zoom 300 screen pixels are about 273 of the page's own, which would take 392 down to
  // about 119, so the sidebar closes instead.
  await dragBy(page, handle, -300);
  await button(page, '打开左侧栏').click();
  // Opening it again brings back 392: neither the narrow window nor the closing drag has
  // overwritten it.
  expect(await handle.getAttribute('aria-valuenow')).toBe('392');
});

test('the menus edit the prompt box, and a selected answer is copied with its format', async () => {
  // The doubled backslash reaches the app as one, so the answer holds a real TeX formula.
  const { page } = await launchApp({ script: ['## 结论\n\n**有机碳**增加。\n\n施氮 $1.2\\times10^{3}$ kg。'] });
  await promptBox(page).waitFor();
  await sendPrompt(page, '你好');
  await conversation(page).locator('strong', { hasText: '有机碳' }).waitFor();
  await page.locator('.task-row.is-running').waitFor({ state: 'detached' });

  await conversation(page).locator('.prose').selectText();
  await page.keyboard.press('Control+c');
  // As plain text the formula must be readable, with a multiplication sign and a caret in place of
  // TeX.
  await expect.poll(() => page.evaluate('navigator.clipboard.readText()')).toContain('1.2×10^3');
  await conversation(page).locator('.prose strong').click({ button: 'right' });
  await page.getByRole('menuitem', { name: '原格式复制' }).click();
  // A clipboard without HTML rejects, which becomes an empty string here, so the poll tries again
  // and does not fail.
  const copiedHtml = `navigator.clipboard.read().then(([item]) => item.getType('text/html')).then((blob) => blob.text(), () => '')`;
  await expect.poll(() => page.evaluate(copiedHtml)).toMatch(/<h2 style="[^"]*15pt/);

  await promptBox(page).click({ button: 'right' });
  await menuItem(page, '粘贴').click();
  await expect.poll(() => promptBox(page).inputValue()).toMatch(/有机碳增加。\n+施氮 1\.2×10\^3 kg。/);
  // The order counts: the deletion takes the whole text only because all of it has just been
  // selected.
  for (const item of ['全选', '删除']) {
    await menuItem(page, '编辑').click();
    await page.getByRole('menuitem', { name: item }).click();
  }
  await expect.poll(() => promptBox(page).inputValue()).toBe('');
});

test('a quick chat runs beside the task, in its project, ignores the keys of an input method, and can be opened and deleted', async () => {
  const app = await launchApp({ script: ['**容重**是单位体积干土的质量。'] });
  const [, project] = await storeTasks(app, ['甲', '乙'], [{ title: '数据' }, { title: '草稿' }]);
  const { page } = app;
  await button(sidebar(page), '乙').click();
  await chooseFromMenu(page, '草稿', '在侧边聊天中打开');
  const chat = page.getByRole('region', { name: '快速对话' });
  const input = chat.getByRole('textbox');
  await input.fill(' 你好\n呀 ');
  // Enter and Escape marked as composing belong to the input method: they must neither send the
  // text nor close the chat.
  for (const key of ['Enter', 'Escape']) await input.dispatchEvent('keydown', { key, isComposing: true });
  expect(await input.inputValue()).toBe(' 你好\n呀 ');
  await input.press('Enter');
  await chat.getByText('是单位体积干土的质量').waitFor();
  await chat.locator('button:enabled', { hasText: '新对话' }).waitFor();
  expect(await shownTitle(page)).toBe('草稿');

  // Left unsent on purpose: the draft and the answer must both be back after the chat was removed
  // by a change of task.
  await input.fill('那孔隙度呢');
  await button(sidebar(page), '甲').click();
  await button(sidebar(page), '数据').click();
  await chat.waitFor({ state: 'detached' });
  await button(sidebar(page), '草稿').click();
  await chat.getByText('是单位体积干土的质量').waitFor();
  expect(await input.inputValue()).toBe('那孔隙度呢');

  await button(chat, '打开完整任务').click();
  // The title comes from the prompt with its outer spaces dropped and its line break turned into a
  // space.
  await expect.poll(() => shownTitle(page)).toBe('快速对话 · 你好 呀');
  await button(page, '更多任务操作').click();
  await page.getByRole('menuitem', { name: '删除' }).click();
  // Switches the active project to 甲 while the confirmation is open, so that it differs from the
  // project of the task shown next.
  await app.call('activateWorkspacePath', join(app.home, '甲'));
  await button(page, '永久删除').click();
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });

  await button(sidebar(page), '草稿').click();
  await page.keyboard.press('Control+n');
  // The new task comes first and belongs to 乙, the project of 草稿 on screen, although 甲 was
  // activated last. The deleted chat is no longer listed.
  await expect
    .poll(async () => (await app.call('bootstrap')).tasks.map(({ workspacePath }) => workspacePath))
    .toEqual([project, join(app.home, '甲'), project]);
});

test('the appearance applies at once and is kept; a picture that cannot be shown leaves the last one', async () => {
  const icon = readFileSync(join(import.meta.dirname, '../assets/quillfen-icon.png'));
  // The first 24 bytes of a PNG are its signature and the start of its header up to width and
  // height: it looks like a picture but has no pixels.
  const app = await launchApp({ files: { '田.png': icon, '坏.png': icon.subarray(0, 24) } });
  const { page } = app;
  const choose = (name: string) => page.getByRole('radio', { name }).click();
  await promptBox(page).waitFor();
  await page.keyboard.press('Control+Comma');
  await page.locator('.settings-nav').getByText('外观').click();
  await choose('深色');
  await choose('潮汐微光');
  // A time above zero proves that the video plays; without a video the value is undefined and the
  // poll goes on.
  await expect.poll(() => page.evaluate(`document.querySelector('.wallpaper video')?.currentTime`)).toBeGreaterThan(0);
  await choose('无叠加动效');
  await page.locator('.wallpaper video').waitFor({ state: 'detached' });

  app.answerNextDialog([join(app.workspace, '田.png')]);
  await page.getByText('添加自己的画面').click();
  await page.getByRole('radio', { name: '田.png', checked: true }).waitFor();
  app.answerNextDialog([join(app.workspace, '坏.png')]);
  await page.getByText('更换图片或动图').click();
  await page.getByText('这张图片无法显示，请选择其他图片或动图。').waitFor();

  // The reload shows what was kept: dark, no motion, and a wallpaper although the last choice was
  // refused.
  await page.reload();
  await page.locator('.shell.appearance-dark.motion-off.has-wallpaper').waitFor();
  expect(await page.evaluate(`getComputedStyle(document.querySelector('.wallpaper')).backgroundImage`)).toContain(
    'blob:',
  );
});
