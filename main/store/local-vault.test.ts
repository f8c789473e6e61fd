/*
 * Exercises the vault on temporary folders: the format of its change files, the choice of snapshot
 * for a restore, the cases it must refuse, and the way a snapshot merges into a store. The helper
 * installation plays one computer with its own store, user data and secret, and connected adds an
 * identity and a sync folder. Tests with several computers call them repeatedly and share just the
 * folder and the recovery key. Between calls, files are renamed, cut short or removed to act out
 * damage.
 */
import { createDecipheriv, randomBytes } from 'node:crypto';
import { cpSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { Task } from '../../contracts/task.ts';
import { createSecretStore } from '../base/secret-store.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { openTestStore } from '../testing/test-store.ts';
import { captureStore, LocalVault, VAULT_CONFIG_FILE } from './local-vault.ts';
import { DAY_MS } from './stored-values.ts';
import { message } from './testing/records.ts';
import { createFolderWatch } from './vault/folder-watch.ts';
import { initials } from './vault/identity.ts';
import { formatRecoveryKey, parseRecoveryKey } from './vault/master-key.ts';

const OTHER_VAULT = '该文件夹已属于另一个 Quillfen 加密空间';

/**
 * The files given are laid in the user data folder before the vault first initializes. openVault
 * makes another vault over the same folder and secret, as a restart would, so it shows what was
 * really saved.
 */
async function installation(files: Record<string, string> = {}) {
  const { store } = await openTestStore();
  const options = { userDataPath: temporaryFolder(files), secrets: createSecretStore(randomBytes(32)) };
  async function openVault(): Promise<LocalVault> {
    const opened = new LocalVault(options);
    await opened.initialize();
    return opened;
  }
  const vault = await openVault();
  return {
    store,
    vault,
    openVault,
    userData: options.userDataPath,
    // Captures the store anew at each call, so a sync carries the tasks as they are at that
    // moment.
    sync: async () => vault.sync(await captureStore(store, await vault.state())),
    restore: (folder: string, key: string) =>
      vault.connectExistingFolder(folder, key, (payload) => store.restoreVaultSnapshot(payload)),
  };
}

async function connected() {
  const computer = await installation();
  const disk = temporaryFolder();
  // The stray spaces are deliberate: the tests expect the name to come back as "Soil Lab".
  await computer.vault.createIdentity('  Soil   Lab ');
  const { device } = await computer.vault.connectFolder(disk);
  const changes = join(disk, '.veskvault', 'changes', device.id);
  return { ...computer, disk, device, changes, manifest: join(disk, '.veskvault', 'vault.json') };
}

// Decrypts a change file with node:crypto alone and not with the vault's own reader, so a change
// to the format fails here even if writer and reader still agree with each other.
test('a change file is what its format says, and holds nothing that ties a task to this computer', async () => {
  const { store, vault, sync, changes, manifest, device } = await connected();
  await store.createTask('空任务');
  const { id } = await store.createTask('有机碳');
  // The path stands for something private to this computer. The file name may travel, its folder
  // may not.
  const attachment = { id: 'a', name: '', path: '/private/plots.csv', kind: 'table', size: 1, sizeLabel: '1 B' };
  await store.updateTask(id, (task) =>
    task.messages.push(Object.assign(message('m', 'user'), { attachments: [attachment] })),
  );
  // Two syncs, so that the number 2 can be checked in the file name, in the authenticated data and
  // in the content.
  await sync();
  await sync();

  const name = readdirSync(changes)[1] ?? '';
  expect(name).toMatch(/^0000000002-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.qfc$/);
  const envelope = JSON.parse(readFileSync(join(changes, name), 'utf8'));
  const bytes = (member: string) => Buffer.from(envelope[member], 'base64url');
  const decipher = createDecipheriv('aes-256-gcm', parseRecoveryKey(vault.recoveryKey()), bytes('iv'));
  // Vault id, device id and sequence are authenticated along with the content. If one of them
  // differed, final() below would throw.
  decipher.setAAD(Buffer.from(`${JSON.parse(readFileSync(manifest, 'utf8')).vaultId}:${device.id}:2`));
  const text = Buffer.concat([
    decipher.setAuthTag(bytes('tag')).update(bytes('ciphertext')),
    decipher.final(),
  ]).toString();
  expect(JSON.parse(text)).toMatchObject({
    format: 'quillfen-change',
    sequence: 2,
    payload: {
      schema: 2,
      identity: { displayName: 'Soil Lab', initials: 'SL' },
      tasks: expect.arrayContaining([expect.objectContaining({ title: '空任务' })]),
    },
  });
  expect(text).toContain('"name":"plots.csv"');
  expect(text).not.toMatch(/private|workspacePath|"environment"|"apiKey"/);
});

// The third change of the first device is made unreadable in both places where it lies, so the
// restore has to fall back to the second device's snapshot, which is older than the damaged one
// but newer than the first device's earlier two.
test('the newest readable snapshot of any device wins, whatever its number', async () => {
  const first = await connected();
  const key = first.vault.recoveryKey();
  await first.sync();
  await first.sync();
  const second = await installation();
  await second.restore(first.disk, key);
  await second.store.createTask('第二台');
  const { device } = await second.sync();
  await first.store.createTask('损坏');
  await first.sync();
  // The third file, index 2, is the one that holds the task that must not come back.
  const damaged = readdirSync(first.changes)[2] ?? '';
  // In another device's folder, the intact file fails its authentication.
  cpSync(join(first.changes, damaged), join(first.changes, '..', device.id, damaged));
  writeFileSync(join(first.changes, damaged), '{"version":');

  const third = await installation();
  expect(await third.restore(first.disk, key)).toMatchObject({ phase: 'ready', identity: { displayName: 'Soil Lab' } });
  const titles = third.store.liveTasks().map(({ title }) => title);
  expect(titles).toContain('第二台');
  expect(titles).not.toContain('损坏');
  expect(third.vault.recoveryKey()).toBe(key);
});

// Renaming the first change file puts its time 90 days ahead, as if the clock had been wrong and
// then set right. The next file must not sort before it, yet lastSyncAt must still tell the real
// time.
test('after one sync under a clock that is ahead, the next one is the newest all the same', async () => {
  const { store, vault, sync, changes, disk, openVault } = await connected();
  const ahead = Date.now() + 90 * DAY_MS;
  await sync();
  const [name = ''] = readdirSync(changes);
  const stamp = new Date(ahead).toISOString().replace(/[:.]/g, '-');
  renameSync(join(changes, name), join(changes, `0000000001-${stamp}.qfc`));
  // A leftover of an interrupted write. It must not use up number 2, and the exact listing below
  // also requires it to be gone after the sync.
  writeFileSync(join(changes, '0000000002-x.qfc.7.tmp'), 'half');
  await store.createTask('新');
  const { lastSyncAt = '' } = await sync();
  expect(Date.parse(lastSyncAt)).toBeLessThan(ahead);
  // The first 21 characters are ten digits, a dash and the ten of the date. The second file has
  // taken on the date that lies ahead.
  expect(readdirSync(changes).map((file) => file.slice(0, 21))).toEqual([
    `0000000001-${stamp.slice(0, 10)}`,
    `0000000002-${stamp.slice(0, 10)}`,
  ]);

  const other = await installation();
  await other.restore(disk, vault.recoveryKey());
  expect(other.store.liveTasks().map(({ title }) => title)).toContain('新');
  // Two changes of the identity at once are both kept.
  await Promise.all([vault.updateIdentity('甲'), vault.updateAvatar('data:image/png;base64,AAAA')]);
  // Read through a reopened vault, so both changes must have reached the disk.
  expect((await (await openVault()).state()).identity).toMatchObject({
    displayName: '甲',
    avatarDataUrl: expect.stringContaining('AAAA'),
  });
});

// The first note comes before any sync, when there is no backup to hide, and the sync still goes
// through. After a sync the same note blocks further ones, and the block outlasts a restart.
test('a store that has lost its tasks buries no backup', async () => {
  const { vault, sync, disk, openVault } = await connected();
  await vault.noteFreshStore();
  await sync();
  await vault.noteFreshStore();
  const reopened = await openVault();
  expect(await reopened.state()).toMatchObject({ phase: 'error', lastError: expect.stringContaining('曾丢失') });
  // Choosing the same folder again does not lift the block, since the earlier backup lies there.
  // Connecting an empty folder further down does.
  await reopened.connectFolder(disk);
  const { store } = await openTestStore();
  const syncAnew = async () => reopened.sync(await captureStore(store, await reopened.state()));
  await expect(syncAnew()).rejects.toThrow('本机数据曾丢失，现在同步会掩盖已有备份。请先从加密空间恢复。');
  await reopened.connectFolder(temporaryFolder());
  expect((await syncAnew()).phase).toBe('ready');
});

// Three failures are tried: a key that is wrong, a store that cannot take the snapshot, and a
// vault folder without change files.
test('a restore that fails takes over nothing', async () => {
  const { disk, vault: original, sync } = await connected();
  await sync();
  const { vault, openVault, restore } = await installation();
  // The random key is well-formed, so the refusal comes from the decryption and not from parsing.
  await expect(restore(disk, formatRecoveryKey(randomBytes(32)))).rejects.toThrow('恢复密钥不正确，或同步快照已损坏。');
  const failing = vault.connectExistingFolder(disk, original.recoveryKey(), () =>
    Promise.reject(new Error('磁盘已满')),
  );
  await expect(failing).rejects.toThrow('磁盘已满');
  // Checked in the running vault and in a reopened one, since a failed restore must leave nothing
  // in memory or on disk.
  for (const seen of [vault, await openVault()]) expect((await seen.state()).phase).toBe('unconfigured');
  rmSync(join(disk, '.veskvault', 'changes'), { recursive: true });
  await expect(restore(disk, original.recoveryKey())).rejects.toThrow('该加密空间还没有可恢复的同步快照。');
});

// A manifest that names another vault, one cut short and one that is gone must each lead to the
// same refusal as long as the change files do not belong to the vault that asks. A damaged
// manifest stops even its owner.
test('no manifest is ever written over the change files of another vault', async () => {
  const { disk, vault, sync, manifest } = await connected();
  await sync();
  const stranger = (await connected()).vault;
  await expect(stranger.connectFolder(disk)).rejects.toThrow(OTHER_VAULT);
  writeFileSync(manifest, '{"format": "quill');
  await expect(vault.connectFolder(disk)).rejects.toThrow(OTHER_VAULT);
  rmSync(manifest);
  await expect(stranger.connectFolder(disk)).rejects.toThrow(OTHER_VAULT);

  // A sync does not replace the lost manifest. Connecting again does, and it accepts the inner
  // vault folder as well as the one around it.
  await expect(sync()).rejects.toThrow('ENOENT');
  expect((await vault.state()).phase).toBe('error');
  expect((await vault.connectFolder(join(disk, '.veskvault'))).phase).toBe('ready');
});

// Just the vault's folder is moved away while its parent stays, so a sync that created folders as
// needed would succeed here and start an empty vault.
test('an unplugged disk is missing, and a sync creates nothing in its place', async () => {
  const { disk, vault, sync } = await connected();
  renameSync(join(disk, '.veskvault'), join(disk, 'away'));
  await expect(sync()).rejects.toThrow();
  expect(await vault.state()).toMatchObject({ phase: 'missing', storageLabel: '同步介质不可用' });
  await vault.useLocalOnly();
  await expect(sync()).rejects.toThrow('当前为仅本机模式');
  // Being refused in local-only mode is no failure of the vault, so it leaves no error behind.
  expect((await vault.state()).lastError).toBeUndefined();
});

test('a silent drive counts as present, and is asked only once', async () => {
  // A promise that never settles plays a network drive that does not answer. The second question
  // must be met without starting another check while the first still hangs.
  const isFolder = vi.fn(() => new Promise<boolean>(() => undefined));
  const isPresent = createFolderWatch(isFolder);
  expect([await isPresent('/nas'), await isPresent('/nas')]).toEqual([true, true]);
  expect(isFolder).toHaveBeenCalledOnce();
});

// The configuration breaks off in the middle of the encrypted key. The vault starts unconfigured,
// but the text must survive under another name.
test('an unusable configuration is set aside, since it may hold the only key', async () => {
  const { userData, vault } = await installation({ [VAULT_CONFIG_FILE]: '{"encryptedMasterKey": "abc' });
  expect((await vault.state()).phase).toBe('unconfigured');
  const aside = readdirSync(userData).find((name) => name.includes('unreadable')) ?? '';
  expect(readFileSync(join(userData, aside), 'utf8')).toContain('abc');
});

// The data file is cut short before the store opens. The refusal comes from captureStore, before a
// sync could present the emptied store as the newest state.
test('a store that found no usable copy refuses to be synced', async () => {
  const userDataPath = temporaryFolder({ 'quillfen-data.json': '{"version' });
  const { store } = await openTestStore({ userDataPath });
  await expect(captureStore(store, await (await connected()).vault.state())).rejects.toThrow('只读恢复模式');
});

test('a configuration that cannot be written changes nothing', async () => {
  const { vault, userData } = await connected();
  // A folder placed where the temporary file should go makes the write fail. The key in memory
  // must then still be the one on disk.
  mkdirSync(join(userData, `${VAULT_CONFIG_FILE}.${process.pid}.tmp`));
  const key = vault.recoveryKey();
  await expect(vault.createIdentity('另一个')).rejects.toThrow();
  expect(vault.recoveryKey()).toBe(key);
});

test('recovery keys are read however they were copied', () => {
  const key = randomBytes(32);
  const text = formatRecoveryKey(key);
  expect(text).toHaveLength(80);
  // Lower case, spaces for dashes, a line break at the end, no dashes at all, and a copy without
  // its first four characters must all give the same bytes.
  for (const copy of [text.toLowerCase(), ` ${text.replaceAll('-', ' ')}\n`, text.replaceAll('-', ''), text.slice(4)]) {
    expect(parseRecoveryKey(copy)).toEqual(key);
  }
  // One character too few or too many is refused and not cut or padded.
  for (const wrong of [text.slice(0, -1), `${text}0`]) expect(() => parseRecoveryKey(wrong)).toThrow('格式不正确');
  // The last name begins with a character made of two UTF-16 units, which must not be split in
  // half.
  expect(['Soil Lab', 'soil', '土壤实验室', 'Soil 实验室', '𠮷田'].map(initials)).toEqual(['SL', 'S', '土', 'S', '𠮷']);
});

// Of the five tasks two are taken over: the idle one that the snapshot has in a later state, and
// the one unknown here. The equally old, the running and the incomplete one are left out.
test('a restore keeps newer and busy tasks, and brings no run back', async () => {
  const { store, workspacePath } = await openTestStore();
  const [newer, busy, older] = [
    await store.createTask('新'),
    await store.createTask('忙'),
    await store.createTask('旧'),
  ];
  await store.updateTask(busy.id, (task) => Object.assign(task, { status: 'running', activeRunId: 'run' }));
  await store.updateTask(older.id, (task) => Object.assign(task, { workspacePath: '/elsewhere' }));
  const carried = ({ id }: Pick<Task, 'id'>, updatedAt: string) => ({ id, title: '快照', updatedAt });
  // Was waiting for approval on another computer. No run stands behind it here, so its run id
  // goes, its message becomes interrupted, its approval expires, and it gets this store's
  // workspace.
  const active = {
    ...carried({ id: 'active' }, '2020-01-01T00:00:00.000Z'),
    status: 'waiting_approval',
    activeRunId: 'run',
    workspacePath: '/foreign',
    messages: [{ id: 'm', role: 'assistant', status: 'streaming', attachments: [{ name: 'plots.csv' }] }],
    approvals: [{ id: 'a', status: 'pending' }],
  };
  const future = '2999-01-01T00:00:00.000Z';
  const tasks = [carried(newer, newer.updatedAt), carried(busy, future), carried(older, future), active, { id: 'x' }];

  expect(await store.restoreVaultSnapshot({ tasks })).toEqual({ tasks: 2, providers: 0, apiKeys: 0, settings: false });
  expect([newer, busy, older].map(({ id }) => store.getTask(id)?.title)).toEqual(['新', '忙', '快照']);
  // The snapshot names no workspace for this task, so the local one stays.
  expect(store.getTask(older.id)?.workspacePath).toBe('/elsewhere');
  expect(store.getTask('active')).not.toHaveProperty('activeRunId');
  expect(store.getTask('active')).toMatchObject({
    status: 'interrupted',
    workspacePath,
    messages: [{ status: 'interrupted', attachments: [{ path: 'plots.csv' }] }],
    approvals: [{ status: 'expired' }],
  });
});

// A new store comes with sample tasks. One is worked on at the first computer, another is deleted
// at the second; the rest are untouched on both sides and must not appear twice.
test('a restore brings a sample task only when it was worked on or is missing here', async () => {
  const original = await connected();
  const [used, missing] = original.store.liveTasks().slice(1);
  await original.store.updateTask(used?.id ?? '', (task) => task.messages.push(message('m', 'user')));
  await original.sync();
  const { store, restore } = await installation();
  const titles = () => store.liveTasks().map(({ title }) => title);
  const samples = titles();
  await store.deleteTask(store.liveTasks().find(({ title }) => title === missing?.title)?.id ?? '');
  await restore(original.disk, original.vault.recoveryKey());
  // The used sample arrives beside the local one of the same title, so that title is expected
  // twice, and the deleted one is back. Sorting leaves the order out of the comparison.
  expect(titles().sort()).toEqual([...samples, used?.title ?? ''].sort());
});

test('a task that changes while a restore is reading stays, and what is restored reaches the disk', async () => {
  const { store, reopen } = await openTestStore();
  const [started, idle] = [await store.createTask('甲'), await store.createTask('乙')];
  await store.updateTask(idle.id, (task) => Object.assign(task, { workspacePath: '/elsewhere' }));
  const tasks = [started, idle].map(({ id }) => ({ id, title: '快照', updatedAt: '2999-01-01T00:00:00.000Z' }));
  // Both start together, so the run begins while the restore is under way. The snapshot's later
  // date must not win over a task that has become busy in the meantime.
  await Promise.all([
    store.restoreVaultSnapshot({ tasks }),
    store.updateTask(started.id, (task) => Object.assign(task, { status: 'running', activeRunId: 'run' })),
  ]);
  // Reopening reads the store back from disk, so a result held just in memory would fail.
  const reopened = await reopen();
  expect(reopened.getTask(started.id)?.title).toBe('甲');
  expect(reopened.getTask(idle.id)).toMatchObject({ title: '快照', workspacePath: '/elsewhere' });
});

test('a restore merges providers, and one that comes without a key keeps its own', async () => {
  const { store } = await openTestStore();
  const provider = {
    id: 'lab',
    name: '实验室',
    protocol: 'ollama',
    baseUrl: 'http://lab/',
    model: 'vl',
    configured: true,
  };
  // Gives the provider its key, with spaces that are expected to be trimmed.
  await store.restoreVaultSnapshot({ providers: [{ ...provider, apiKey: ' secret ' }] });
  const localVision = { mode: 'local-only', localProviderId: 'lab', localModel: 'vl' };
  // This time there is no plain key. The encrypted one comes from elsewhere and is not used, so
  // apiKeys counts 0 and the earlier key stays. The provider with the unknown protocol is dropped,
  // which leaves one.
  const counts = await store.restoreVaultSnapshot({
    preferences: { activeProviderId: 'lab', localVision },
    providers: [
      { ...provider, region: 'local', contextBudgetTokens: 4_000, encryptedApiKey: 'foreign' },
      { ...provider, id: 'odd', protocol: 'unknown' },
    ],
  });
  expect(counts).toEqual({ tasks: 0, providers: 1, apiKeys: 0, settings: true });
  // The address loses its final slash, and a context budget of 4,000 is raised to 8,000.
  expect(store.activeProvider()).toMatchObject({
    baseUrl: 'http://lab',
    selectedModels: ['vl'],
    contextBudgetTokens: 8_000,
  });
  expect(store.activeProviderKey()).toBe('secret');
  expect(store.publicSettings().localVision).toMatchObject(localVision);
  await expect(store.restoreVaultSnapshot(null)).rejects.toThrow('同步快照内容无效。');
});
