// The desktop layer in a real browser, around a page of a few lines.

import { copyFileSync } from 'node:fs';
import { join } from 'node:path';
import builtPage from 'virtual:built-page';
import { expect, onTestFinished, test } from 'vitest';
import { APP_ADDRESS, SEND_BINDING } from '../contracts/wire.ts';
import { JsonText } from '../main/base/json-text.ts';
import { AppBrowser, findBrowser } from '../main/desktop/desktop.ts';
import { temporaryFolder } from '../main/testing/temporary-folder.ts';
import { attachToPage, DEBUGGING_FLAG } from './harness/attach.ts';

const UNTRUSTED = '不受信的界面来源，已拒绝访问桌面功能。';

/**
 * Starts the application around a tiny page and attaches a second client to the same browser, so a
 * test can act from main's side and from the page's. Both handlers record their first two
 * arguments and echo the first. ask turns a rejection into its message, so a refusal can be
 * compared like an answer.
 */
async function openWindow() {
  const pageFolder = temporaryFolder({
    'index.html': '<!doctype html><title>Quillfen</title><input type=file multiple><textarea>土壤</textarea>',
    '样品.csv': 'a',
  });
  copyFileSync(join(builtPage, 'preload.js'), join(pageFolder, 'preload.js'));
  const profile = temporaryFolder();
  const app = new AppBrowser({
    executable: findBrowser() ?? '',
    profile,
    pageFolder,
    headless: true,
    args: [DEBUGGING_FLAG],
  });
  // Registered before the start, so a start or an assertion that fails still closes the browser.
  onTestFinished(() => app.close());
  const received: unknown[][] = [];
  for (const channel of ['forkTask', 'ingestPastedFiles']) {
    app.handle(channel, (_, ...args: unknown[]) => {
      received.push(args.slice(0, 2));
      return args[0];
    });
  }
  await app.start();
  const window = await app.open({ width: 800, height: 640 });
  const { page } = await attachToPage(profile);
  const ask = (args: string) => page.evaluate(`quillfen.forkTask(${args}).catch((error) => error.message)`);
  return { app, window, page, received, ask, pageFolder };
}

test('requests cross with absent values apart from null, and fail with a clear message', async () => {
  const { page, received, ask } = await openWindow();
  // The echoed value checks the way back and the recorded pair the way there. Plain JSON would
  // turn an undefined in an array into null.
  expect(await ask('undefined, null')).toBeUndefined();
  expect(await ask('null')).toBeNull();
  expect(received).toEqual([
    [undefined, null],
    [null, undefined],
  ]);
  await expect(page.evaluate('quillfen.createTask()')).rejects.toThrow('桌面功能不可用：createTask');
});

test('a large answer keeps its place before later events', async () => {
  const { app, page } = await openWindow();
  app.handle('bootstrap', () => {
    // The answer takes nine megabytes in UTF-8, three bytes for each of its three million
    // characters, and the tiny event follows right behind it.
    setImmediate(() => app.broadcast('navigateToTask', 'later'));
    return '土'.repeat(3_000_000);
  });
  // The event resolves with whatever was noted before it: [true, 'later'] in the right order, but
  // ['later'] alone if it overtook the answer.
  const order = await page.evaluate(`new Promise((resolve) => {
    const order = [];
    quillfen.onNavigateToTask((id) => resolve([...order, id]));
    quillfen.bootstrap().then((text) => order.push(text === '土'.repeat(3_000_000)));
  })`);
  expect(order).toEqual([true, 'later']);
});

test('a large message arrives whole in either encoding', async () => {
  const { app, ask } = await openWindow();
  // The first unit is shorter in UTF-8, 11 bytes against 14 in UTF-16, and the second in UTF-16,
  // 10 against 13. As they have 7 and 5 code units, a cut at a fixed length can also fall between
  // the two halves of 🌾.
  for (const unit of ['soil土🌾', '土壤🌾墒']) {
    expect((await ask(`'${unit}'.repeat(300_000)`)) === unit.repeat(300_000)).toBe(true);
  }
  // This answer is finished JSON in three buffers, with the quotes apart from the text. The text
  // needs no escaping, as it holds only 土 and 🌾.
  app.handle('forkTask', (_, text: string) => new JsonText(['"', text, '"'].map((part) => Buffer.from(part))));
  for (const count of [1, 300_000]) {
    expect((await ask(`'土🌾'.repeat(${count})`)) === '土🌾'.repeat(count)).toBe(true);
  }
});

test('neither a frame nor another path reaches a handler', async () => {
  const { page, received, ask } = await openWindow();
  // The frame loads the same page from the same origin, so only being a frame sets it apart. It
  // goes around the bridge and calls the raw binding, if it has one; a handler reached that way
  // would leave 'frame' in received.
  const bridgeInFrame = await page.evaluate(`new Promise((resolve) => {
    const frame = Object.assign(document.createElement('iframe'), { src: '/' });
    frame.onload = () => {
      frame.contentWindow.${SEND_BINDING}?.(JSON.stringify({ id: 1, channel: 'forkTask', args: { 0: 'frame' } }));
      resolve(typeof frame.contentWindow.quillfen);
    };
    document.body.append(frame);
  })`);
  expect(bridgeInFrame).toBe('undefined');
  // pushState changes the address without loading anything, so the bridge stays in place and only
  // the path can cause the refusal. A query on the root path is accepted.
  await page.evaluate(`history.pushState(0, '', '/other')`);
  expect(await ask('"other path"')).toBe(UNTRUSTED);
  await page.evaluate(`history.pushState(0, '', '/?task=1')`);
  expect(await ask('"query"')).toBe('query');
  expect(received).toEqual([['query', undefined]]);
});

test('foreign addresses leave the window where it is; only its own page opens as a new window', async () => {
  const { app, window, page, ask } = await openWindow();
  // If a refused navigation were taken for a close, this answer would minimise the window and the
  // state below would not be 'normal'.
  window.onCloseRequest = () => 'minimize';
  // A 204 response makes a browser stay on its current document. Even a file from the page's own
  // folder is refused as a place to go.
  for (const address of ['https://example.org/', `${APP_ADDRESS}preload.js`]) {
    const refused = page.waitForResponse(address);
    await page.evaluate(`location.href = '${address}'`);
    expect((await refused).status()).toBe(204);
  }
  expect([page.url(), await ask('1'), await window.state()]).toEqual([APP_ADDRESS, 1, 'normal']);

  await page.evaluate(`void window.open('https://example.org/')`);
  await page.evaluate(`void window.open('/?task=2', '_blank', 'popup')`);
  const addresses = () =>
    page
      .context()
      .pages()
      .map((open) => open.url());
  await expect.poll(addresses).toEqual([APP_ADDRESS, `${APP_ADDRESS}?task=2`]);
  await expect.poll(() => page.context().pages()[1]?.evaluate('quillfen.forkTask("popup")')).toBe('popup');
  expect(app.appWindows).toHaveLength(2);
});

test('closing minimises when main says so, and reloading never does', async () => {
  const { window, page, ask } = await openWindow();
  window.onCloseRequest = () => 'minimize';
  // The reload discards the document's style, so the zoom has to be applied again to the new
  // document.
  await window.zoom(1.2);
  await page.reload();
  await expect.poll(() => page.evaluate('document.documentElement.style.zoom')).toBe('1.2');
  expect(await window.state()).toBe('normal');

  // With runBeforeUnload the call doesn't wait for the page to close, hence the polling.
  await page.close({ runBeforeUnload: true });
  await expect.poll(() => window.state()).toBe('minimized');
  await window.focus();
  expect([await window.state(), await ask('1')]).toEqual(['normal', 1]);

  window.onCloseRequest = () => 'close';
  const closed = new Promise<void>((resolve) => (window.onClosed = resolve));
  await page.close({ runBeforeUnload: true });
  await closed;
});

test('files on disk cross by path, forged and pasted ones by content', async () => {
  const { window, page, pageFolder } = await openWindow();
  const files = [join(pageFolder, '样品.csv')];
  const { objectId } = (await window.page.send('Runtime.evaluate', { expression: 'document.querySelector("input")' }))
    .result;
  // This gives the input a real file on disk, which crosses as its path. The File made in the page
  // has no path, so its 'x' crosses as base64, with a substitute name and type.
  await window.page.send('DOM.setFileInputFiles', { objectId, files });
  expect(
    await page.evaluate(`quillfen.ingestPastedFiles([new File(['x'], ''), ...document.querySelector('input').files])`),
  ).toEqual({
    paths: files,
    inline: [{ name: 'clipboard-image.png', type: 'application/octet-stream', data: 'eA==' }],
  });
});

test('edit commands act on the focused field', async () => {
  const { window, page } = await openWindow();
  await page.focus('textarea');
  // The field goes from 土壤 to empty, then to 土壤 and 土壤土壤.
  for (const command of ['select-all', 'cut', 'paste', 'paste'] as const) await window.edit(command);
  await expect.poll(() => page.inputValue('textarea')).toBe('土壤土壤');
});
