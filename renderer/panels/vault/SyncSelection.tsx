/*
 * Lets the user tick which kinds of data go into the encrypted snapshot. A tick passes through
 * toggled, which keeps linked items consistent, then through useOrderedSaves to the bridge, and
 * the vault state that comes back replaces the one in the shell's store. There is no separate save
 * button.
 */
import type { VaultSyncSelection } from '../../../contracts/vault.ts';
import { secureStorageLabel } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { Notice, SettingGroup, useOrderedSaves } from '../pieces/pieces.ts';

type SyncItem = keyof VaultSyncSelection;

/**
 * The count changes just the API Key text; the order here is the order on the page.
 */
function syncItems(keyCount: number): { key: SyncItem; label: string; detail: string }[] {
  const keysDetail = keyCount > 0 ? `${keyCount} 个已配置密钥；新设备恢复后可直接使用` : '暂无已配置密钥';
  return [
    { key: 'taskHistory', label: '任务与对话', detail: '任务、消息、计划、结果与归档状态' },
    { key: 'appSettings', label: '应用设置', detail: '专业模式、窗口行为与快捷键' },
    { key: 'modelProviders', label: '模型服务', detail: '服务商、模型、地址与上下文配置' },
    { key: 'apiKeys', label: 'API Key', detail: keysDetail },
    { key: 'skills', label: '技能状态', detail: '已启用、已停用的专业能力状态' },
    { key: 'researchLibrary', label: '文献库', detail: '收藏的论文元数据、DOI 与检索记录' },
  ];
}

/** Keys travel only with their providers. */
function toggled(selection: VaultSyncSelection, key: SyncItem, isTicked: boolean): VaultSyncSelection {
  // Works on a copy and keeps one rule: apiKeys is never turned on without modelProviders. With
  // both on, unticking modelProviders clears both; with both off, ticking apiKeys sets both.
  // Unticking apiKeys leaves the providers ticked.
  const next = { ...selection, [key]: isTicked };
  if (key === 'modelProviders' && !isTicked) next.apiKeys = false;
  if (key === 'apiKeys' && isTicked) next.modelProviders = true;
  return next;
}

export function SyncSelection({ onError }: { onError: (text: string) => void }) {
  const shell = useShell();
  // At zero the API Key box is disabled, yet a stored tick still shows and is counted in the
  // heading.
  const keyCount = useShellState((state) => state.settings.providers.filter(({ hasApiKey }) => hasApiKey).length);
  const { value: selection, change } = useOrderedSaves({
    stored: useShellState((state) => state.vault.syncSelection),
    // Without the desktop bridge this resolves to undefined, which is why onSaved checks for a
    // state before replacing the one in the store.
    save: async (next) => window.quillfen?.updateVaultSyncSelection(next),
    onSaved: (state) => state && shell.replaceVaultState(state),
    fallback: '同步内容设置保存失败',
    onError,
  });
  const items = syncItems(keyCount);

  return (
    <SettingGroup
      title="同步内容"
      hint="只把勾选内容写入端到端加密快照；修改后立即保存。"
      action={
        <span className="aside">
          {items.filter(({ key }) => selection[key]).length} / {items.length}
        </span>
      }
    >
      <div className="vault-items">
        {items.map(({ key, label, detail }) => (
          <label key={key} className="choice" aria-disabled={key === 'apiKeys' && keyCount === 0}>
            <input
              className="check"
              type="checkbox"
              checked={selection[key]}
              disabled={key === 'apiKeys' && keyCount === 0}
              onChange={({ target: { checked } }) => change((current) => toggled(current, key, checked))}
            />
            <span>
              <b>{label}</b>
              {key === 'apiKeys' && <span className="aside caution">敏感</span>}
            </span>
            <span className="hint">{detail}</span>
          </label>
        ))}
      </div>
      {selection.apiKeys && (
        <Notice tone="caution">
          API Key 已纳入端到端加密
          <span className="hint">
            恢复时会在新设备上重新写入{secureStorageLabel}，不会沿用原设备不可迁移的系统密文。
          </span>
        </Notice>
      )}
    </SettingGroup>
  );
}
