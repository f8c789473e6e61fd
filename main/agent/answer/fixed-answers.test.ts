/*
 * Pins down the demo answer: a clock question gets the time, and a quoted prompt is cut only
 * beyond 80 characters.
 */
import { expect, test } from 'vitest';
import { demoAnswer } from './fixed-answers.ts';

test.each([
  ['现在几点', /^当前是 \d{4}年\d+月\d+日星期. \d\d:\d\d:\d\d（.+）。\n\n这个时间直接来自本机系统时钟/],
  ['土'.repeat(80), /^我已接收任务：“土{80}”\n\n当前处于演示模式/],
  ['土'.repeat(81), /^我已接收任务：“土{80}…”/],
])('demo answer %#', (prompt, answer) => {
  expect(demoAnswer(prompt)).toMatch(answer);
});
