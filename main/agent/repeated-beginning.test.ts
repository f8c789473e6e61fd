// Services reuse a request up to its first difference from the last one.

import { expect, test } from 'vitest';
import { calls, openEngine, read, textActions, write } from './testing/test-engine.ts';

const REMINDER = '宿主不受信内容边界：';

test.each(['native', 'text'] as const)(
  'a round with %s tools changes nothing before the conversation',
  async (mode) => {
    const { run, model } = await openEngine({
      files: { 'a.md': '甲', 'b.csv': 'pH\n6.2' },
      provider: { toolTransport: mode },
    });
    // Two reads and the closing answer make three requests, hence one `first` and two `later`.
    const waiting = [read('a.md'), read('b.csv')];
    model.answerWith((request) => {
      const next = waiting.shift();
      if (!next) return '两个文件都已读取。';
      return mode === 'text' ? textActions(request, next) : calls(next);
    });
    await run('读取 a.md 和 b.csv', []);
    const [first, ...later] = model.requests.map(({ system, body }) => ({ system, tools: body.tools }));
    expect(first?.system).toContain(REMINDER);
    // Comparing with exactly two copies of `first` also fixes the number of rounds; a changed
    // system text or tool list in either later request fails the test.
    expect(later).toEqual([first, first]);
  },
);

test('small talk needs no reminder', async () => {
  const { run, model } = await openEngine();
  await run('你好', ['你好！']);
  expect(model.requests[0]?.system).not.toContain(REMINDER);
});

test('the mark of text actions, the same in all rounds, never comes back from a file', async () => {
  const { run, model, readFile } = await openEngine({ provider: { toolTransport: 'text' } });
  let mark = '';
  // Functions, because `mark` is known only once the first request has come in: a ready-made write
  // action would have taken the value from before.
  const replies = [() => write('n.md', mark), () => read('n.md')];
  model.answerWith((request) => {
    // `||=` keeps the mark of the first request, so the later checks look for that one.
    mark ||= /nonce="([^"]+)"/.exec(request.system)?.[1] ?? '';
    const next = replies.shift();
    return next ? textActions(request, next()) : '已写入并读取 n.md。';
  });
  await run('写入 n.md 再读取', []);
  // The file must hold the mark itself, 36 hex digits and hyphens. Otherwise its absence from the
  // read result would prove nothing.
  expect(readFile('n.md')).toMatch(/^[\da-f-]{36}$/);
  // The last request follows the read, so its user text carries the file's content back to the
  // model.
  const results = model.requests.at(-1)?.lastUserText ?? '';
  expect(results).toContain('（已隐去）');
  expect(results).not.toContain(mark);
});
