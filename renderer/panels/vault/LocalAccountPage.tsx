/*
 * Draws the full page for the local identity and its encrypted space. The body follows the vault
 * state in the shell's store: VaultAccount once there is an identity, VaultOnboarding before that
 * or while the user restores from another space. Both work through one set of actions. While the
 * page is open it also takes Escape for itself and rereads the vault state whenever the window
 * gets the focus.
 */
import '../settings/settings.css';
import './vault.css';

import { ArrowLeftIcon, UserCircleIcon } from '@phosphor-icons/react';
import { useEffect, useRef, useState } from 'react';
import { Avatar, isComposing, useLayerFocus, vaultStatusLine } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { useVaultActions } from './use-vault-actions.ts';
import { VaultAccount } from './VaultAccount.tsx';
import { VaultOnboarding } from './VaultOnboarding.tsx';

const TITLE = '本地身份与加密空间';

/** Takes the key before any other handler, except from a dialog that lies above the page. */
function useEscapeFirst(close: () => void): void {
  useEffect(() => {
    const handleKey = (event: KeyboardEvent) => {
      // An event from inside a modal dialog is left alone, so Escape there doesn't close the page
      // beneath it.
      const isInDialog = event.target instanceof Element && event.target.closest('[aria-modal]');
      // During text composition Escape belongs to the input method.
      if (event.key !== 'Escape' || isComposing(event) || isInDialog) return;
      event.preventDefault();
      // Also holds back listeners added to the window later, which stopPropagation alone would let
      // run.
      event.stopImmediatePropagation();
      close();
    };
    // The capture phase on the window comes before handlers on the elements below. Removal needs
    // the same flag, or the listener would stay.
    window.addEventListener('keydown', handleKey, true);
    return () => window.removeEventListener('keydown', handleKey, true);
  }, [close]);
}

/** The disk may have been plugged in or pulled out while the user was elsewhere. */
function useFreshVaultState(): void {
  const { store, replaceVaultState } = useShell();
  useEffect(() => {
    const refresh = () => {
      // Remembered to notice a change during the read: if the store holds another object by then,
      // the answer may be older than it and is dropped.
      const known = store.get().vault;
      window.quillfen?.getLocalVault().then(
        (state) => store.get().vault === known && replaceVaultState(state),
        (error: unknown) => console.error('Failed to read the vault state', error),
      );
    };
    // Read once right away, as the focus event comes only when the user returns to the window.
    refresh();
    window.addEventListener('focus', refresh);
    return () => window.removeEventListener('focus', refresh);
  }, [store, replaceVaultState]);
}

export function LocalAccountPage() {
  const shell = useShell();
  const vault = useShellState((state) => state.vault);
  const actions = useVaultActions();
  // Brings up the onboarding although an identity exists. Only then does it get onLeave, since
  // without an identity there is no account view to go back to.
  const [isRestoring, setRestoring] = useState(false);
  const page = useRef<HTMLDivElement>(null);
  useLayerFocus(page);
  useEscapeFirst(shell.closeAccount);
  useFreshVaultState();

  return (
    <div ref={page} className="settings vault-page" tabIndex={-1}>
      <nav className="settings-nav" aria-label="本地身份导航">
        <button type="button" className="row" onClick={shell.closeAccount}>
          <ArrowLeftIcon />
          <span className="label">返回应用</span>
        </button>
        <section>
          <h3 className="group-title">个人</h3>
          <p className="row" aria-current="page">
            <UserCircleIcon weight="fill" />
            <span className="label">{TITLE}</span>
          </p>
        </section>
        <footer className="vault-fact">
          <Avatar identity={vault.identity} />
          <span>
            <span className="clip">{vault.identity?.displayName ?? '尚未创建本地身份'}</span>
            <span className="hint clip">{vaultStatusLine(vault)}</span>
          </span>
        </footer>
      </nav>
      <section className="settings-page" aria-label={TITLE}>
        <div className="settings-content">
          <header className="settings-header">
            <h1>{TITLE}</h1>
            <p className="hint">无需 Quillfen 服务器；数据由你的电脑和自选介质保存。</p>
          </header>
          <div className="form">
            {vault.identity && !isRestoring ? (
              <VaultAccount
                vault={vault}
                identity={vault.identity}
                actions={actions}
                onRestore={() => setRestoring(true)}
              />
            ) : (
              <VaultOnboarding actions={actions} onLeave={vault.identity && (() => setRestoring(false))} />
            )}
          </div>
        </div>
      </section>
    </div>
  );
}
