/*
 * Drives the settings pages in the application's window and compares what they show with what main
 * reports through `bootstrap`. A provider form is taken from a missing key to an answered prompt
 * and back to a cleared provider, with the local model service behind its base URL. Values that
 * are stored without a save button are polled, because the page gives no sign when they arrive.
 * The steps build on each other: the key typed before leaving the form is the one later found in
 * the prompt's request.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launchApp } from './harness/app.ts';
import { button, promptBox, sendPrompt } from './harness/user.ts';

const KEY = 'sk-typed-into-the-form';

test("a provider's key and model are entered in the form, answer a prompt, and are cleared again", async () => {
  const app = await launchApp();
  const { page, model } = app;
  model.answerWith(() => '你好，表单里的模型已经接通。');
  model.models = ['field-model', 'other-model'];
  const navigation = page.getByRole('navigation', { name: '设置导航' });
  // Asks main anew on each call, so it can be handed to `expect.poll` as it is.
  const stored = async () => (await app.call('bootstrap')).settings.providers.find(({ id }) => id === 'deepseek');
  // Narrows the list by search and opens the first hit, which also leaves the form that was open
  // before.
  const openProvider = async (name: string) => {
    await page.getByLabel('搜索设置', { exact: true }).fill(name);
    await navigation.locator('.provider-row').first().click();
  };

  await promptBox(page).waitFor();
  await page.keyboard.press('Control+n');
  await page.keyboard.press('Control+Comma');
  await openProvider('deepseek');
  await page.getByText('高级连接设置').click();
  await page.getByLabel('API Base URL').fill(model.baseUrl);
  await page.getByLabel('上下文预算').clear();
  // Typed key by key, so the field passes through 6, 64, 640 and 6400 before it holds 64000.
  await page.getByLabel('上下文预算').pressSequentially('64000');
  await page.getByLabel('手动输入模型 ID').fill('field-model');
  await page.keyboard.press('Enter');
  await button(page, '保存并使用').click();
  // Saving without a key is refused with this message, and the provider stays unconfigured.
  await page.getByText('请先填写并保存此服务商需要的密钥。').waitFor();

  // Leaving at once loses nothing of what was typed
  await page.getByLabel('DeepSeek API Key').fill(KEY);
  await openProvider('ollama');
  // The key and the budget are stored just by leaving the form, but `configured` stays false until
  // the provider is saved for use.
  await expect.poll(stored).toMatchObject({ hasApiKey: true, configured: false, contextBudgetTokens: 64_000 });
  await openProvider('deepseek');
  expect(await page.getByLabel('DeepSeek API Key').inputValue()).toBe(KEY);
  await button(page, '检测连接与模型').click();
  // The count of 2 comes from `model.models`, set at the start.
  await page.getByText(/ms · 2 个在线模型$/).waitFor();
  await page.getByRole('button', { name: /^other-model/ }).click();
  await button(page, '保存并使用').click();

  await sendPrompt(page, '你好');
  await page.locator('.answer', { hasText: '表单里的模型已经接通' }).waitFor();
  // The model entered by hand still answers; choosing `other-model` only added it to the
  // selection.
  expect(model.requests[0]).toMatchObject({
    headers: { authorization: `Bearer ${KEY}` },
    body: { model: 'field-model' },
  });
  expect(await stored()).toMatchObject({ configured: true, selectedModels: expect.arrayContaining(['other-model']) });
  // Main knows the key, yet the data file must not hold it as readable text.
  expect(readFileSync(join(app.userData, 'quillfen-data.json'), 'utf8')).not.toContain(KEY);

  await page.keyboard.press('Control+Comma');
  await navigation.getByRole('button', { name: /DeepSeek.*可用/ }).click();
  await button(page, '一键清除').click();
  // Escape dismisses the confirmation without clearing anything, so the button has to be pressed
  // again.
  await page.keyboard.press('Escape');
  await button(page, '一键清除').click();
  await button(page, '确认清除').click();
  // Clearing removes the key and the models but keeps the address that was typed.
  await expect
    .poll(stored)
    .toMatchObject({ hasApiKey: false, configured: false, selectedModels: [], baseUrl: model.baseUrl });
});

test('the navigation finds sections, and a choice is stored at once', async () => {
  const app = await launchApp();
  const { page } = app;
  await promptBox(page).waitFor();
  await page.keyboard.press('Control+Comma');
  const navigation = page.getByRole('navigation', { name: '设置导航' });
  // Collects section labels and the note together, so an empty result is seen as its message
  // rather than as an empty list.
  const found = async (search: string) => {
    await page.getByLabel('搜索设置', { exact: true }).fill(search);
    return navigation.locator('section .label, .note').allTextContents();
  };
  expect(await found('个人')).toEqual(['常规', '外观', '键盘快捷键', '更新']);
  // The spaces around the term are ignored, and 键位 is found although the label does not contain
  // it.
  expect(await found(' 键位 ')).toEqual(['键盘快捷键']);
  expect(await found('无此设置')).toEqual(['未找到相关设置']);
  // The search would otherwise keep hiding the sections that are clicked next.
  await button(page, '清空设置搜索').click();

  await page.getByRole('radio', { name: /^退出 Quillfen/ }).check();
  await expect.poll(async () => (await app.call('bootstrap')).settings.windowCloseBehavior).toBe('quit');
  await button(navigation, '外观').click();
  await page.getByRole('radiogroup', { name: '强调色' }).waitFor();
  await button(navigation, '更新').click();
  await page.getByText('更新锁定').waitFor();
  expect(await button(page, '检查更新').isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  await promptBox(page).waitFor();
});
