/*
 * Measures how long the engine takes to read a page of about 5 MB, and how long it holds the event
 * loop meanwhile. The page is served from memory, so no network time is counted. Where lynx is
 * installed, it converts the same page for comparison.
 */
import { spawnSync } from 'node:child_process';
import { test } from 'vitest';
import { longestHoldMs, medianMs, reportFigure } from '../../testing/bench.ts';
import { WebResearchEngine } from './web-research-engine.ts';

const ROW =
  '<tr><td class="name"><a href="/plot?id=7&amp;y=2026">小区 <b>7</b></a></td><td>有机碳 12.4 g/kg，P &lt; 0.05</td></tr><!-- 旧值 -->\n';
const TABLE = `<table>${ROW.repeat(50)}</table>`;
const PAGE = `<html><title>土壤</title><body>${TABLE.repeat(Math.floor(5_200_000 / Buffer.byteLength(TABLE)))}</body></html>`;

/**
 * The raised `maxBuffer` leaves room for the whole dump, which may exceed the default of
 * `spawnSync`.
 */
const lynx = () =>
  spawnSync('lynx', ['-dump', '-nolist', '-stdin', '-assume_charset=utf-8', '-display_charset=utf-8'], {
    input: PAGE,
    maxBuffer: 1 << 26,
  });

test('the text of a 5 MB page', async () => {
  const bytes = Buffer.from(PAGE);
  // As a stream: a response made of the bytes themselves would copy them, which no real one does.
  const body = () => new ReadableStream({ start: (sink) => (sink.enqueue(bytes), sink.close()) });
  const fetch = async () => new Response(body(), { headers: { 'content-type': 'text/html' } });
  const engine = new WebResearchEngine({ fetch, allowPrivateNetwork: true });
  const read = () => engine.readPage('http://a.example/');
  // `spawnSync` reports a missing program in `error` instead of throwing, so this first run
  // doubles as the check.
  const bare = lynx().error ? undefined : await medianMs(lynx, 3);
  const name = `text of a 5 MB page${bare ? ', beside lynx -dump' : ' (lynx is not installed)'}`;
  reportFigure({ name, measured: await medianMs(read), bare, aim: bare && 2 });
  reportFigure({ name: 'text of a 5 MB page: longest hold of the loop', measured: await longestHoldMs(read), aim: 50 });
});
