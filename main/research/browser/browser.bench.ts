/*
 * Measures two costs of the research browser against a bare counterpart in the same test browser:
 * inspecting a large page beside reading its innerText, and a fetch through the browser beside a
 * plain one. Both need a real browser and are skipped without one.
 */
import { test } from 'vitest';
import { medianMs, reportFigure } from '../../testing/bench.ts';
import { hasBrowser, startTestBrowser } from '../../testing/test-browser.ts';
import { ResearchBrowserController } from './controller.ts';

test.skipIf(!hasBrowser)('reading 5,000 links', async () => {
  const links = Array.from(
    { length: 5_000 },
    (_, index) => `<li class="hit"><a href="/paper/${index}">土壤有机碳研究 第 ${index} 篇</a></li>`,
  );
  const { browser, sites } = await startTestBrowser({ '*': `<ol>${links.join('')}</ol>` });
  const controller = new ResearchBrowserController(browser, { lookup: sites.lookup });
  // The page is opened once, before the timing, so that loading it is in neither figure.
  await controller.open('task', 'http://portal.example/');
  const page = await controller.ensurePage('task');
  reportFigure({
    name: 'reading a page of 5,000 links, beside innerText',
    measured: await medianMs(() => controller.inspect('task'), 15),
    bare: await medianMs(() => page.run('document.body.innerText'), 15),
    aim: 3,
  });
});

test.skipIf(!hasBrowser)('a request with logins', async () => {
  const { browser, sites } = await startTestBrowser({ '*': '正文' });
  // Reading the body to its end makes both clients pay for the whole response, not only for its
  // headers.
  const timeOf = (client: typeof sites.fetch) => medianMs(async () => (await client('http://a.example/')).text(), 41);
  reportFigure({
    name: 'a request with logins, beside a plain one',
    measured: await timeOf((url) => browser.fetch(url)),
    bare: await timeOf(sites.fetch),
  });
});
