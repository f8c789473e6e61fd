/*
 * Draws the account view of an existing identity: name and avatar, storage medium, synced items,
 * device and recovery key. The sections share one VaultActions object, whose busy value names the
 * operation under way. Any value disables the buttons that start another operation, while the
 * exact name decides which button shows the spinner. Errors, including those from the sync
 * selection, meet in the notice at the foot.
 */
import { CheckIcon, CloudIcon, CopyIcon, DesktopIcon, KeyIcon } from '@phosphor-icons/react';
import { type SyntheticEvent, useState } from 'react';
import { type LocalIdentity, MAX_DISPLAY_NAME_LENGTH, type VaultState } from '../../../contracts/vault.ts';
import {
  Avatar,
  classNames,
  IconButton,
  Spinner,
  secureStorageLabel,
  TextButton,
  vaultPhaseTones,
  vaultSyncSummary,
} from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Notice, SettingGroup } from '../pieces/pieces.ts';
import { SyncSelection } from './SyncSelection.tsx';
import type { VaultActions } from './use-vault-actions.ts';

interface SectionProps {
  vault: VaultState;
  actions: VaultActions;
}

/**
 * Each id does double duty: it is compared with vault.medium to mark the current choice and with
 * actions.busy to place the spinner. The choose field names the method to call, and 'as const'
 * keeps it a literal so that actions[choose] can be type-checked.
 */
const media = [
  {
    id: 'local',
    label: '仅保存在此电脑',
    hint: '不创建外部副本，适合单设备使用',
    Sign: DesktopIcon,
    choose: 'keepLocal',
  },
  {
    id: 'folder',
    label: '选择同步文件夹',
    hint: '支持 OneDrive、坚果云、NAS、共享文件夹和移动硬盘',
    Sign: CloudIcon,
    choose: 'chooseFolder',
  },
] as const;

function Overview({ vault, identity, actions }: SectionProps & { identity: LocalIdentity }) {
  // Takes the identity's name only on mounting. A later change of the identity, such as a new
  // avatar, doesn't overwrite what is being typed.
  const [name, setName] = useState(identity.displayName);
  const { title, detail, icon: Sign } = vaultSyncSummary(vault);
  const isBusy = actions.busy !== undefined;
  // Handles the button and Enter in the field alike. The save button is disabled for a blank or
  // unchanged name, compared after trimming: for 'Desk', the entry ' Desk ' counts as unchanged. A
  // disabled submit button also keeps Enter from submitting.
  const rename = (event: SyntheticEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    actions.rename(name);
  };
  return (
    <section className="setting-group vault-overview">
      <IconButton label="更换本地身份头像" tooltip="更换头像" disabled={isBusy} onClick={actions.chooseAvatar}>
        <Avatar identity={identity} />
        {actions.busy === 'avatar' && <Spinner />}
      </IconButton>
      <form onSubmit={rename}>
        <label className="field">
          本地身份
          <input
            className="input"
            maxLength={MAX_DISPLAY_NAME_LENGTH}
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
        </label>
        <TextButton
          type="submit"
          className="large"
          disabled={isBusy || ['', identity.displayName].includes(name.trim())}
        >
          保存
        </TextButton>
        <p className="hint">
          {vault.device.name} · {vault.device.platform}
        </p>
      </form>
      <p className="vault-fact" role="status">
        <Sign className={classNames('icon', vaultPhaseTones[vault.phase])} />
        <span>
          {title}
          <span className="hint">{detail}</span>
        </span>
      </p>
    </section>
  );
}

/**
 * Offers the two media and, for a folder, its place and the buttons to open and sync it. In the
 * 'missing' phase syncing is disabled, but the folder's open button and both choices stay usable,
 * so another folder can be picked.
 */
function Medium({ vault, actions }: SectionProps) {
  const isBusy = actions.busy !== undefined;
  return (
    <SettingGroup title="保存与同步介质" hint="本机始终是主工作介质，同步空间只保存加密增量。">
      <div className="choice-group">
        {media.map(({ id, label, hint, Sign, choose }) => (
          <button
            key={id}
            type="button"
            className="choice"
            aria-pressed={vault.medium === id}
            disabled={isBusy}
            onClick={actions[choose]}
          >
            <Sign />
            <b>{label}</b>
            {actions.busy === id ? <Spinner /> : vault.medium === id && <CheckIcon weight="bold" />}
            <span className="hint">{hint}</span>
          </button>
        ))}
      </div>
      {vault.medium === 'folder' && (
        <div className="vault-fact vault-folder">
          <span>
            <span className="clip">{vault.storageLabel}</span>
            <span className="hint clip" title={vault.vaultPath}>
              {vault.vaultPath}
            </span>
          </span>
          <TextButton disabled={isBusy} onClick={actions.openFolder}>
            打开
          </TextButton>
          <TextButton className="primary" disabled={isBusy || vault.phase === 'missing'} onClick={actions.syncNow}>
            {actions.busy === 'sync' && <Spinner />}
            立即同步
          </TextButton>
        </div>
      )}
    </SettingGroup>
  );
}

/**
 * The recovery key isn't kept here. It is read from the actions, and as long as it is empty the
 * row with the key and its copy button is not drawn.
 */
function Recovery({ actions, onRestore }: { actions: VaultActions; onRestore: () => void }) {
  const { busy, recoveryKey, showRecoveryKey } = actions;
  const shell = useShell();
  // The toast follows the finished write, so a refused clipboard access doesn't announce a copy.
  const copyKey = () =>
    void shell.attempt('复制失败', async () => {
      await navigator.clipboard.writeText(recoveryKey);
      shell.showToast('恢复密钥已复制');
    });
  return (
    <SettingGroup
      title="加密与恢复"
      hint="恢复密钥可用于后续连接新设备，请离线妥善保管。"
      action={
        <>
          <TextButton disabled={busy !== undefined} onClick={onRestore}>
            从加密空间恢复
          </TextButton>
          <TextButton disabled={busy !== undefined} onClick={showRecoveryKey}>
            {busy === 'recovery' ? <Spinner /> : <KeyIcon />}
            显示恢复密钥
          </TextButton>
        </>
      }
    >
      {recoveryKey && (
        <div className="vault-fact">
          <code className="code">{recoveryKey}</code>
          <TextButton onClick={copyKey}>
            <CopyIcon />
            复制
          </TextButton>
        </div>
      )}
    </SettingGroup>
  );
}

interface VaultAccountProps extends SectionProps {
  /**
   * Passed apart from the vault, whose own identity may be absent; the sections can then rely on
   * having one.
   */
  identity: LocalIdentity;
  onRestore: () => void;
}

/**
 * SyncSelection gets only the error handler, not the busy state, so its boxes can still be ticked
 * while another operation runs.
 */
export function VaultAccount({ vault, identity, actions, onRestore }: VaultAccountProps) {
  return (
    <div>
      <Overview vault={vault} identity={identity} actions={actions} />
      <Medium vault={vault} actions={actions} />
      <SyncSelection onError={actions.setError} />
      <SettingGroup
        title="当前设备"
        hint={`设备私钥受${secureStorageLabel}保护。`}
        action={<span className="aside">1 台</span>}
      >
        <p className="vault-fact">
          <DesktopIcon />
          <span>
            {vault.device.name}
            <span className="hint">{vault.device.platform}</span>
          </span>
          <span className="sign good">当前设备</span>
        </p>
      </SettingGroup>
      <Recovery actions={actions} onRestore={onRestore} />
      <SettingGroup
        title="未勾选内容始终留在本机"
        hint={
          <>
            项目绝对路径、终端环境、缓存及大型原始数据文件不会写入 <code>.veskvault</code>；API Key
            仅在你明确勾选后进入加密快照。
          </>
        }
      />
      <footer className="sticky-notice">
        <Notice tone="danger">{actions.error}</Notice>
      </footer>
    </div>
  );
}
