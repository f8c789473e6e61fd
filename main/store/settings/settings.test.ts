/*
 * Tests saving of providers, general settings and projects through a real store opened in a
 * temporary folder. The provider cases follow an API key from the form to the disk and back, and
 * check how saved values are normalised. A further test sends refused requests and compares the
 * public settings before and after. The project cases cover the length and order of the list,
 * removal together with tasks, and dropped folders.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import type { ProviderInput, PublicSettings } from '../../../contracts/settings.ts';
import { createSecretStore } from '../../base/secret-store.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { openTestStore } from '../../testing/test-store.ts';

/**
 * The padded name and the doubled slash make trimming and the removal of a single slash visible in
 * the saved provider.
 */
const input: ProviderInput = {
  id: 'qwen',
  name: ' 名 ',
  protocol: 'openai-compatible',
  baseUrl: 'https://x//',
  model: 'm',
};
const projectNames = (settings: PublicSettings) => settings.recentWorkspaces.map(({ name }) => name);

describe('providers', () => {
  test('a key is sealed on disk, hidden from pages, and unreadable but kept without the secret store', async () => {
    const { store, reopen } = await openTestStore();
    const settings = await store.saveProvider({ ...input, apiKey: ' sk-secret ' });
    expect(settings).toMatchObject({ activeProviderId: 'qwen', demoMode: false });
    // Neither the key nor the name of its sealed field may appear in what a page receives.
    expect(JSON.stringify(settings)).not.toMatch(/encryptedApiKey|sk-secret/);
    expect(readFileSync(store.filePath, 'utf8')).not.toContain('sk-secret');
    expect(store.activeProviderKey()).toBe('sk-secret');
    // The requested provider leads the candidates, ahead of the active 'qwen'.
    expect(store.providerCandidates('lmstudio').map(({ provider }) => provider.id)).toEqual([
      'lmstudio',
      'qwen',
      'ollama',
    ]);
    expect(JSON.stringify(store.providerVaultRecords(false))).not.toMatch(/encryptedApiKey|sk-secret/);
    // Only the call with true reveals the key, and in its trimmed form.
    expect(store.providerVaultRecords(true)[2]?.apiKey).toBe('sk-secret');

    // A secret store made from undefined cannot unseal anything. The provider is then unusable but
    // still reports a key, because the sealed text stays in the settings. The fixed platform
    // decides the wording of the refusal below.
    const locked = await reopen({ secrets: createSecretStore(undefined), platform: 'win32' });
    expect(locked.providerRuntime('qwen').usable).toBe(false);
    expect(locked.publicSettings().providers[2]?.hasApiKey).toBe(true);
    await expect(locked.saveProvider({ ...input, id: undefined, apiKey: 'k' })).rejects.toThrow(
      'Windows 安全存储 当前不可用，无法保存 API Key。',
    );
    // Clearing a key needs no sealing, so it works even while the secret store is unavailable.
    const cleared = await locked.saveProvider({ ...input, clearApiKey: true });
    expect(cleared.providers.map(({ hasApiKey }) => hasApiKey)).toEqual(Array(21).fill(false));
  });

  // Each row pairs a change to the input with the fields expected afterwards. In the second, `' a
  // '` is trimmed into a duplicate of 'a' and dropped, and since 'm' is not among the selected
  // models, 'a' becomes the model. In the third, 8,000.4 is saved as 8,000, and needing no key
  // makes the region 'local'.
  test.each<[Partial<ProviderInput>, object]>([
    [{}, { name: '名', baseUrl: 'https://x/', configured: true, selectedModels: ['m'], region: 'domestic' }],
    [{ selectedModels: ['a', ' a ', 'b'] }, { selectedModels: ['a', 'b'], model: 'a' }],
    [
      { contextBudgetTokens: 8_000.4, requiresApiKey: false },
      { contextBudgetTokens: 8_000, region: 'local' },
    ],
    [{ id: undefined }, { id: expect.stringMatching(/^custom-/), custom: true, contextBudgetTokens: 128_000 }],
  ])('saving %j', async (changes, saved) => {
    const { store } = await openTestStore();
    await store.saveProvider({ ...input, ...changes });
    // Saving activates the provider unless told otherwise, so the active provider is the one just
    // saved.
    expect(store.activeProvider()).toMatchObject(saved);
  });

  test('the local vision model lasts as long as its provider can serve it', async () => {
    const { store } = await openTestStore();
    // No list of models is sent, so 'm' becomes the selected model and local vision can name it.
    const { localVision } = await store.saveProvider({ ...input, id: 'ollama' });
    const chosen = { ...localVision, localProviderId: 'ollama', localModel: 'm' };
    expect((await store.saveSettings({ localVision: chosen })).localVision).toEqual(chosen);
    // Saving a provider checks local vision again. Without vision support the choice returns to
    // what it was before.
    expect((await store.saveProvider({ ...input, id: 'ollama', visionTransport: 'none' })).localVision).toEqual(
      localVision,
    );
  });
});

test('a refused request changes no setting', async () => {
  const { store } = await openTestStore();
  const before = store.publicSettings();
  // 7,999 lies one below the lowest budget allowed.
  await expect(store.saveProvider({ ...input, contextBudgetTokens: 7_999 })).rejects.toThrow('上下文预算应为');
  await expect(store.saveProvider({ ...input, authMode: 'x' as never })).rejects.toThrow('API 认证方式无效。');
  // `autoFailover` is valid in both requests, so applying it before the refusal would show in the
  // comparison at the end.
  await expect(store.saveSettings({ autoFailover: true, shortcutOverrides: [] as never })).rejects.toThrow('快捷键');
  await expect(store.saveSettings({ autoFailover: true, workspacePath: join(store.filePath, 'x') })).rejects.toThrow(
    'ENOTDIR',
  );
  // An unknown provider id is ignored and a blank path removes a setting that was never there, so
  // this accepted request changes nothing either.
  expect(await store.saveSettings({ activeProviderId: 'missing', pythonPath: ' ' })).toEqual(before);
});

describe('projects', () => {
  test('the list holds eight, and more only to keep projects that have tasks', async () => {
    const { store, folder } = await openTestStore();
    // Nine folders are opened, and the newest stands first. The oldest, 'a', falls off, while the
    // default workspace stays as a ninth entry because it has tasks.
    for (const name of 'abcdefghi') await store.saveSettings({ workspacePath: join(folder, name) });
    expect(projectNames(store.publicSettings())).toEqual([...'ihgfedcb'.split(''), 'Quillfen Workspace']);
  });

  test('removing a project takes the tasks that no other project contains, and hides it', async () => {
    const { store, workspacePath } = await openTestStore();
    // The inner project lies inside the workspace, so a task created there is contained in both.
    const inner = join(workspacePath, 'inner');
    await store.saveSettings({ workspacePath: inner });
    const { id } = await store.createTask();
    await store.createDelegatedTask({
      parentTaskId: id,
      delegatedByRunId: 'r',
      role: '',
      objective: '',
      expectedOutput: '',
    });
    await store.removeRecentWorkspace(workspacePath);
    // Only the task in the inner project and its delegated child survive the removal of the outer
    // one. `taskTree` lists them in the opposite order.
    expect(store.liveTasks()).toEqual(store.taskTree(id).toReversed());
    // Remembering a removed project does not bring it back: the list is empty once the inner one
    // goes too.
    store.rememberWorkspace(workspacePath);

    expect(await store.removeRecentWorkspace(inner)).toMatchObject({ workspacePath: '', recentWorkspaces: [] });
    expect(store.liveTasks()).toEqual([]);
    expect(store.currentWorkspacePath()).toBe(store.defaultWorkspacePath);
    // Remembering a folder does not open it, so creating a task is still refused.
    store.rememberWorkspace(process.cwd());
    await expect(store.createTask()).rejects.toThrow('请先打开项目文件夹，再新建任务。');
    // Choosing a removed project explicitly does bring it back, at the front.
    expect(projectNames(await store.saveSettings({ workspacePath: inner }))[0]).toBe('inner');
  });

  test('dropped folders open in their order, keep their names, and a file among them opens nothing', async () => {
    const { store, workspacePath } = await openTestStore();
    const root = temporaryFolder({ 'a/x.txt': '', 'b/x.txt': '' });
    await store.renameRecentWorkspace(workspacePath, '  我的   项目 ');
    await expect(store.openWorkspacePaths([''])).rejects.toThrow('请从资源管理器拖入项目文件夹。');
    // The root is a valid folder, yet the file beside it refuses the whole drop; the root is
    // absent from the list checked below.
    await expect(store.openWorkspacePaths([root, join(root, 'a/x.txt')])).rejects.toThrow('只能拖入文件夹：x.txt');
    const settings = await store.openWorkspacePaths([join(root, 'a'), workspacePath, join(root, 'b')]);
    // The outer blanks of the new name are trimmed and the inner run shrinks to one. The name
    // survives the drop, and the first folder dropped becomes the current workspace.
    expect(projectNames(settings)).toEqual(['a', '我的 项目', 'b']);
    expect(settings.workspacePath).toBe(join(root, 'a'));
  });
});
