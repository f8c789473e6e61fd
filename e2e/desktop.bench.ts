/*
 * Measures how fast the desktop layer starts, answers requests and delivers events in a headless
 * browser. A start is timed from constructing the application until its window is open and the
 * page's first request has reached main, beside a bare browser that opens a blank window and
 * evaluates one expression. The later figures share one further application, whose page first
 * calls the bridge in a loop and then counts broadcast events.
 */
import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import builtPage from 'virtual:built-page';
import { test } from 'vitest';
import { AppBrowser, findBrowser } from '../main/desktop/desktop.ts';
import { launchBrowser } from '../main/desktop/launch-browser.ts';
import { median, reportFigure } from '../main/testing/bench.ts';
import { temporaryFolder } from '../main/testing/temporary-folder.ts';

const SIZE = { width: 800, height: 640 };
const browserOptions = () => ({ executable: findBrowser() ?? '', profile: temporaryFolder(), headless: true });

async function startToFirstRequest() {
  const pageFolder = temporaryFolder({
    'index.html': '<script src="ask.js"></script>',
    'ask.js': 'quillfen.bootstrap()',
  });
  copyFileSync(join(builtPage, 'preload.js'), join(pageFolder, 'preload.js'));
  const start = performance.now();
  const app = new AppBrowser({ ...browserOptions(), pageFolder });
  // Registered before the start, so the page's first request finds its handler. resolve returns
  // undefined, so the thousand later calls in the round trip loop are answered at once too.
  const asked = new Promise((resolve) => app.handle('bootstrap', resolve));
  await app.start();
  const [window] = await Promise.all([app.open(SIZE), asked]);
  return { app, window, durationMs: performance.now() - start };
}

async function bareStartMs(): Promise<number> {
  const start = performance.now();
  const { connection, close } = await launchBrowser(browserOptions());
  const { targetId } = await connection.root.send('Target.createTarget', {
    url: 'about:blank',
    newWindow: true,
    ...SIZE,
  });
  const { sessionId } = await connection.root.send('Target.attachToTarget', { targetId, flatten: true });
  // The answer shows that the blank page can run script, which makes this start comparable to one
  // that ends with a page's request.
  await connection.session(sessionId).send('Runtime.evaluate', { expression: '1' });
  const durationMs = performance.now() - start;
  await close();
  return durationMs;
}

test('desktop', async () => {
  const [starts, bareStarts]: [number[], number[]] = [[], []];
  // The two kinds of start alternate, so a machine that slows down meanwhile affects both medians.
  for (let round = 0; round < 5; round++) {
    const { app, durationMs } = await startToFirstRequest();
    await app.close();
    starts.push(durationMs);
    bareStarts.push(await bareStartMs());
  }
  reportFigure({
    name: 'desktop: start to first request',
    measured: median(starts),
    bare: median(bareStarts),
    aim: 1.5,
  });

  const { app, window } = await startToFirstRequest();
  const trips = await window.run<number[]>(`(async () => {
    const trips = [];
    for (let count = 0; count < 1000; count++) {
      const start = performance.now();
      await quillfen.bootstrap();
      trips.push(performance.now() - start);
    }
    return trips;
  })()`);
  reportFigure({ name: 'desktop: round trip of a request', measured: median(trips), aim: 1.5 });

  const count = 20_000;
  await window.run('globalThis.received = 0; void quillfen.onNavigateToTask(() => received++)');
  const start = performance.now();
  for (let sent = 0; sent < count; sent++) app.broadcast('navigateToTask', '土'.repeat(60));
  // Read after the last broadcast. The rate is taken from what the page has counted by then, not
  // from the number sent.
  const received = await window.run<number>('received');
  reportFigure({
    name: 'desktop: events',
    measured: (received * 1000) / (performance.now() - start),
    unit: 'a second',
  });
  await app.close();
});
