/*
 * Measures how quickly a long conversation opens and how evenly a streamed answer is drawn.
 * framesUntil records the gaps between animation frames inside the page until a selector matches;
 * the test sums them for a duration and takes the longest gap or the share of late ones for
 * smoothness. The answer is held at a gate so that counting starts before its text arrives.
 */
import type { Page } from 'playwright-core';
import { test } from 'vitest';
import { reportFigure } from '../main/testing/bench.ts';
import { createGate } from '../main/testing/model-service.ts';
import { launchApp } from './harness/app.ts';
import { sampleAnswer, storeLongConversation } from './harness/long-conversation.ts';
import { sendPrompt } from './harness/user.ts';

const TURNS = 200;
const SECTIONS = 16;
const LATE_FRAME_MS = 25;

/** The time between all frames from the end of `start`, a script of the page, until the selector matches. */
function framesUntil(page: Page, selector: string, start = ''): Promise<number[]> {
  // Passed as a string so that start runs inside the same script. One more frame is counted after
  // the first match, which takes in the cost of drawing it, and so the array has at least two
  // entries.
  return page.evaluate(`new Promise((resolve) => {
    const gaps = [];
    let last = performance.now();
    let isDone = false;
    ${start};
    requestAnimationFrame(function count() {
      gaps.push(performance.now() - last);
      last = performance.now();
      if (isDone) return resolve(gaps);
      isDone = document.querySelector(${JSON.stringify(selector)}) !== null;
      requestAnimationFrame(count);
    });
  })`);
}

const total = (gaps: number[]) => gaps.reduce((sum, gap) => sum + gap, 0);

test('conversation', async () => {
  const answer = createGate();

  const text = Array.from({ length: SECTIONS }, (_, index) => sampleAnswer(index)).join('\n\n');
  const app = await launchApp({ script: [{ text, hold: answer.released }] });
  await storeLongConversation(app, '长对话', TURNS);
  await app.call('createTask', '空任务');
  const { page } = app;
  await page.reload();
  await page.locator('.blank').waitFor();

  // The clock is set before this click runs, so the work done by the click itself counts in the
  // first gap.
  const openTask = `[...document.querySelectorAll('.task-row')].find((row) => row.textContent.includes('长对话')).click()`;
  const opening = await framesUntil(page, '.turn:last-child table', openTask);
  reportFigure({ name: `conversation: ${TURNS} turns open at their last answer`, measured: total(opening), aim: 500 });
  const filling = await framesUntil(page, '.stream[aria-busy="false"]');
  reportFigure({ name: 'conversation: the other turns are drawn', measured: total(filling) });
  reportFigure({ name: 'conversation: longest frame meanwhile', measured: Math.max(...filling) });

  await sendPrompt(page, '你好');
  await app.model.request(0);
  // Not awaited yet: counting must be under way before the gate opens. The last heading, number
  // 16, marks the end of the text.
  const drawing = framesUntil(page, `.turn:last-child [data-status="completed"] h2:nth-of-type(${SECTIONS})`);
  answer.release();
  const streaming = await drawing;
  const late = streaming.filter((gap) => gap > LATE_FRAME_MS).length;
  const name = `conversation: late of ${streaming.length} frames while text streams`;
  // For example, 3 late frames of 300 give 1, which is the aim.
  reportFigure({ name, measured: (100 * late) / streaming.length, aim: 1, unit: '%' });
  reportFigure({
    name: `conversation: longest frame until its ${text.length} characters are drawn`,
    measured: Math.max(...streaming),
  });
});
