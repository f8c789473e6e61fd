// The user's data travels to another computer, in the real window.

import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, truncateSync } from 'node:fs';
import { join } from 'node:path';
import { createCanvas } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../main/testing/temporary-folder.ts';
import { launchApp, type TestApp } from './harness/app.ts';
import { button, toast } from './harness/user.ts';

const API_KEY = 'sk-carried-in-the-vault';

/**
 * Works only while the installation has no identity. Once there is one, the menu entry is called
 * 本地身份 instead.
 */
async function openVaultPage({ page }: TestApp): Promise<void> {
  await button(page, '账户').click();
  await page.getByRole('menuitem', { name: '创建本地身份', exact: true }).click();
}

/**
 * Returns right after Enter without waiting for an outcome, since callers expect different ones:
 * an error, a blocked restore or a reload. The folder is queued before Enter starts the restore.
 */
async function tryRestore(app: TestApp, disk: string, key: string): Promise<void> {
  await openVaultPage(app);
  await button(app.page, '已有加密空间？在此电脑恢复').click();
  app.answerNextDialog([disk]);
  await app.page.getByLabel('恢复密钥').fill(key);
  await app.page.keyboard.press('Enter');
}

/** Stops a restore after it has stored the tasks: opening a pipe that nobody reads never returns. */
async function killDuringRestore(app: TestApp, disk: string, key: string): Promise<void> {
  // The name contains the process id, so the pipe blocks only the process that is running now.
  // After the restart the temporary file gets another name.
  execFileSync('mkfifo', [join(app.userData, `quillfen-vault.json.${app.process.pid}.tmp`)]);
  await tryRestore(app, disk, key);
  // The title in the data file shows that the tasks are stored, while the vault file is still
  // stuck at the pipe.
  await expect.poll(() => readFileSync(join(app.userData, 'quillfen-data.json'), 'utf8')).toContain('春播墒情');
  // SIGKILL leaves the process no chance to finish or tidy up, so the next start meets the
  // half-done restore.
  await app.restart('SIGKILL');
}

test('an identity, its tasks, providers and keys come back on a second installation', async () => {
  const disk = temporaryFolder({ 'me.png': createCanvas(1000, 500).toBuffer('image/png') });
  const [first, second] = await Promise.all([launchApp({ script: () => '好的。' }), launchApp()]);
  const { page, model } = first;
  await first.call('saveProvider', model.providerInput({ apiKey: API_KEY, requiresApiKey: true }));
  const { id: taskId } = await first.call('createTask', '春播墒情');
  // A disabled skill and a research record travel along with the task, and both are looked up on
  // the second installation.
  const [skill] = await first.call('listSkills');
  await first.call('setSkillEnabled', skill?.id ?? '', false);
  await first.call('saveResearchRecord', { id: 'paper', title: '墒情监测', authors: [], sources: [], sourceIds: {} });
  // The data above was stored through the bridge, so the page is loaded again to start from it.
  await page.reload();

  await openVaultPage(first);
  await page.getByLabel('显示名称').fill('林研究员');
  await page.keyboard.press('Enter');
  first.answerNextDialog([join(disk, 'me.png')]);
  await button(page, '更换本地身份头像').click();
  const avatar = page.locator('.vault-overview img');
  // Scaling 1000 × 500 down to a width of 160 would give a height of 80. A height of 160 shows
  // that the short side fills the picture.
  await expect.poll(() => avatar.evaluate((image: HTMLImageElement) => image.naturalHeight)).toBe(160);
  first.answerNextDialog([disk]);
  await page.getByRole('button', { name: '选择同步文件夹' }).click();
  // The connected folder gets a row above the checkboxes, which would move them under a click.
  await toast(page, '加密同步空间已连接').waitFor();
  // The model services are unchecked before the keys are checked. The second installation must
  // still answer through the first one's provider, so choosing the keys has to bring the providers
  // along.
  await page.getByRole('checkbox', { name: '模型服务' }).uncheck();
  await page.getByRole('checkbox', { name: 'API Key' }).check();
  // The sync must not start before the new selection is stored.
  await expect.poll(async () => (await first.call('getLocalVault')).syncSelection.apiKeys).toBe(true);
  await button(page, '立即同步').click();
  await toast(page, '加密快照已同步').waitFor();
  await button(page, '显示恢复密钥').click();
  const key = await page.getByText(/^QF1-/).innerText();

  // This task exists only in the second snapshot, which is cut to 2,000 bytes below. The restore
  // has to fall back to the earlier snapshot, so the title must not appear later.
  await first.call('createTask', '只在损坏的快照中');
  const { device } = await first.call('syncLocalVault');
  const changes = join(disk, '.veskvault', 'changes', device.id);
  truncateSync(join(changes, readdirSync(changes).at(-1) ?? ''), 2_000);

  await tryRestore(second, disk, `QF1-${'0'.repeat(64)}`);
  await second.page.getByText('恢复密钥不正确，或同步快照已损坏。').waitFor();
  // Closes the failed attempt, because the next one begins at the account button again.
  await second.page.keyboard.press('Escape');
  // `mkfifo` does not exist on Windows, so the interrupted restore is left out there.
  if (process.platform !== 'win32') await killDuringRestore(second, disk, key);
  // A successful restore reloads the page. The wait for `load` is set up first, or a quick reload
  // could be missed.
  await Promise.all([second.page.waitForEvent('load'), tryRestore(second, disk, key)]);

  await second.page.locator('.sidebar').getByText('春播墒情').first().waitFor();
  const { tasks, localVault } = await second.call('bootstrap');
  expect(tasks.map(({ title }) => title)).not.toContain('只在损坏的快照中');
  expect(localVault).toMatchObject({ phase: 'ready', identity: { displayName: '林研究员' } });
  expect((await second.call('listSkills')).find(({ id }) => id === skill?.id)?.enabled).toBe(false);
  expect(await second.call('listResearchLibrary')).toMatchObject([{ title: '墒情监测' }]);
  await second.call('startRun', { taskId, prompt: '你好' });
  // The task was created in the first installation's workspace but must now point to the second's
  // own.
  expect(await second.waitForTask(taskId)).toMatchObject({ status: 'completed', workspacePath: second.workspace });
  // `model` belongs to the first installation, so this request proves that both its address and
  // its key arrived.
  expect((await model.request()).headers.authorization).toBe(`Bearer ${API_KEY}`);
});

test('after a lost store the account page leads to the restore, and no sync buries the backup', async () => {
  const disk = temporaryFolder();
  const app = await launchApp();
  await app.call('createLocalIdentity', '林研究员');
  app.answerNextDialog([disk]);
  await app.call('chooseVaultFolder');
  await app.call('createTask', '春播墒情');
  await app.call('syncLocalVault');
  await app.stop();
  // Removes the data file and everything that shares its name, but leaves the identity. This
  // happens while the application is stopped, so it cannot write the file again.
  for (const name of readdirSync(app.userData).filter((file) => file.startsWith('quillfen-data.json')))
    rmSync(join(app.userData, name));
  await app.start();

  const { page } = app;
  await button(page, '账户').click();
  // Without `exact`, this name would also match 创建本地身份.
  await page.getByRole('menuitem', { name: '本地身份', exact: true }).click();
  await button(page, '立即同步').click();
  // Syncing now would put the empty store over the backup, so it is refused until a restore has
  // been made.
  await page.getByText('请先从加密空间恢复').last().waitFor();
  await button(page, '显示恢复密钥').click();
  const key = await page.getByText(/^QF1-/).innerText();
  await button(page, '从加密空间恢复').click();
  await page.getByLabel('恢复密钥').fill(key);
  app.answerNextDialog([disk]);
  await Promise.all([page.waitForEvent('load'), page.keyboard.press('Enter')]);
  await page.locator('.sidebar').getByText('春播墒情').first().waitFor();
  // The restore lifts the refusal, and syncing works again.
  expect(await app.call('syncLocalVault')).toMatchObject({ phase: 'ready' });
});

test('quick changes of the local vision settings are all kept, and updates say why they are locked', async () => {
  const app = await launchApp();
  const { page } = app;
  await page.locator('.sidebar').waitFor();
  await page.keyboard.press('ControlOrMeta+,');
  await button(page, '本地视觉').click();
  await page.getByRole('radio', { name: '完全本地' }).check();
  // Clicks all switches within one call in the page, leaving no time for one change to be stored
  // before the next. Changes built on an outdated copy of the settings would undo each other, and
  // some of the three values below would still be true.
  await page.getByRole('switch').evaluateAll((switches: HTMLElement[]) => switches.forEach((input) => input.click()));
  await expect
    .poll(async () => (await app.call('bootstrap')).settings.localVision)
    .toMatchObject({ mode: 'local-only', enableOcr: false, enableDocumentParsing: false, enableGisMetadata: false });
  await button(page, '配置本地服务').click();
  await page.locator('.provider', { hasText: 'Ollama' }).waitFor();

  await button(page, '更新').click();
  await page.getByText('开发模式不启用在线更新；正式签名包才会连接发布源。').waitFor();
});
