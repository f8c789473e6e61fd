/*
 * Measures what share of a run's bytes is new compared with the request before, for native and for
 * text tool calls. A scripted model reads the tables one per round, so the conversation grows with
 * the rounds; the captured requests are then turned into bytes and compared in neighbouring pairs.
 */
import { expect, test } from 'vitest';
import type { ModelRequest } from '../testing/model-request.ts';
import { reportFigure } from '../testing/bench.ts';
import { calls, openEngine, read, textActions } from './testing/test-engine.ts';

const TABLES = 24;
const ROW = '地块,pH,有机质,全氮,有效磷,速效钾\n';

/** In the order in which services compare it with the last request. */
function comparedText({ body, system, messages }: ModelRequest): Buffer {
  return Buffer.from(JSON.stringify([body.tools ?? [], system, ...messages]));
}

/**
 * Length of the common beginning: equal bytes after the first difference don't count. When the
 * current text is longer, the missing byte of the previous one is `undefined` and ends the match.
 */
function repeatedBytes(previous: Buffer, current: Buffer): number {
  const difference = current.findIndex((byte, index) => byte !== previous[index]);
  return difference < 0 ? current.length : difference;
}

test.each(['native', 'text'] as const)('what a run with %s tools sends anew', async (toolTransport) => {
  const paths = Array.from({ length: TABLES }, (_, index) => `样地${index + 1}.csv`);
  const rows = (path: string) => Array.from({ length: 150 }, (_, row) => `${path}-${row},6.${row},21.4,1.2,18,143\n`);
  const files = Object.fromEntries(paths.map((path) => [path, ROW + rows(path).join('').slice(0, 7_000)]));
  const { run, model } = await openEngine({ files, provider: { toolTransport } });
  const waiting = paths.map(read);
  model.answerWith((request) => {
    const next = waiting.shift();
    if (!next) return '全部读完。';
    return toolTransport === 'text' ? textActions(request, next) : calls(next);
  });
  const { answer } = await run('逐个读取这些样地的表格', []);
  expect(answer).toContain('全部读完。');
  // One request per table and one for the final answer make at least 25.
  expect(model.requests.length).toBeGreaterThan(TABLES);

  const texts = model.requests.map(comparedText);
  const sent = texts.reduce((sum, { length }) => sum + length, 0);
  // `slice(1)` shifts the indexes, so `texts[index]` is the request before `text`. The first
  // request has no predecessor and counts as wholly new.
  const repeated = texts.slice(1).reduce((sum, text, index) => sum + repeatedBytes(texts[index] ?? text, text), 0);
  const name = `new bytes of a run with ${toolTransport} tools, ${texts.length} requests`;
  // With 1,000 bytes sent and 920 of them repeated, the figure is 8 %.
  reportFigure({ name, measured: 100 * (1 - repeated / sent), aim: 10, unit: '%' });
});
