/*
 * Draws the account menu and, for the layout without a rail, the row that opens it. The vault
 * state in the shell store feeds the avatar, the sync line, the entries and the protection note. A
 * sync started from the menu writes the vault state it gets back into that store, so the result is
 * drawn from there and not from a local copy. When a sync is not possible, the same click leads to
 * the account page instead.
 */
import {
  ArrowsClockwiseIcon,
  CaretUpIcon,
  DevicesIcon,
  GearSixIcon,
  type Icon,
  LockKeyIcon,
  UserCircleIcon,
} from '@phosphor-icons/react';
import { useState } from 'react';
import type { VaultState } from '../../../contracts/vault.ts';
import {
  Avatar,
  classNames,
  IconButton,
  MenuItem,
  measureBox,
  type PopoverProps,
  placeBelow,
  Spinner,
  secureStorageLabel,
  useRequests,
  vaultPhaseTones,
  vaultStatusLine,
  vaultSyncSummary,
} from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { SidebarMenu } from './SidebarMenu.tsx';

const POPOVER_WIDTH_PX = 288;

/**
 * Encryption is tested first, so an unencrypted vault gets the local-mode note whatever its medium
 * is. Of the encrypted ones, only the 'folder' medium is described as end-to-end encrypted; any
 * other medium names the secure storage that guards the key on this machine.
 */
function protectionNote({ medium, encrypted }: VaultState): string {
  if (!encrypted) return '本地模式 · 数据不会发送到 Quillfen 服务器';
  return medium === 'folder' ? '端到端加密 · 仅你的设备可解密' : `本机密钥受${secureStorageLabel}保护`;
}

/** Belongs to the popover, which is placed anew only when it renders itself: a long error makes it taller. */
function useSyncNow(vault: VaultState, openAccount: () => void) {
  const shell = useShell();
  const { isBusy: syncing, error, run } = useRequests();

  const syncNow = () => {
    const bridge = window.quillfen;
    // A sync needs the bridge, an identity and a vault in a folder. If one of them is missing, the
    // click opens the account page, and the openAccount passed in closes the menu before that.
    if (!bridge || !vault.identity || vault.medium !== 'folder') return openAccount();
    void run('同步失败', async () => {
      try {
        shell.replaceVaultState(await bridge.syncLocalVault());
      } catch (failure) {
        // After a failed sync the vault is read again, so that the store holds its present state.
        // The second handler swallows a failure of this read; otherwise its rejection would end
        // the catch block early and replace the first error.
        await bridge.getLocalVault().then(shell.replaceVaultState, () => {
          // The failure of the sync is what the user needs to see.
        });
        // Thrown again so that the promise given to run rejects; without it the failed sync would
        // count as done and no error would appear.
        throw failure;
      }
    });
  };
  return { syncing, error, syncNow };
}

/**
 * On an error only the phase 'ready' is swapped for 'error', and only in a copy for display; any
 * other phase keeps its own title and tone. The error text then takes the place of the detail
 * line. The button is disabled during a sync, so a second click cannot start another one
 * alongside.
 */
function SyncSummary({ vault, syncing, error, syncNow }: { vault: VaultState } & ReturnType<typeof useSyncNow>) {
  // The last success must not head a failure.
  const shown: VaultState = error && vault.phase === 'ready' ? { ...vault, phase: 'error' } : vault;
  const { title, detail, icon: Sign } = vaultSyncSummary(shown);
  return (
    <button type="button" className="row tall" role="menuitem" disabled={syncing} onClick={syncNow}>
      {syncing ? <Spinner /> : <Sign className={classNames('icon', vaultPhaseTones[shown.phase])} />}
      <span className="label">
        {syncing ? '正在写入加密快照' : title}
        <small className={error ? 'problem' : undefined}>{error || detail}</small>
      </span>
    </button>
  );
}

/**
 * Place, opener and close handler come from the caller, which owns the open state. That lets both
 * AccountRow and the rail show this same menu.
 */
export function AccountPopover(layer: Pick<PopoverProps, 'place' | 'opener' | 'onClose'>) {
  const shell = useShell();
  const vault = useShellState((state) => state.vault);
  const { identity, device } = vault;
  // Returns a handler that closes the menu first and then opens the page, so that the menu does
  // not stay over what it led to.
  const leaveFor = (open: () => void) => () => {
    layer.onClose();
    open();
  };
  const openAccount = leaveFor(shell.openAccount);
  const sync = useSyncNow(vault, openAccount);
  const accountEntries: [label: string, icon: Icon][] = identity
    ? [
        ['同步与设备', DevicesIcon],
        ['本地身份', UserCircleIcon],
        ['同步设置', ArrowsClockwiseIcon],
      ]
    : [['创建本地身份', UserCircleIcon]];

  return (
    <SidebarMenu className="account-popover" label="账户" width={POPOVER_WIDTH_PX} {...layer}>
      <header>
        <Avatar identity={identity} />
        <p>
          <strong className="clip">{identity?.displayName ?? 'Quillfen 本地身份'}</strong>
          <small className="clip">{identity ? `${device.name} · 无需登录` : '创建后可启用端到端加密同步'}</small>
        </p>
      </header>
      <hr />
      <SyncSummary vault={vault} {...sync} />
      {accountEntries.map(([label, Sign]) => (
        <MenuItem key={label} label={label} icon={<Sign />} leadsOn run={openAccount} />
      ))}
      <MenuItem label="应用设置" icon={<GearSixIcon />} leadsOn run={leaveFor(() => shell.openSettings())} />
      <hr />
      <p className="note sign">
        <LockKeyIcon />
        {protectionNote(vault)}
      </p>
    </SidebarMenu>
  );
}

/** Stands at the foot of the sidebar in the macOS layout, which has no rail. */
export function AccountRow() {
  const shell = useShell();
  const vault = useShellState((state) => state.vault);
  // The pressed button is itself the open state: an element means open, undefined means closed.
  // The same element is measured to place the popover.
  const [opener, setOpener] = useState<HTMLElement>();
  return (
    <div className="account-row">
      <button
        type="button"
        className="row tall"
        aria-haspopup="menu"
        aria-expanded={Boolean(opener)}
        onClick={(event) => setOpener(opener ? undefined : event.currentTarget)}
      >
        <Avatar identity={vault.identity} />
        <span className="label">
          {vault.identity?.displayName ?? '创建本地身份'}
          <small>{vaultStatusLine(vault)}</small>
        </span>
        <CaretUpIcon className="icon caret" />
      </button>
      <IconButton label="设置" onClick={() => shell.openSettings()}>
        <GearSixIcon />
      </IconButton>
      {opener && (
        <AccountPopover
          place={placeBelow(measureBox(opener), 'left')}
          opener={opener}
          onClose={() => setOpener(undefined)}
        />
      )}
    </div>
  );
}
