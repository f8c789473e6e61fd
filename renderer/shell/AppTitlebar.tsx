/*
 * Draws the title bar: the sidebar button, the back and forward buttons and the application menus.
 * The menu bar holds a single state, which is the open menu, its position and how it was opened.
 * Click, hover and arrow keys all go through `show`, which measures the title and replaces that
 * state, so moving to another title swaps the open menu instead of adding a second.
 */
import { ArrowLeftIcon, ArrowRightIcon, SidebarSimpleIcon } from '@phosphor-icons/react';
import { type KeyboardEvent, useRef, useState } from 'react';
import { IconButton, Menu, measureBox, type Point, placeAt, TextButton } from '../kit/kit.ts';
import { type ApplicationMenu, applicationMenus } from './application-menus.tsx';
import { useShell, useShellState } from './shell-context.ts';

const MENU_GAP_PX = 5;
const MENU_WIDTH_PX = 232;
/**
 * Other keys give undefined, and `slideByKey` then leaves the event alone.
 */
const SIDEWAYS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

function MenuBar() {
  const shell = useShell();
  const bar = useRef<HTMLElement>(null);
  // `menu` is compared by identity with the entries of `applicationMenus`. `byKeyboard` is passed
  // on inverted as `leavesFocus`; a click made with Enter or Space is recognised by its `detail`
  // of 0.
  const [open, setOpen] = useState<{ menu: ApplicationMenu; at: Point; byKeyboard: boolean }>();

  // Places the menu under the left end of its title: a bottom of 36 gives a top of 41.
  const show = (menu: ApplicationMenu, title: Element, byKeyboard: boolean) => {
    const { left, bottom } = measureBox(title);
    setOpen({ menu, at: { left, top: bottom + MENU_GAP_PX }, byKeyboard });
  };

  const slideByKey = (event: KeyboardEvent) => {
    const step = SIDEWAYS[event.key];
    // Titles that are not displayed are skipped. The index below serves both this list and
    // `applicationMenus`, so the hidden titles have to be the last ones.
    const titles = [...(bar.current?.children ?? [])].filter((title) => title.checkVisibility());
    if (!step || !open) return;
    // Adding the length keeps the remainder from going negative. With five titles, left from 0
    // gives (0 - 1 + 5) % 5 = 4, and right from 4 gives (4 + 1 + 5) % 5 = 0.
    const index = (applicationMenus.indexOf(open.menu) + step + titles.length) % titles.length;
    const [menu, title] = [applicationMenus[index], titles[index]];
    // The next menu counts as opened by keyboard even if the first was opened with the mouse.
    if (menu && title) show(menu, title, true);
  };

  return (
    <>
      <nav ref={bar} className="titlebar-group" role="menubar" aria-label="应用菜单">
        {applicationMenus.map((menu) => (
          <TextButton
            key={menu.id}
            className={`quiet menu-title-${menu.id}`}
            role="menuitem"
            aria-haspopup="menu"
            ariaExpanded={open?.menu === menu}
            // The field that the edit menu acts on keeps its focus and its selection.
            onMouseDown={(event) => event.preventDefault()}
            onClick={(event) =>
              open?.menu === menu ? setOpen(undefined) : show(menu, event.currentTarget, event.detail === 0)
            }
            onPointerEnter={(event) => open && show(menu, event.currentTarget, false)}
          >
            {menu.title}
          </TextButton>
        ))}
      </nav>
      {open && (
        <Menu
          key={open.menu.id}
          label={open.menu.title}
          entries={open.menu.entries(shell)}
          width={MENU_WIDTH_PX}
          place={placeAt(open.at)}
          opener={bar}
          leavesFocus={!open.byKeyboard}
          onKeyDown={slideByKey}
          onClose={() => setOpen(undefined)}
        />
      )}
    </>
  );
}

export function AppTitlebar() {
  const shell = useShell();
  const sidebarOpen = useShellState((state) => state.sidebarOpen);
  // `index` is a position in `ids`. With three ids, back is disabled at 0 and forward at 2; with a
  // single id both are disabled.
  const { ids, index } = useShellState((state) => state.history);
  return (
    <header className="titlebar">
      <span className="titlebar-group" onPointerEnter={shell.startSidebarPeek} onPointerLeave={shell.endSidebarPeek}>
        <IconButton
          label={sidebarOpen ? '收起左侧栏' : '打开左侧栏'}
          active={sidebarOpen}
          showTooltip={false}
          onClick={shell.toggleSidebar}
        >
          <SidebarSimpleIcon />
        </IconButton>
      </span>
      <div className="titlebar-group" role="group" aria-label="任务历史">
        <IconButton
          label="后退"
          tooltipPlacement="down"
          disabled={index <= 0}
          onClick={() => shell.navigateHistory(-1)}
        >
          <ArrowLeftIcon />
        </IconButton>
        <IconButton
          label="前进"
          tooltipPlacement="down"
          disabled={index >= ids.length - 1}
          onClick={() => shell.navigateHistory(1)}
        >
          <ArrowRightIcon />
        </IconButton>
      </div>
      <MenuBar />
    </header>
  );
}
