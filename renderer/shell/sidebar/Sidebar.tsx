/*
 * Puts the whole left column together: brand row, main navigation and below them either the
 * activity view or the lists. The shell store decides which of the two is shown, whether the
 * sidebar is hidden and whether it is only peeking out. Outside macOS the rail stands at the side
 * and holds the account button; on macOS the account row at the foot does that work. Folder drops
 * are caught on the outer element, so they work over any part of the sidebar.
 */
import './sidebar.css';

import {
  BellIcon,
  BookOpenTextIcon,
  ClockClockwiseIcon,
  MagnifyingGlassIcon,
  NotePencilIcon,
  PuzzlePieceIcon,
} from '@phosphor-icons/react';
import { type ReactNode, useState } from 'react';
import appEmblemUrl from '../../../assets/quillfen-icon.png';
import { IconButton, isMacPlatform, modifierKeyLabel, shortcutHint } from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';
import {
  selectActivityUnread,
  selectAutomationUnread,
  selectSidebarHidden,
  selectSidebarPeeking,
} from '../state/selectors.ts';
import type { FullPage } from '../state/shell-state.ts';
import { AccountRow } from './AccountPopover.tsx';
import { ActivityView } from './ActivityView.tsx';
import { AppRail } from './AppRail.tsx';
import { useFolderDrop } from './folder-drop.ts';
import { SidebarLists } from './SidebarLists.tsx';
import { SidebarResizer } from './SidebarResizer.tsx';

const MAX_BADGE_COUNT = 99;

/**
 * Draws nothing for 0. A count of 99 is shown as it is, while 100 becomes 99+. Only a badge with a
 * label gets the status role, which lets screen readers announce its changes; without one it is
 * plain text within its row.
 */
function Badge({ count, label }: { count: number; label?: string }) {
  if (count === 0) return null;
  return (
    <span className="badge" role={label && 'status'} aria-label={label}>
      {count > MAX_BADGE_COUNT ? `${MAX_BADGE_COUNT}+` : count}
    </span>
  );
}

function BrandRow() {
  const shell = useShell();
  const activityOpen = useShellState((state) => state.activityOpen);
  const unread = useShellState(selectActivityUnread);
  // Leaves the activity view before the palette opens, so the normal lists are back in the sidebar
  // when the search is over.
  const search = () => {
    shell.showActivity(false);
    shell.openPalette('tasks');
  };
  return (
    <div className="brand">
      {isMacPlatform && <img className="emblem" src={appEmblemUrl} alt="" />}
      <strong>Quillfen</strong>
      <IconButton label="搜索任务与内容" onClick={search}>
        <MagnifyingGlassIcon />
      </IconButton>
      <IconButton
        label={`${activityOpen ? '关闭' : '打开'}活动视图 ${modifierKeyLabel}+Alt+U`}
        active={activityOpen}
        onClick={() => shell.showActivity(!activityOpen)}
      >
        <BellIcon weight={unread > 0 ? 'fill' : 'regular'} />
        <Badge count={unread} label={`${unread} 条未读活动`} />
      </IconButton>
    </div>
  );
}

/**
 * Each link subscribes only to whether its own page is shown, so the answer is a plain true or
 * false and not the whole state.
 */
function PageLink({ page, onOpen, children }: { page: FullPage; onOpen: () => void; children: ReactNode }) {
  const current = useShellState((state) => state.page === page);
  return (
    <button type="button" className="row" aria-current={current ? 'page' : undefined} onClick={onOpen}>
      {children}
    </button>
  );
}

function PrimaryNavigation() {
  const shell = useShell();
  // Built from the user's overrides, so the hint follows a changed shortcut. An empty result draws
  // no key hint at all.
  const newTaskKeys = useShellState((state) => shortcutHint(state.settings.shortcutOverrides, 'newTask'));
  const automationUnread = useShellState(selectAutomationUnread);
  return (
    <nav aria-label="主要功能">
      <button type="button" className="row" onClick={() => shell.newTaskCommand()}>
        <NotePencilIcon />
        <span className="label">新建任务</span>
        {newTaskKeys && <kbd>{newTaskKeys}</kbd>}
      </button>
      <PageLink page="research" onOpen={() => shell.openResearch()}>
        <BookOpenTextIcon />
        <span className="label">专业检索</span>
      </PageLink>
      <PageLink page="customize" onOpen={() => shell.openCustomize('skills')}>
        <PuzzlePieceIcon />
        <span className="label">技能</span>
      </PageLink>
      <PageLink page="automations" onOpen={() => shell.openAutomations()}>
        <ClockClockwiseIcon />
        <span className="label">自动化</span>
        <Badge count={automationUnread} />
      </PageLink>
    </nav>
  );
}

export function Sidebar() {
  const shell = useShell();
  const activityOpen = useShellState((state) => state.activityOpen);
  const hidden = useShellState(selectSidebarHidden);
  const peeking = useShellState(selectSidebarPeeking);
  // Kept here and not in SidebarLists for two reasons: the home button of the rail can close the
  // archive, and the state outlasts a visit to the activity view, during which the lists are
  // unmounted.
  const [archiveOpen, setArchiveOpen] = useState(false);
  const { folderOver, handlers } = useFolderDrop();
  // When the sidebar is not peeking this is false, and spreading it adds no handlers. While it
  // peeks, the pointer entering or leaving starts or ends the peek.
  const peekHandlers = peeking && {
    onPointerEnter: shell.startSidebarPeek,
    onPointerLeave: shell.endSidebarPeek,
    // Any press within the peeking sidebar makes it stay. The capture phase runs before the
    // handlers of the pressed control and is reached even if that control stops the event.
    onPointerDownCapture: () => shell.showSidebar(true),
  };
  return (
    <aside className="sidebar" aria-label="左侧栏" {...handlers} {...peekHandlers}>
      {!isMacPlatform && <AppRail onHome={() => setArchiveOpen(false)} />}
      <div className="sidebar-lists">
        <BrandRow />
        <PrimaryNavigation />
        {activityOpen ? (
          <ActivityView />
        ) : (
          <SidebarLists folderOver={folderOver} archiveOpen={archiveOpen} onArchiveOpen={setArchiveOpen} />
        )}
        {isMacPlatform && <AccountRow />}
      </div>
      {!hidden && <SidebarResizer />}
    </aside>
  );
}
