// The local identity, and an encrypted copy of the user's data in a folder of their choice.

import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { errorMessage } from '../../contracts/errors.ts';
import { asRecord } from '../../contracts/values.ts';
import type { LocalIdentity, VaultState } from '../../contracts/vault.ts';
import { isFolder } from '../base/is-folder.ts';
import { secureStorageUnavailable } from '../base/platform.ts';
import type { SecretStore } from '../base/secret-store.ts';
import { createSerialQueue } from '../base/serial-queue.ts';
import { loadStateFile, writeStateFile } from '../base/state-file.ts';
import { createFolder } from '../base/synced-write.ts';
import { workerCaller } from '../base/worker-call.ts';
import { now, withoutAbsent } from './stored-values.ts';
import type { ChangeFileFunctions } from './vault/change-files.worker.ts';
import workerFile from './vault/change-files.worker.ts?entry';
import { CHANGE_FORMAT } from './vault/envelope.ts';
import { createFolderWatch } from './vault/folder-watch.ts';
import { identityName, newIdentity, normalizedAvatarDataUrl, portableIdentity } from './vault/identity.ts';
import { assertVaultFolder, claimVaultFolder, restorableVaultId } from './vault/manifest.ts';
import { formatRecoveryKey, newMasterKey, openMasterKey, parseRecoveryKey, sealMasterKey } from './vault/master-key.ts';
import { unpackList } from './vault/packed-list.ts';
import type { VaultSnapshot } from './vault/snapshot.ts';
import { freshVaultConfig, normalizeSelection, readVaultConfig, type VaultConfig } from './vault/vault-config.ts';
import { deviceFolder, listChangeFiles, vaultFolderIn } from './vault/vault-files.ts';

export { packList } from './vault/packed-list.ts';
export { captureStore, type VaultSnapshot } from './vault/snapshot.ts';

export const VAULT_CONFIG_FILE = 'quillfen-vault.json';
const NO_IDENTITY = '请先创建本地身份。';
const DATA_LOST = '本机数据曾丢失，现在同步会掩盖已有备份。请先从加密空间恢复。';

const callWorker = workerCaller<ChangeFileFunctions>(workerFile);

export interface VaultOptions {
  userDataPath: string;
  secrets: SecretStore;
  platform?: NodeJS.Platform;
}

/** As a function, they are made from what the writes before them have left. */
type ConfigChanges = Partial<VaultConfig> | ((config: VaultConfig) => Partial<VaultConfig>);

const problemOf = ({ hasLostData, lastError }: VaultConfig) => (hasLostData ? DATA_LOST : lastError);

/** A change counts only once it is on disk: what the page is told is what the next start finds. */
export class LocalVault {
  private config = freshVaultConfig();
  private readonly filePath: string;
  private readonly secrets: SecretStore;
  private readonly platform: NodeJS.Platform;
  private readonly writeChain = createSerialQueue();
  private readonly syncChain = createSerialQueue();
  private readonly isFolderPresent = createFolderWatch(isFolder);

  constructor({ userDataPath, secrets, platform = process.platform }: VaultOptions) {
    this.filePath = join(userDataPath, VAULT_CONFIG_FILE);
    this.secrets = secrets;
    this.platform = platform;
  }

  async initialize(): Promise<void> {
    this.config = (await loadStateFile(this.filePath, readVaultConfig)) ?? this.config;
    await this.persist();
  }

  /** The store has started anew. What this vault has synced is then only in the vault. */
  async noteFreshStore(): Promise<void> {
    if (this.config.lastSyncAt) await this.persist({ hasLostData: true });
  }

  async state(): Promise<VaultState> {
    const { config } = this;
    const { identity, device, medium, encryptedMasterKey, vaultPath, lastSyncAt, syncSelection } = config;
    return withoutAbsent({
      ...structuredClone({ identity, device, syncSelection }),
      ...(await this.whereabouts(config)),
      medium,
      encrypted: Boolean(encryptedMasterKey) && this.secrets.available(),
      vaultPath,
      lastSyncAt,
      lastError: problemOf(config),
      pendingChanges: 0,
    });
  }

  /** Replaces an earlier identity, with its vault id and its key. */
  async createIdentity(displayName: unknown): Promise<VaultState> {
    const identity = newIdentity(displayName);
    this.requireSecureStorage('创建加密身份');
    return this.change({
      ...freshVaultConfig(this.config.device.id),
      identity,
      vaultId: randomUUID(),
      encryptedMasterKey: sealMasterKey(this.secrets, newMasterKey()),
      vaultPath: undefined,
      lastSyncAt: undefined,
      lastError: undefined,
      hasLostData: undefined,
    });
  }

  async updateIdentity(displayName: unknown): Promise<VaultState> {
    return this.changeIdentity(identityName(displayName));
  }

  async updateAvatar(dataUrl: string): Promise<VaultState> {
    const avatarDataUrl = normalizedAvatarDataUrl(dataUrl);
    if (!avatarDataUrl) throw new Error('头像文件无效，请选择 PNG、JPG 或 WebP 图片。');
    return this.changeIdentity({ avatarDataUrl });
  }

  /** The folder stays remembered. */
  async useLocalOnly(): Promise<VaultState> {
    this.requireIdentity();
    return this.change({ medium: 'local', lastError: undefined });
  }

  async updateSyncSelection(selection: unknown): Promise<VaultState> {
    this.requireIdentity();
    return this.change({ syncSelection: normalizeSelection(selection) });
  }

  async connectFolder(chosenFolder: string): Promise<VaultState> {
    const { identity, vaultId, encryptedMasterKey, device } = this.config;
    if (!identity || !vaultId || !encryptedMasterKey) throw new Error(NO_IDENTITY);
    if (!(await isFolder(chosenFolder))) throw new Error('所选同步介质不是可用文件夹。');
    const vaultFolder = vaultFolderIn(chosenFolder);
    await createFolder(vaultFolder);
    await claimVaultFolder(vaultFolder, vaultId, async () => {
      const found = await callWorker('readLatestSnapshot', { vaultFolder, vaultId, key: this.masterKey() });
      return found.hasFiles && !found.newest;
    });
    await createFolder(deviceFolder(vaultFolder, device.id));
    for (const name of ['objects', 'snapshots']) await createFolder(join(vaultFolder, name));
    const { files } = await listChangeFiles(vaultFolder);
    return this.change(({ hasLostData }) => ({
      medium: 'folder',
      vaultPath: vaultFolder,
      lastError: undefined,
      hasLostData: hasLostData && files.length > 0,
    }));
  }

  /**
   * Hands the newest snapshot's payload to `restore`, and only then takes over the vault's identity and key. So a
   * restore that fails can be repeated, and no sync can bury the snapshot under a nearly empty one.
   */
  async connectExistingFolder(
    chosenFolder: string,
    recoveryKey: string,
    restore: (payload: unknown) => Promise<unknown>,
  ): Promise<VaultState> {
    this.requireSecureStorage('连接加密空间');
    if (!(await isFolder(chosenFolder))) throw new Error('所选位置不是可用文件夹。');
    const vaultFolder = vaultFolderIn(chosenFolder);
    const vaultId = await restorableVaultId(vaultFolder);
    const key = parseRecoveryKey(recoveryKey);
    const { newest, longLists, hasEntries } = await callWorker('readLatestSnapshot', { vaultFolder, vaultId, key });
    if (!newest)
      throw new Error(hasEntries ? '恢复密钥不正确，或同步快照已损坏。' : '该加密空间还没有可恢复的同步快照。');

    for (const [name, list] of Object.entries(longLists)) asRecord(newest.payload)[name] = await unpackList(list);
    await restore(newest.payload);
    await createFolder(deviceFolder(vaultFolder, this.config.device.id));
    return this.change({
      identity: portableIdentity(newest),
      vaultId,
      encryptedMasterKey: sealMasterKey(this.secrets, key),
      medium: 'folder',
      vaultPath: vaultFolder,
      sequence: 0,
      syncSelection: normalizeSelection(asRecord(newest.payload).selection),
      lastSyncAt: newest.createdAt,
      lastError: undefined,
      hasLostData: undefined,
    });
  }

  sync(payload: VaultSnapshot): Promise<VaultState> {
    return this.syncChain(async () => {
      const identityId = this.requireIdentity().id;
      const { medium, vaultPath: vaultFolder, vaultId = '', device } = this.config;
      if (medium !== 'folder' || !vaultFolder)
        throw new Error('当前为仅本机模式，请先选择同步文件夹、NAS 或移动硬盘。');
      if (this.config.hasLostData) throw new Error(DATA_LOST);
      const sequence = this.config.sequence + 1;
      try {
        const key = this.masterKey();
        await assertVaultFolder(vaultFolder, vaultId);
        const head = { format: CHANGE_FORMAT, version: 1, vaultId, device, identityId, sequence } as const;
        await callWorker('writeChangeFile', { vaultFolder, key, record: { ...head, payload } });
        return await this.change({ sequence, lastSyncAt: now(), lastError: undefined });
      } catch (error) {
        await this.persist({ lastError: errorMessage(error) });
        throw error;
      }
    });
  }

  recoveryKey(): string {
    return formatRecoveryKey(this.masterKey());
  }

  vaultPath(): string | undefined {
    return this.config.vaultPath;
  }

  private masterKey(): Buffer {
    return openMasterKey(this.secrets, this.config.encryptedMasterKey);
  }

  private requireIdentity(): LocalIdentity {
    if (!this.config.identity) throw new Error(NO_IDENTITY);
    return this.config.identity;
  }

  private requireSecureStorage(purpose: string): void {
    if (!this.secrets.available()) throw secureStorageUnavailable(purpose, this.platform);
  }

  private async whereabouts(config: VaultConfig): Promise<Pick<VaultState, 'phase' | 'storageLabel'>> {
    const { identity, medium, vaultPath } = config;
    if (!identity) return { phase: 'unconfigured', storageLabel: '尚未创建本地身份' };
    if (medium === 'local') return { phase: 'local', storageLabel: '仅此电脑' };
    if (!vaultPath || !(await this.isFolderPresent(vaultPath)))
      return { phase: 'missing', storageLabel: '同步介质不可用' };
    return { phase: problemOf(config) ? 'error' : 'ready', storageLabel: basename(dirname(vaultPath)) || vaultPath };
  }

  private changeIdentity(changes: Partial<LocalIdentity>): Promise<VaultState> {
    return this.change(() => ({ identity: { ...this.requireIdentity(), ...changes } }));
  }

  private async change(changes: ConfigChanges): Promise<VaultState> {
    await this.persist(changes);
    return this.state();
  }

  private persist(changes: ConfigChanges = {}): Promise<void> {
    return this.writeChain(async () => {
      const config = { ...this.config, ...(typeof changes === 'function' ? changes(this.config) : changes) };
      await writeStateFile(this.filePath, config);
      this.config = config;
    });
  }
}
