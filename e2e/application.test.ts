// The application's life: start, second start, a dying browser, windows.

import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from './harness/app.ts';
import { browserPid } from './harness/attach.ts';

test('a second start hands its link to the first and ends', async () => {
  const app = await launchApp();
  // The listener is attached in the same turn as the spawn, so even a very quick exit is caught.
  const [code] = await once(app.spawn(['quillfen://new?prompt=分析土壤容重']), 'exit');
  expect(code).toBe(0);
  await expect.poll(() => app.page.locator('.composer textarea').inputValue()).toBe('分析土壤容重');

  app.spawn(['quillfen://nowhere']);
  await app.page.getByText('该 Quillfen 深链接目标不受支持。').waitFor();
});

test('when the browser dies, the window comes back with the state of main', async () => {
  const app = await launchApp();
  const { id } = await app.call('createTask', '冬小麦氮肥试验');
  // SIGKILL gives the browser no chance of an orderly close. The lost connection is awaited before
  // attaching again, so that what follows is read from the new window.
  process.kill(await browserPid(app.browser), 'SIGKILL');
  await expect.poll(() => app.browser.isConnected()).toBe(false);
  await app.attach();
  expect((await app.task(id)).title).toBe('冬小麦氮肥试验');
  await app.page.getByText('冬小麦氮肥试验').first().waitFor();
});

test('the about window has no bridge, and closing the last window quits when the setting says so', async () => {
  const app = await launchApp();
  // Listening starts before the call, because the window may open before the call's answer
  // arrives.
  const opened = app.page.context().waitForEvent('page');
  await app.call('showAbout');
  const about = await opened;
  await about.getByText('农业、土壤与地理空间智能体').waitFor();
  expect(await about.evaluate(() => 'quillfen' in window)).toBe(false);
  // The window can vanish under the click and make it reject. That rejection is swallowed, and the
  // close event decides.
  await Promise.all([
    about.waitForEvent('close'),
    about
      .getByRole('button', { name: '确定' })
      .click()
      .catch(() => undefined),
  ]);

  await app.call('saveSettings', { windowCloseBehavior: 'quit' });
  const exited = once(app.process, 'exit');
  // With `runBeforeUnload` the close does not wait for the page to go, so the process exit is
  // awaited separately. A process ended by a signal would give null as its code, not 0.
  await app.page.close({ runBeforeUnload: true });
  expect((await exited)[0]).toBe(0);
});

test('a start-up that fails says why and ends', async () => {
  const started = launchApp({
    before: async ({ userData }) => {
      await mkdir(userData);
      writeFileSync(join(userData, 'change-history'), 'a file where a folder belongs');
    },
  });
  await expect(started).rejects.toThrow('change-history');
});

test('without a dialog program the page lists folders itself', async () => {
  const app = await launchApp({ files: { '试验/产量.csv': 'a' } });
  app.answerNextDialog(undefined);
  // Not awaited yet: the call settles through the clicks below, and waiting here would block them.
  const chosen = app.call('chooseAttachments');
  for (const name of ['Documents', 'Quillfen Workspace', '试验', '产量.csv']) {
    await app.page.getByRole('dialog').getByRole('option', { name }).click();
  }
  // Without `exact`, a button whose name merely contains this word would match too.
  await app.page.getByRole('dialog').getByRole('button', { name: '选择', exact: true }).click();
  expect(await chosen).toMatchObject([{ path: join(app.workspace, '试验', '产量.csv') }]);
});

test('paths and addresses are opened only where they are allowed', async () => {
  const app = await launchApp({ files: { 'a.txt': 'a' } });
  await expect(app.call('openExternal', 'file:///etc/passwd')).rejects.toThrow('仅允许打开 HTTP/HTTPS 链接。');
  await expect(app.call('openPath', app.home)).rejects.toThrow('路径超出 Quillfen 项目空间');
  await app.call('openPath', app.workspace);
  await app.call('revealPath', 'a.txt');
  // Whole lists are compared, so the refused home folder and address must not have reached the
  // opener either.
  await expect.poll(() => [app.opened, app.revealed]).toEqual([[app.workspace], [join(app.workspace, 'a.txt')]]);
});
