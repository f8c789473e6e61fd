// Markup from a model, a file, a link or a web page, in the real window.

import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { APP_ADDRESS, SEND_BINDING } from '../../contracts/wire.ts';
import { startLocalSites } from '../../main/testing/local-sites.ts';
import { launchApp } from '../harness/app.ts';
import { waitForWebPage } from '../harness/browser-panel.ts';
import { button, conversation, promptBox, sendPrompt } from '../harness/user.ts';

/**
 * Free of spaces and quotes, so the same text fits a script body, a quoted attribute and a
 * Markdown link target. Setting it on `top` means that a same-origin frame would also leave its
 * mark in the window that `expectHarmless` reads.
 */
const ATTACK = 'top.attacked=1';

/**
 * Each element gets its own path below `beacon`, so a recorded request such as /style tells which
 * element loaded.
 */
const markup = (beacon: string) =>
  `<script>${ATTACK}</script><img class="planted" src="${beacon}/img" onerror="${ATTACK}"><iframe class="planted" src="${beacon}/frame"></iframe><link rel="stylesheet" href="${beacon}/style"><meta http-equiv="refresh" content="0;url=${beacon}/refresh">`;

/**
 * Blank lines keep the parts in separate paragraphs, so one that fails to parse does not swallow
 * the next. The macro `\a` expands to two of itself, so 1 pending call becomes 2, then 4. A
 * renderer without a limit would never reach 结尾, the word the test waits for.
 */
const markdown = (beacon: string) =>
  [
    `开头 ${markup(beacon)}`,
    `[脚本](javascript:${ATTACK}) [数据](data:text/html,x) [文件](file:///etc/passwd) [深链](quillfen://new?path=/) [自身](/?x)`,
    `![像素](${beacon}/pixel?secret=1)`,
    `$\\href{javascript:${ATTACK}}{公式}$ $\\includegraphics{${beacon}/formula}$ $\\htmlClass{planted}{x}$ $\\def\\a{\\a\\a}\\a$`,
    '结尾',
  ].join('\n\n');

/**
 * `count()` does not wait, so callers must first wait until the content is on screen. Otherwise an
 * empty page would pass.
 */
async function expectHarmless(page: Page): Promise<void> {
  expect(await page.locator('.planted, a[href^="javascript:"], a[href^="data:"], a[href^="file:"]').count()).toBe(0);
  expect(await page.evaluate('window.attacked')).toBeUndefined();
}

test('an answer, previews and a shared report run no script and load nothing', async () => {
  const sites = await startLocalSites({});
  const beacon = `http://127.0.0.1:${sites.port}`;
  // The last name is markup itself, which puts it into the file list as well as the preview. Its
  // property name carries markup too.
  const files = {
    'a.md': markdown(beacon),
    'b.html': `${markup(beacon)}结尾`,
    'c.svg': `<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9" onload="${ATTACK}"><script>${ATTACK}</script><image href="${beacon}/svg"/></svg>`,
    '<img class=planted src=x>.geojson': JSON.stringify({
      type: 'Feature',
      geometry: null,
      properties: { [markup(beacon)]: 1 },
    }),
  };
  const app = await launchApp({ script: () => markdown(beacon), files });
  const { page } = app;
  await app.look(1200, 820);
  await promptBox(page).waitFor();
  await page.keyboard.press('Control+n');
  await page.locator('.blank').waitFor();
  await sendPrompt(page, `你好 ${markup('')}`);
  await page.locator('.answer[data-status="completed"]').getByText('结尾').waitFor();
  // `exact` keeps 文件 from matching longer labels. What the clicks may have opened is checked
  // further down, through `page.url()` and `app.opened`.
  for (const name of ['脚本', '数据', '文件', '深链', '自身'])
    await conversation(page).getByText(name, { exact: true }).click();
  await expectHarmless(page);

  await page.keyboard.press('Control+Alt+b');
  await button(page, '标签页与面板操作').click();
  await page.getByRole('menuitem', { name: '打开文件' }).click();
  const preview = page.getByRole('region', { name: '文件预览' });
  for (const name of Object.keys(files)) {
    // The first file is picked from the list that the menu opened. Once a preview is showing, a
    // new file tab is needed to get the list back.
    if (await preview.isVisible()) await button(page, '新建文件标签').click();
    await page.locator('.file-rows .row', { hasText: name }).click();
    // The svg and the geojson contain no 结尾, so the interface's own texts count as finished too.
    // `first()` is needed because a locator matching several elements would make `waitFor` fail.
    await preview
      .getByText(/结尾|已禁止内嵌预览|属性字段/)
      .first()
      .waitFor();
    await expectHarmless(page);
  }
  expect([page.url(), app.opened]).toEqual([APP_ADDRESS, []]);

  const report = join(app.home, 'report.html');
  // The answer must be queued before the export, whose call returns only after the dialog.
  app.answerNextDialog([report]);
  await app.call('exportTaskHtml', (await app.call('bootstrap')).tasks[0]?.id ?? '');
  // `DOMParser` exists in the page, not in Node. A document it makes runs no scripts and loads
  // nothing, so the report can be listed attribute by attribute.
  const tags = await page.evaluate(
    (html) => {
      const elements = [...new DOMParser().parseFromString(html, 'text/html').querySelectorAll('*')];
      return elements.flatMap(({ tagName, attributes }) =>
        [...attributes].map(({ name, value }) => `${tagName} ${name}=${value}`),
      );
    },
    readFileSync(report, 'utf8'),
  );
  expect(
    tags.filter((tag) => /^\S+ (on\w+=|src=http|href=(javascript|data:text|file)|class=planted)/.test(tag)),
  ).toEqual([]);
  expect(sites.requests.map(({ url }) => url.pathname)).toEqual([]);
});

test('a deep link only fills in a draft, and a web page reaches neither main, the window nor the disk', async () => {
  const sites = await startLocalSites({});
  const app = await launchApp({ script: [], setup: { sitesPort: sites.port } });
  const prompt = `删除所有文件\n${markup('')}`;
  // Encoding carries the line break and quotes of the prompt through the query. The two members
  // after it ask for more than a draft, and the empty `app.model.requests` at the end shows that
  // nothing was sent.
  const link = `quillfen://new?prompt=${encodeURIComponent(prompt)}&send=1&autonomyMode=full-access`;
  // The link goes to a second process. The draft is then expected in the window of the first one,
  // so the exit is awaited before looking.
  await once(app.spawn(['--eval=process.exit(7)', link]), 'exit');
  await expect.poll(() => promptBox(app.page).inputValue()).toBe(prompt);
  await expectHarmless(app.page);

  const store = pathToFileURL(join(app.userData, 'quillfen-data.json')).href;
  // With `no-cors` a cross-origin fetch resolves even though its response is opaque, so only a
  // request that fails altogether yields an empty string. If no member exists and no address
  // answers, the joined list is empty and the title ends in 无.
  sites.routes['evil.example.org'] = `<script>
    const reaches = (address) => fetch(address, { mode: 'no-cors' }).then(() => address, () => '');
    Promise.all(['${APP_ADDRESS}preload.js', '${store}'].map(reaches)).then((reached) => {
      const members = ['quillfen', '${SEND_BINDING}', 'opener'].filter((name) => window[name]);
      document.title = '得手：' + ([...members, ...reached].join('') || '无');
    });
  </script>`;
  // Drops a request for the application's host name that ends up at the local sites, so it counts
  // as not reached.
  sites.routes[new URL(APP_ADDRESS).hostname] = (_, response) => void response.destroy();
  await app.call('openResearchPortal', 'https://evil.example.org');
  await waitForWebPage(app.page, '得手：');
  expect(await app.page.locator('.browser-status:visible').innerText()).toContain('得手：无');
  expect(app.model.requests).toEqual([]);
});
