/*
 * Connects the local vault with the dialogs, the store, the skills and the research library.
 * Syncing collects a snapshot from these sources and gives it to the vault; restoring runs the
 * other way, with the vault calling back with a payload that is spread over the same three places.
 * The remaining requests read or change the vault's identity, folder and selection. A dialog that
 * the user cancels ends its request with undefined and changes nothing.
 */
import { asRecord, isRecord } from '../../../contracts/values.ts';
import { MAX_RECOVERY_KEY_LENGTH, type VaultState } from '../../../contracts/vault.ts';
import { captureStore, packList } from '../../store/local-vault.ts';
import { createThumbnailer } from '../attachments/thumbnail.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import type { SomeRequests } from './handlers.ts';

const MAX_RESTORED_SKILLS = 2_000;
const AVATAR_FILTER = { name: '图片', extensions: ['png', 'jpg', 'jpeg', 'webp'] };

/**
 * The selection travels inside the snapshot that captureStore builds from the vault's state.
 * Skills and research records are added only when selected, and both must be in place before sync
 * receives the snapshot.
 */
async function syncVault({ localVault, store, skillRegistry, researchLibrary }: Shell): Promise<VaultState> {
  const snapshot = await captureStore(store, await localVault.state());
  if (snapshot.selection.skills) {
    const skills = await skillRegistry.list(store.currentWorkspacePath());
    // Only the id and the switch of a skill are kept, which is what applySnapshot needs to set the
    // states again.
    snapshot.skills = skills.map(({ id, enabled }) => ({ id, enabled }));
  }
  if (snapshot.selection.researchLibrary) snapshot.researchLibrary = await packList(researchLibrary.liveRecords());
  return localVault.sync(snapshot);
}

/**
 * The store is restored first: if it rejects the payload, the skill states and the research
 * library stay untouched. The steps are not one transaction, so a later failure leaves the earlier
 * ones applied.
 */
async function applySnapshot({ store, skillRegistry, researchLibrary }: Shell, payload: unknown): Promise<void> {
  await store.restoreVaultSnapshot(payload);
  const { skills, researchLibrary: records } = asRecord(payload);
  // A payload without a skills list leaves the current states alone. A longer list is cut: of
  // 2,500 entries the first 2,000 are applied.
  if (Array.isArray(skills)) await skillRegistry.applyEnabledStates(skills.slice(0, MAX_RESTORED_SKILLS));
  if (Array.isArray(records)) await researchLibrary.importRecords(records);
}

export function vaultRequests(shell: Shell) {
  const { localVault, dialogs, options } = shell;
  // An avatar has the size and the form of a thumbnail.
  const drawAvatar = createThumbnailer();
  return {
    getLocalVault: () => localVault.state(),
    createLocalIdentity: (_, displayName) => localVault.createIdentity(displayName),
    updateLocalIdentity: (_, displayName) => localVault.updateIdentity(displayName),
    keepVaultLocalOnly: () => localVault.useLocalOnly(),
    syncLocalVault: () => syncVault(shell),
    getVaultRecoveryKey: () => localVault.recoveryKey(),

    async chooseLocalAvatar() {
      const file = await dialogs.chooseFile({ title: '选择本地身份头像', filter: AVATAR_FILTER });
      if (!file) return undefined;
      // A failed drawing becomes undefined, so an unreadable file and an empty result both end in
      // the one message below.
      const dataUrl = await drawAvatar(file).catch(() => undefined);
      demand(dataUrl, '无法读取该图片，请重新选择 PNG、JPG 或 WebP 文件。');
      return localVault.updateAvatar(dataUrl);
    },
    async chooseVaultFolder() {
      const folder = await dialogs.chooseFolder({ title: '选择网盘、NAS、共享文件夹或移动硬盘' });
      return folder ? localVault.connectFolder(folder) : undefined;
    },
    updateVaultSyncSelection(_, selection) {
      demand(isRecord(selection), '同步内容设置无效。');
      return localVault.updateSyncSelection(selection);
    },
    async restoreLocalVault(_, key) {
      // The key is checked before the folder dialog opens, so a malformed one fails at once. The
      // limit counts the trimmed text, while the key is passed on as it was given.
      demand(typeof key === 'string' && key.trim().length <= MAX_RECOVERY_KEY_LENGTH, '恢复密钥格式不正确。');
      const folder = await dialogs.chooseFolder({ title: '选择已有的 .veskvault 所在文件夹' });
      if (!folder) return undefined;
      return localVault.connectExistingFolder(folder, key, (payload) => applySnapshot(shell, payload));
    },
    async openVaultFolder() {
      const folder = localVault.vaultPath();
      // openExternal answers with a problem text instead of throwing, hence the check below.
      // Without a vault folder nothing is opened and the missing path is returned.
      const problem = folder && (await options.system.openExternal(folder));
      if (problem) throw new Error(problem);
      return folder;
    },
  } satisfies SomeRequests;
}
