/*
 * Checks the texts of the demo answer and how a fixed answer is cut into pieces and stopped.
 */
import { expect, test } from 'vitest';
import { demoAnswer, streamStaticAnswer } from './demo-answer.ts';

// 80 characters are quoted whole; 81 are cut to 80 and gain an ellipsis.
test.each([
  ['现在几点', /^当前是 \d{4}年\d+月\d+日星期. \d\d:\d\d:\d\d（.+）。\n\n这个时间直接来自本机系统时钟/],
  ['土'.repeat(80), /^我已接收任务：“土{80}”\n\n当前处于演示模式/],
  ['土'.repeat(81), /^我已接收任务：“土{80}…”/],
])('demo answer %#', (prompt, answer) => {
  expect(demoAnswer(prompt)).toMatch(answer);
});

test('a fixed answer comes in pieces of seven until the run is stopped', async () => {
  const pieces: string[] = [];
  const stop = new AbortController();
  // `push` returns the new length, so the abort comes with the fourth piece. That is the first
  // piece of the second run, because 15 characters make three.
  const onDelta = (piece: string) => pieces.push(piece) === 4 && stop.abort();
  const stream = () => streamStaticAnswer('0123456789abcde', { signal: stop.signal, onDelta });
  expect(await stream()).toEqual({ text: '0123456789abcde' });
  await expect(stream()).rejects.toMatchObject({ name: 'AbortError' });
  expect(pieces).toEqual(['0123456', '789abcd', 'e', '0123456']);
});
