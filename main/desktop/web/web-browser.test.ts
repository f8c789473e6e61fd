/*
 * Exercises the browser from the outside: each test passes startTestBrowser a table of answers
 * keyed by host and path, then works through either browser.fetch or the pages that browser.create
 * returns. Page scripts, dialogs, downloads and clipboard writes therefore really run, and their
 * effects come back late, as events, titles or recorded requests. Positive outcomes that arrive
 * late are polled. Negative ones, where something must not happen, need a fixed wait first,
 * because a poll would succeed before the unwanted event had its chance.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { describe, expect, test } from 'vitest';
import type { PageEvent } from '../../../contracts/browser.ts';
import { endlessPage, redirectTo, type SiteRoute } from '../../testing/local-sites.ts';
import { hasBrowser, startTestBrowser } from '../../testing/test-browser.ts';

/**
 * Applies to one poll, not to a whole test, and stays well under the suite's 90 seconds so that a
 * stuck poll fails with its own message.
 */
const PATIENCE = { timeout: 20_000 };
const SIZE = { width: 600, height: 400 };
/**
 * The DevTools protocol takes modifiers as bits: 2 for Ctrl and 4 for Meta, together 6. With both
 * held, the same click opens a new window on macOS and elsewhere.
 */
const CTRL_AND_META = 2 | 4;
/**
 * JSON leaves out undefined values, so a request without a cookie or an x-key header gets an
 * answer that lacks that property.
 */
const echo: SiteRoute = ({ method, headers, body }) => ({
  json: { method, cookie: headers.cookie, key: headers['x-key'], body },
});

describe.skipIf(!hasBrowser)('the web browser', { timeout: 90_000 }, () => {
  test('makes requests with all cookies and keeps the redirect mode', async () => {
    const { browser } = await startTestBrowser({
      'library.example/login': {
        status: 302,
        headers: { location: '/echo', 'set-cookie': 'user=1; HttpOnly; SameSite=Strict' },
      },
      'library.example/away': redirectTo('https://other.example/echo', 307),
      'library.example/packed': { headers: { 'content-encoding': 'gzip' }, body: gzipSync('小麦') },
      'library.example/locked': { status: 401, headers: { 'www-authenticate': 'Basic realm="x"' }, body: 'locked' },
      'library.example/empty': { status: 204 },
      '*': echo,
    });
    const json = async (url: string, init?: RequestInit) => (await browser.fetch(url, init)).json();
    const post = { method: 'POST', headers: { 'x-key': 'k' }, body: 'q=土壤' };

    // This request also stores the cookie that the POST to /echo expects further down.
    const manual = await browser.fetch('https://library.example/login', { redirect: 'manual' });
    expect([manual.status, manual.headers.get('location')]).toEqual([302, '/echo']);
    expect((await browser.fetch('https://library.example/login')).url).toBe('https://library.example/echo');
    // The cookie is HttpOnly and SameSite=Strict, so its arrival shows that the request travels as
    // the browser's own and not as a script's from a foreign site.
    expect(await json('https://library.example/echo', post)).toEqual({
      method: 'POST',
      cookie: 'user=1',
      key: 'k',
      body: 'q=土壤',
    });
    expect(await json('https://library.example/away', post)).toEqual({ method: 'GET', body: '' });
    expect(await (await browser.fetch('http://library.example/packed')).text()).toBe('小麦');
    // The 401 gets through because RunningBrowser answers the login challenge with CancelAuth; a
    // login box would leave the request hanging.
    expect((await browser.fetch('http://library.example/locked')).status).toBe(401);
    // A 204 gives a page no document to show, yet the caller must still get its response.
    expect((await browser.fetch('http://library.example/empty')).status).toBe(204);
    await expect(browser.fetch('http://gone.invalid/')).rejects.toThrow('ERR_NAME_NOT_RESOLVED');
  });

  // Each of the three kinds of abandoned request could keep a page occupied. The thirty requests
  // at the end complete only if those pages become usable again.
  test('serves more requests than it has pages, after silent, endless and unread ones', async () => {
    const { browser, sites } = await startTestBrowser({
      'silent.example': () => undefined,
      'endless.example': endlessPage,
      '*': ({ url }) => url.pathname,
    });
    const stop = new AbortController();
    const silent = browser.fetch('http://silent.example/', { signal: stop.signal });
    // Aborting before the site has seen the request would test only a request that never set out.
    await expect.poll(() => sites.requests.length, PATIENCE).toBe(1);
    stop.abort();
    await expect(silent).rejects.toMatchObject({ name: 'AbortError' });
    await (await browser.fetch('http://endless.example/')).body?.cancel();
    // The bodies are deliberately left unread.
    for (let count = 0; count < 14; count++) await browser.fetch('http://unread.example/');

    const paths = Array.from({ length: 30 }, (_, index) => `/${index}`);
    const read = async (path: string) => {
      await browser.prepareRequests(undefined, 1);
      return (await browser.fetch(`http://a.example${path}`)).text();
    };
    // All thirty start at once, and each path must come back in its own place, which also rules
    // out answers swapped between requests.
    expect(await Promise.all(paths.map(read))).toEqual(paths);
  });

  test('asks a watcher about dialogs, answers them on a hidden page, and ends a loop of them', async () => {
    const { browser } = await startTestBrowser({
      'a.example/ask': '<script>document.title = `${confirm("继续？")} ${prompt("名称", "x")}`</script>',
      'a.example/loop': '<p>正文</p><script>for (;;) alert("again")</script>',
    });
    const page = await browser.create();
    await page.load('http://a.example/ask');
    // Nobody watches this page, so confirm yields false and prompt yields null.
    await expect.poll(() => page.title, PATIENCE).toBe('false null');
    await page.load('http://a.example/loop');
    // The text can be read only after the endless alerts have been stopped, since a script that
    // never returns blocks evaluation.
    expect(await page.run('document.body.innerText')).toBe('正文');

    const watched = await browser.create();
    // A viewer is what makes the page count as shown; the frames themselves don't matter here.
    watched.show(SIZE, () => undefined);
    watched.subscribe((event) => {
      if (event.kind === 'status' && event.status.dialog) watched.dialogs.answer(event.status.dialog.id, true, '小麦');
    });
    await watched.load('http://a.example/ask');
    await expect.poll(() => watched.title, PATIENCE).toBe('true 小麦');
  });

  // Both loops start from a timer, so the load can finish before the page gets stuck. Leaving the
  // busy page takes about three seconds: freeForLeaving waits that long for an answer, then
  // crashes the process on purpose, and noteCrash keeps the page open because that crash was
  // expected.
  test('leaves a page that is stuck in its dialogs or in a script', async () => {
    const { browser } = await startTestBrowser({
      'a.example/loop': '<script>setTimeout(() => { for (;;) alert("again") }, 50)</script>',
      'a.example/busy': '<script>setTimeout(() => { for (;;); })</script>',
      'a.example/next': '<title>下一页</title>',
    });
    const page = await browser.create();
    page.show(SIZE, () => undefined);
    await page.load('http://a.example/loop');
    await expect.poll(() => page.status.dialog, PATIENCE).toMatchObject({ type: 'alert', host: 'a.example' });
    await page.load('http://a.example/busy');
    await page.load('http://a.example/next');
    await expect.poll(() => page.title, PATIENCE).toBe('下一页');
  });

  test('saves a download only from a shown page, where the user says', async () => {
    const { browser, folder, profile } = await startTestBrowser({
      'a.example/data': { headers: { 'content-disposition': 'attachment; filename="soil.csv"' }, body: 'pH,6.5' },
    });
    const asked: string[] = [];
    // The host is handed to RunningBrowser when the browser starts, so it has to be replaced
    // before the first page is created.
    browser.host = { ...browser.host, chooseSaveFile: async (name) => (asked.push(name), join(folder, name)) };
    const page = await browser.create();
    // A download never becomes a document, so the navigation is aborted even when the file is
    // saved, as the second load shows.
    await expect(page.load('http://a.example/data')).rejects.toThrow('ERR_ABORTED');
    // Gives a mistaken question time to arrive before the list is checked.
    await page.run('new Promise((resume) => setTimeout(resume, 500))');
    expect(asked).toEqual([]);

    const events: PageEvent[] = [];
    page.subscribe((event) => events.push(event));
    page.show(SIZE, () => undefined);
    await expect(page.load('http://a.example/data')).rejects.toThrow('ERR_ABORTED');
    await expect
      .poll(() => events, PATIENCE)
      .toContainEqual({ kind: 'notice', text: '已下载：soil.csv', isFailure: false });
    // A missing file makes this false, so the comparison fails instead of the read throwing.
    expect(existsSync(join(folder, 'soil.csv')) && readFileSync(join(folder, 'soil.csv'), 'utf8')).toBe('pH,6.5');
    await expect.poll(() => readdirSync(join(profile, 'pending-downloads')), PATIENCE).toEqual([]);
  });

  test('gives a window without an opener to the page that was clicked with Ctrl, never to a bystander', async () => {
    const { browser, sites } = await startTestBrowser({
      'home.example': '<a href="http://next.example/" style="position:fixed;inset:0">下一页</a>',
      'hostile.example': '<a href="http://intranet.example/">内网</a>',
      '*': '到达',
    });
    // Without a guard, this page would let the intranet request through if the hostile window were
    // wrongly given to it.
    const bystander = await browser.create();
    await bystander.load('http://home.example/');
    const hostile = await browser.create();
    hostile.guard(async (url) => !url.includes('intranet'));
    await hostile.load('http://hostile.example/');
    // A feigned click passes through no input call, so askedForWindowAt stays unset and openerOf
    // finds no page for the window. The four seconds stay below the ten that run allows a script.
    await hostile.run(`document.links[0].dispatchEvent(new MouseEvent('click', { ctrlKey: true, metaKey: true }));
      new Promise((resume) => setTimeout(resume, 4000))`);
    expect(sites.requests.map(({ url }) => url.host)).not.toContain('intranet.example');

    const click = { x: 50, y: 50, clickCount: 1, modifiers: CTRL_AND_META };
    // The link fills the viewport, so any point hits it. This press goes through input and marks
    // the page as the one that asked for a window, which then takes over the address.
    await bystander.input({ kind: 'press', ...click });
    await bystander.input({ kind: 'release', ...click });
    await expect.poll(() => bystander.url, PATIENCE).toBe('http://next.example/');
  });

  test("tells what a page copies upon the user's click, and nothing that it copies otherwise", async () => {
    const copyByHandler = `window.addEventListener('copy', (event) => {
      event.preventDefault(); event.stopPropagation(); event.clipboardData.setData('text/plain', '引用');
    }, { once: true }); document.execCommand('copy')`;
    const item = `new ClipboardItem({ 'text/plain': new Blob(['DOI'], { type: 'text/plain' }) })`;
    const { browser } = await startTestBrowser({
      '*': `<style>body{margin:0} button{display:block;height:50px;width:200px}</style>
        <button onclick="navigator.clipboard.writeText('题名').then(() => document.title = '已复制')">1</button>
        <button onclick="navigator.clipboard.write([${item}])">2</button>
        <button onclick="${copyByHandler.replaceAll('"', '&quot;')}">3</button>
        <button onclick="setInterval(() => navigator.clipboard.writeText('自己'), 100)">4</button>`,
    });
    const page = await browser.create();
    const copied: string[] = [];
    page.subscribe((event) => event.kind === 'copied' && copied.push(event.text));
    // Pages have navigator.clipboard only in a secure context, hence https.
    await page.load('https://a.example/');
    const click = async (row: number, isByUser: boolean) => {
      // The buttons are 50 pixels high without a margin, so this is the middle of the row: 25 for
      // the first, 175 for the fourth.
      const button = { x: 50, y: row * 50 - 25, clickCount: 1 };
      await page.input({ kind: 'press', ...button }, isByUser);
      await page.input({ kind: 'release', ...button }, isByUser);
    };
    await click(1, false);
    // The title proves that the write succeeded, so the missing event is due to the click not
    // being the user's.
    await expect.poll(() => page.title, PATIENCE).toBe('已复制');
    for (const row of [1, 2, 3]) {
      await click(row, true);
      await expect.poll(() => copied, PATIENCE).toHaveLength(row);
    }
    await click(4, false);
    // At one write every 100 ms, several happen in this time, and none may be added to the three
    // texts.
    await page.run('new Promise((resume) => setTimeout(resume, 500))');
    expect(copied).toEqual(['题名', 'DOI', '引用']);
  });

  test('keeps the address of a failed load, and its history', async () => {
    const { browser } = await startTestBrowser({ '*': '<title>首页</title>' });
    const page = await browser.create();
    const events: PageEvent[] = [];
    page.subscribe((event) => events.push(event));
    await page.load('http://a.example/');
    await expect.poll(() => page.status, PATIENCE).toMatchObject({ title: '首页', loading: false, canGoBack: false });
    await expect(page.load('http://gone.invalid/x')).rejects.toThrow('ERR_NAME_NOT_RESOLVED');
    // The text comes from the browser's error page, which may name either code for an unknown
    // host.
    await expect
      .poll(() => events, PATIENCE)
      .toContainEqual({ kind: 'load-failed', description: expect.stringMatching(/NAME_NOT_RESOLVED|DNS_PROBE/) });
    await expect.poll(() => page.status, PATIENCE).toMatchObject({ url: 'http://gone.invalid/x', canGoBack: true });
    await page.move('back');
    await expect
      .poll(() => page.status, PATIENCE)
      .toMatchObject({ url: 'http://a.example/', title: '首页', canGoForward: true });
    // The error page has an internal address of its own, which must not leak into any event.
    expect(JSON.stringify(events)).not.toContain('chrome-error');
  });
});
