/*
 * Draws the narrow bar of icons that leads to pages and opens menus beside itself. Page buttons
 * close the activity view and then call the shell, and their highlight follows the page in the
 * store. Menu buttons share one local state holding the label and the pressed element, so at most
 * one menu is open at a time. That label also decides whether a flyout or the account popover is
 * drawn.
 */
import {
  BellIcon,
  BookOpenTextIcon,
  BooksIcon,
  ClockIcon,
  CompassIcon,
  FilesIcon,
  FolderOpenIcon,
  GearSixIcon,
  HouseIcon,
  type Icon,
  ImageIcon,
  InfoIcon,
  QuestionIcon,
  SlidersHorizontalIcon,
} from '@phosphor-icons/react';
import { type MouseEvent, useState } from 'react';
import { Avatar, IconButton, type MenuEntry, measureBox, placeBeside } from '../../kit/kit.ts';
import type { Shell } from '../shell.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { selectShownTaskId } from '../state/selectors.ts';
import type { FullPage } from '../state/shell-state.ts';
import { AccountPopover } from './AccountPopover.tsx';
import { SidebarMenu } from './SidebarMenu.tsx';

/**
 * The table is built when the module loads, before there is a shell to call, so each entry takes
 * the shell as an argument.
 */
const railPages: { page: FullPage; label: string; Sign: Icon; open: (shell: Shell) => void }[] = [
  { page: 'automations', label: '定时任务', Sign: ClockIcon, open: (shell) => shell.openAutomations() },
  { page: 'library', label: '资料库', Sign: BooksIcon, open: (shell) => shell.openLibrary() },
  { page: 'images', label: '图像', Sign: ImageIcon, open: (shell) => shell.openImages() },
  { page: 'customize', label: '自定义', Sign: SlidersHorizontalIcon, open: (shell) => shell.openCustomize('plugins') },
];

/**
 * The label is also the key by which the open flyout is found. It must differ from the other
 * flyout labels and from the label of the account button.
 */
const flyouts = [
  {
    label: '探索',
    Sign: CompassIcon,
    entries: (shell: Shell): MenuEntry[] => [
      { label: '项目', icon: <FolderOpenIcon />, run: () => void shell.openProjectAndStartTask() },
      { label: '专业检索', icon: <BookOpenTextIcon />, run: () => shell.openResearch() },
      { label: '活动', icon: <BellIcon />, run: shell.toggleActivity },
      { label: '文件', icon: <FilesIcon />, run: () => shell.openTool('files') },
    ],
  },
  {
    label: '帮助',
    Sign: QuestionIcon,
    entries: (shell: Shell): MenuEntry[] => [
      { label: '设置与快捷键', icon: <GearSixIcon />, run: () => shell.openSettings() },
      { label: '关于 Quillfen', icon: <InfoIcon />, run: () => void shell.showAbout() },
    ],
  },
];

export function AppRail({ onHome }: { onHome: () => void }) {
  const shell = useShell();
  // The goal page has no button here and is treated as no page, so on it the home button is shown
  // as the current one.
  const activePage = useShellState((state) => (state.page === 'goal' ? undefined : state.page));
  const [open, setOpen] = useState<{ label: string; opener: HTMLElement }>();
  // A label that matches no flyout belongs to the account button. With that button pressed, open
  // is set and flyout is undefined, and the markup below draws AccountPopover. A new flyout
  // therefore needs its entry in the table, or its button would open the account menu.
  const flyout = flyouts.find(({ label }) => label === open?.label);
  // Common to both kinds of menu. It is undefined while nothing is open, and otherwise the pressed
  // button is measured on each render to place the menu beside it.
  const layer = open && {
    place: placeBeside(measureBox(open.opener)),
    opener: open.opener,
    onClose: () => setOpen(undefined),
  };

  // Gives a menu button its state and its toggle. A second press on the same label closes the
  // menu; a press on another label replaces the open one in a single step, because both live in
  // the same state.
  const opening = (label: string) => ({
    label,
    active: open?.label === label,
    'aria-haspopup': 'menu' as const,
    'aria-expanded': open?.label === label,
    onClick: (event: MouseEvent<HTMLElement>) =>
      setOpen(open?.label === label ? undefined : { label, opener: event.currentTarget }),
  });
  // An undefined page stands for home: when activePage is undefined too, the comparison holds and
  // the home button is marked as current.
  const goingTo = (page: FullPage | undefined, go: () => void) => ({
    active: activePage === page,
    'aria-current': activePage === page ? ('page' as const) : undefined,
    onClick: () => {
      // Comes first so that the sidebar shows its normal lists again when the page opens.
      shell.showActivity(false);
      go();
    },
  });
  // Lets the owner reset its own state, then opens the selected task. The id is read from the
  // store at the time of the click, so the rail need not subscribe to it and be drawn again with
  // each selection.
  const goHome = () => {
    onHome();
    shell.openTask(selectShownTaskId(shell.store.get()));
  };

  return (
    <nav className="rail" aria-label="快速导航">
      <IconButton label="首页" tooltipPlacement="down" {...goingTo(undefined, goHome)}>
        <HouseIcon className="icon large" weight={activePage ? 'regular' : 'fill'} />
      </IconButton>
      {railPages.map(({ page, label, Sign, open: openPage }) => (
        <IconButton key={page} label={label} tooltipPlacement="down" {...goingTo(page, () => openPage(shell))}>
          <Sign className="icon large" weight={activePage === page ? 'fill' : 'regular'} />
        </IconButton>
      ))}
      {flyouts.map(({ label, Sign }) => (
        <IconButton key={label} {...opening(label)}>
          <Sign className="icon large" />
        </IconButton>
      ))}
      <IconButton {...opening('账户')}>
        <Avatar identity={useShellState((state) => state.vault.identity)} />
      </IconButton>
      {layer &&
        (flyout ? (
          <SidebarMenu
            key={flyout.label}
            label={flyout.label}
            entries={[{ heading: flyout.label }, ...flyout.entries(shell)]}
            {...layer}
          />
        ) : (
          <AccountPopover {...layer} />
        ))}
    </nav>
  );
}
