/*
 * Turns the desktop bridge's vault calls into handlers that a page can call without awaiting them.
 * `run` looks up the bridge and passes the work to the request runner under an action key.
 * `change` builds on it for calls that return a vault state: `take` puts that state into the shell
 * and shows a toast. Restoring and syncing add a step of their own, a page reload and a state
 * refresh after failure.
 */
import { useState } from 'react';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { VaultState } from '../../../contracts/vault.ts';
import { useRequests } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';

/** Long enough to see the toast. */
const RELOAD_DELAY_MS = 240;

/**
 * The keys under which requests are tracked, and so the values that `busy` can have. Creating and
 * renaming share `identity`.
 */
type Action = 'avatar' | 'identity' | 'local' | 'folder' | 'open' | 'sync' | 'recovery' | 'restore';

/** The page's requests, one at a time, with the one error line that they share. */
export function useVaultActions() {
  const shell = useShell();
  const requests = useRequests<Action>();
  const { error, setError } = requests;
  // A secret: it lives in this page's memory and nowhere else.
  const [recoveryKey, setRecoveryKey] = useState('');

  // Without the bridge, as in a plain browser, `work` is not called and the error line says so.
  const run = async (action: Action, work: (bridge: DesktopBridge) => Promise<unknown>, fallback = '操作失败') => {
    const bridge = window.quillfen;
    if (bridge) await requests.run(fallback, () => work(bridge), action);
    else setError('该功能需要桌面版。');
  };

  /** No state means that the user cancelled a dialog. */
  const take = (state: VaultState | undefined, toast: string) => {
    if (!state) return;
    shell.replaceVaultState(state);
    shell.showToast(toast);
  };
  const change = (action: Action, toast: string, request: (bridge: DesktopBridge) => Promise<VaultState | undefined>) =>
    void run(action, async (bridge) => take(await request(bridge), toast));

  const restore = async (bridge: DesktopBridge, typedKey: string) => {
    const state = await bridge.restoreLocalVault(typedKey);
    take(state, '加密空间已恢复，正在载入同步内容');
    // The reload makes the whole renderer start again from the restored vault. A cancelled dialog
    // gives no state, and then the page must stay as it is.
    if (state) setTimeout(() => window.location.reload(), RELOAD_DELAY_MS);
  };

  /** A failed sync changes the vault's phase too. */
  const sync = (bridge: DesktopBridge) =>
    bridge.syncLocalVault().catch(async (failure: unknown) => {
      // The new state is stored before the failure is thrown on. The throw is needed: it skips
      // `take`, so no success toast appears, and lets the request runner see the error.
      shell.replaceVaultState(await bridge.getLocalVault());
      throw failure;
    });

  return {
    busy: requests.busyKeys.at(-1),
    error,
    setError,
    recoveryKey,
    create: (name: string) => change('identity', '本地加密身份已创建', (bridge) => bridge.createLocalIdentity(name)),
    rename: (name: string) => change('identity', '本地身份已更新', (bridge) => bridge.updateLocalIdentity(name)),
    chooseAvatar: () => change('avatar', '头像已更新', (bridge) => bridge.chooseLocalAvatar()),
    keepLocal: () => change('local', '已切换为仅本机保存', (bridge) => bridge.keepVaultLocalOnly()),
    chooseFolder: () => change('folder', '加密同步空间已连接', (bridge) => bridge.chooseVaultFolder()),
    syncNow: () => change('sync', '加密快照已同步', sync),
    openFolder: () => void run('open', (bridge) => bridge.openVaultFolder()),
    restore: (typedKey: string) => void run('restore', (bridge) => restore(bridge, typedKey), '恢复失败'),
    showRecoveryKey: () => {
      // Here a missing bridge ends the call silently, while the other handlers put a message on
      // the error line.
      if (!window.quillfen) return;
      void run('recovery', async (bridge) => setRecoveryKey(await bridge.getVaultRecoveryKey()), '无法读取恢复密钥');
    },
  };
}

/**
 * Inferred from the hook, so a handler added above reaches components that take `VaultActions`
 * without a second declaration.
 */
export type VaultActions = ReturnType<typeof useVaultActions>;
