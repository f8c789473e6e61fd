/*
 * Measures how fast the file panel draws large documents and how evenly it moves while they are
 * scrolled or resized. The test opens generated files in the real window, performs each gesture
 * inside `framesDuring`, and reports the median and the longest gap between frames. A median taken
 * while the page rests serves as the yardstick for the gestures. The steps share one window, so
 * each starts from the document and the pane width that the one before has left.
 */
import type { Page } from 'playwright-core';
import { test } from 'vitest';
import { median, reportFigure } from '../main/testing/bench.ts';
import { fixture } from '../main/workspace/fixtures/documents.ts';
import { launchApp } from './harness/app.ts';
import { button, promptBox } from './harness/user.ts';

const DOCUMENT_CHARACTERS = 200_000;

function tableReport(): string {
  const rows = Array.from({ length: 12 }, (_, row) => `| N${row} | 9.86 | 1.41 | 27.81 | +6.6 | ab |`).join('\n');
  const section = `## 小区结果\n\n各处理四次重复的均值。\n\n| 处理 | 有机碳 | 容重 | 储量 | 增幅 | 显著性 |\n${'|---'.repeat(6)}|\n${rows}\n\n`;
  // Rounded down to whole sections, so the text stays at or just under the limit and does not end
  // within a table.
  return section.repeat(Math.floor(DOCUMENT_CHARACTERS / section.length));
}

/** As large as a workbook's sheet gets in a preview. */
function wideSheet(): string {
  return `\`\`\`tsv\n${`${'27.81\t'.repeat(60)}1\n`.repeat(250)}\`\`\``;
}

/** Waits for the first frame in which a script of the page is true. */
function until(page: Page, condition: string): Promise<void> {
  // The condition is pasted into the script as source text, so it must be an expression that makes
  // sense in the page. It is tried at once and then once a frame.
  return page.evaluate(`new Promise((resolve) => {
    const check = () => (${condition} ? resolve() : requestAnimationFrame(check));
    check();
  })`);
}

/** The time between all frames while `work` lasts. */
async function framesDuring(page: Page, work: () => Promise<unknown>): Promise<number[]> {
  // Each measurement puts a new array in `window.frameGaps`. An older counter stops when it sees
  // that the array is no longer its own, so counters do not pile up.
  await page.evaluate(`{
    const gaps = (window.frameGaps = []);
    let last = performance.now();
    requestAnimationFrame(function count() {
      gaps.push(performance.now() - last);
      last = performance.now();
      if (window.frameGaps === gaps) requestAnimationFrame(count);
    });
  }`);
  await work();
  return page.evaluate('window.frameGaps');
}

test('panels', async () => {
  const app = await launchApp({
    files: { '长报告.md': tableReport(), '宽表.md': wideSheet(), 'scan.png': fixture('scan.png') },
  });
  const { page } = app;
  await app.look(1600, 1000);
  await promptBox(page).waitFor();
  await page.keyboard.press('Control+Alt+b');
  await button(page, '标签页与面板操作').click();
  await page.getByRole('menuitem', { name: '打开文件' }).click();
  const file = page.locator('.file-rows .row', { hasText: '长报告.md' });
  await file.waitFor();
  // `JSON.stringify` makes a quoted string of the selector, which keeps the quotation marks inside
  // an attribute selector intact.
  const drawn = (selector: string) => until(page, `document.querySelector(${JSON.stringify(selector)})`);

  const opening = await framesDuring(page, async () => {
    const start = performance.now();
    // Dispatched directly, so that moving the pointer and waiting for the row to settle are not
    // part of the measured time.
    await file.dispatchEvent('click');
    await drawn('.sliced-document table');
    reportFigure({ name: 'panels: first screen of 200,000 characters of tables', measured: performance.now() - start });
    await drawn('.sliced-document[aria-busy="false"]');
    reportFigure({ name: 'panels: all of them drawn', measured: performance.now() - start });
  });
  reportFigure({ name: 'panels: longest frame meanwhile', measured: Math.max(...opening) });

  const idle = median(await framesDuring(page, () => until(page, 'window.frameGaps.length > 30')));
  const reportFrames = (name: string, frames: number[]) => {
    reportFigure({ name: `panels: median frame while ${name}`, measured: median(frames), bare: idle });
    reportFigure({ name: `panels: longest frame while ${name}`, measured: Math.max(...frames) });
  };
  await page.mouse.move(1450, 600);
  // Forty turns down and twenty up: 8,000 pixels less 4,000, so the view ends away from where it
  // began. Each turn also moves 20 to the right.
  const scroll = async () => {
    for (let turn = 0; turn < 60; turn++) await page.mouse.wheel(20, turn < 40 ? 200 : -200);
  };
  reportFrames('it scrolls', await framesDuring(page, scroll));
  await page.getByRole('separator', { name: '调整右侧工作区宽度' }).hover();
  // Pressed before the measurement and released after it, so that just the drag is counted.
  await page.mouse.down();
  reportFrames('its pane is dragged', await framesDuring(page, () => page.mouse.move(800, 500, { steps: 60 })));
  await page.mouse.up();

  await page.locator('.file-rows .row', { hasText: '宽表.md' }).click();
  await drawn('.sliced-document[aria-busy="false"] .sheet-table');
  await page.mouse.move(1450, 600);
  reportFrames('a sheet of 250 × 60 cells scrolls', await framesDuring(page, scroll));
  await page.locator('.file-rows .row', { hasText: 'scan.png' }).click();
  await button(page, '放大图片').click({ clickCount: 12 });
  await page.mouse.move(1450, 600);
  reportFrames('a picture at 400 % scrolls', await framesDuring(page, scroll));
});
