/*
 * Builds the root of the page and supplies the shell and the icon defaults through context. Until
 * the state says `booted`, the page is a boot screen: a spinner, or the error with a button that
 * runs the bootstrap again. The context menu, the dialogs and the toast are mounted beside that
 * choice, so they exist in both phases.
 */
import './shell.css';

import { IconContext, type IconProps, WarningIcon } from '@phosphor-icons/react';
import { EmptyState, Spinner, TextButton, Toast } from '../kit/kit.ts';
import { useAppliedAppearance } from './appearance/applied-appearance.ts';
import { PageContextMenu } from './context-menu/PageContextMenu.tsx';
import { DesktopDialogs } from './desktop-dialogs/DesktopDialogs.tsx';
import type { Shell } from './shell.ts';
import { ShellContext, useShell, useShellState } from './shell-context.ts';
import { WindowFrame } from './WindowFrame.tsx';

/**
 * Icons are hidden from screen readers by default, so an icon button needs a label. Defined
 * outside the component so that the context value stays the same object across renders.
 */
const iconDefaults: IconProps = { className: 'icon', 'aria-hidden': true };

function BootScreen() {
  const shell = useShell();
  const error = useShellState((state) => state.bootstrapError);
  if (!error) {
    return (
      <p className="centred boot-status" role="status">
        <span className="sign">
          <Spinner />
          Quillfen 正在准备工作空间
        </span>
      </p>
    );
  }
  return (
    <div className="centred" role="alert">
      <EmptyState icon={WarningIcon} title="工作空间加载失败" text={error}>
        <TextButton onClick={shell.bootstrap}>重新加载</TextButton>
      </EmptyState>
    </div>
  );
}

/**
 * Keyed by its text: a different message mounts a new `Toast`, while a repeat of the same text
 * keeps the one already mounted.
 */
function ShellToast() {
  const toast = useShellState((state) => state.toast);
  return toast && <Toast key={toast.text} message={toast.text} failed={toast.failed} />;
}

function ShellPage() {
  // Called before the choice below, so the appearance applies to the boot screen too.
  useAppliedAppearance();
  return useShellState((state) => state.booted) ? <WindowFrame /> : <BootScreen />;
}

/** The root of the page. Its state lives in `shell`, and each component reads only the part that it draws. */
export function AppShell({ shell }: { shell: Shell }) {
  return (
    <ShellContext value={shell}>
      <IconContext value={iconDefaults}>
        <ShellPage />
        <PageContextMenu />
        <DesktopDialogs />
        <ShellToast />
      </IconContext>
    </ShellContext>
  );
}
