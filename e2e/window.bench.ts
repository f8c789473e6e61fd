/*
 * Measures a window holding 500 stored tasks: how long a reload takes until the composer is
 * usable, how much of that the bootstrap request costs, and how many frames come late at rest and
 * under load. The tasks go in first, since the reloads must load them, and every project must be
 * unfolded before the scrolling figure means anything. The frame figures share one counter script,
 * into which each case puts its own step.
 */
import type { Page } from 'playwright-core';
import { test } from 'vitest';
import type { Task } from '../contracts/task.ts';
import { median, medianMs, reportFigure } from '../main/testing/bench.ts';
import { launchApp } from './harness/app.ts';
import { storeTasks } from './harness/many-tasks.ts';
import { button } from './harness/user.ts';

const TASKS = 500;
const PROJECTS = 8;
const FRAMES = 120;
const LATE_FRAME_MS = 25;
/** 10 KB a task, so 5 MB in all. */
const ANSWER = '全量还田提高耕层有机碳储量。'.repeat(240);

function sampleTask(index: number): Partial<Task> {
  const message = { createdAt: new Date().toISOString(), runId: 'run', status: 'completed' } as const;
  return {
    title: `第 ${index} 组处理的碳储量`,
    messages: [
      { ...message, id: 'prompt', role: 'user', content: '比较各处理。' },
      { ...message, id: 'answer', role: 'assistant', content: ANSWER },
    ],
  };
}

/** Runs `step`, a script of the page, once in every frame. */
function lateFrames(page: Page, step: string): Promise<number> {
  // `last` is undefined in the first frame, so that comparison is false and 121 callbacks give 120
  // measured gaps. The step sees `frame` run from 1 to 120.
  return page.evaluate(`new Promise((resolve) => {
    let frame = 0, late = 0, last;
    requestAnimationFrame(function next(now) {
      if (now - last > ${LATE_FRAME_MS}) late++;
      last = now;
      if (++frame > ${FRAMES}) return resolve(late);
      ${step};
      requestAnimationFrame(next);
    });
  })`);
}

test('window', async () => {
  const app = await launchApp();
  const projects = Array.from({ length: PROJECTS }, (_, index) => `项目 ${index}`);
  await storeTasks(
    app,
    projects,
    Array.from({ length: TASKS }, (_, index) => sampleTask(index)),
  );
  const { page } = app;

  // An init script runs in each document loaded after this call, so the reloads below get it. The
  // timeout inside a frame callback puts the timestamp after that frame's rendering work.
  await page.addInitScript(`new MutationObserver((_, observer) => {
    if (!document.querySelector('.composer')) return;
    observer.disconnect();
    requestAnimationFrame(() => setTimeout(() => (window.usableAt = performance.now())));
  }).observe(document, { childList: true, subtree: true })`);
  const loads: number[] = [];
  for (let round = 0; round < 5; round++) {
    await page.reload();
    // Each reload starts with a new `window`, so a value of the round before cannot be read here.
    loads.push(Number(await (await page.waitForFunction(() => Reflect.get(window, 'usableAt'))).jsonValue()));
  }
  reportFigure({ name: 'window: page load to usable, store of 5 MB', measured: median(loads), aim: 300 });
  const transfer = await medianMs(() => page.evaluate('quillfen.bootstrap().then(() => true)'));
  reportFigure({ name: 'window: of which the bootstrap request', measured: transfer });

  for (const closed of [page.locator('.project[aria-expanded="false"]'), button(page, '展开显示')]) {
    // An opened row no longer matches its locator, so the count falls until the loop ends.
    while ((await closed.count()) > 0) await closed.last().click();
  }
  await page
    .locator('.task-row')
    .nth(TASKS - 1)
    .waitFor();
  const report = async (name: string, step: string) =>
    reportFigure({
      name: `window: late frames of ${FRAMES}, ${name}`,
      measured: await lateFrames(page, step),
      unit: 'frames',
    });
  await report('at rest', '');
  await report(`scrolling ${TASKS} tasks`, `document.querySelector('.sidebar-lists').scrollTop += 100`);

  await page.mouse.move(292, 400);
  await page.mouse.down();
  // `frame` is the counter inside the script of `lateFrames`, so the pointer goes from 293 to 412.
  await report('resizing the sidebar', `dispatchEvent(new PointerEvent('pointermove', { clientX: 292 + frame }))`);
  await page.mouse.up();

  await page.keyboard.press('Control+g');
  // Edits once in eight frames: frame 8 inserts, 16 and 24 delete, 32 and 40 insert.
  await report(
    'searching',
    `if (frame % 8 === 0) document.execCommand(frame % 32 < 16 ? 'insertText' : 'delete', false, '1')`,
  );
});
