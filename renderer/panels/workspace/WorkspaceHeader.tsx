/*
 * Draws the bar above the workspace panels: the tab strip, a menu that repeats the tabs and adds
 * commands, and buttons for a new tab, expanding, the bottom panel and closing. Tabs and flags are
 * read from the shell's state and the controls call the shell's methods, so a click shows its
 * effect once that state has changed. Whether the menu is open is local to the menu component.
 */
import {
  ArrowsInSimpleIcon,
  ArrowsOutSimpleIcon,
  CaretDownIcon,
  PlusIcon,
  SquareSplitHorizontalIcon,
  SquareSplitVerticalIcon,
  XIcon,
} from '@phosphor-icons/react';
import { useRef, useState } from 'react';
import {
  IconButton,
  isMacPlatform,
  Menu,
  type MenuEntry,
  measureBox,
  type Placement,
  placeBelow,
} from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { selectTabs } from '../../shell/state/selectors.ts';
import type { TaskTabs, ToolView } from '../../shell/state/shell-state.ts';
import { TabStrip } from '../pieces/pieces.ts';
import { ViewIcon } from './ViewIcon.tsx';
import { tabTitle } from './views.ts';

/**
 * Shared by the buttons of this header; computed once, as the platform cannot change while the
 * page runs.
 */
const tooltipPlacement = isMacPlatform ? 'down' : 'up';

function TabMenu({ tabs, activeTabId }: TaskTabs) {
  const shell = useShell();
  const button = useRef<HTMLButtonElement>(null);
  // Undefined means closed. The place is measured at the click and stored, and it is not measured
  // again here while the menu is open.
  const [menu, setMenu] = useState<{ place: Placement }>();
  // Takes the icon from the same view that the entry opens, so the two cannot differ.
  const opening = (label: string, tool: ToolView): MenuEntry => ({
    label,
    icon: <ViewIcon view={tool} />,
    run: () => shell.openTool(tool),
  });
  // Rebuilt on each render, so titles and the check mark follow the state while the menu is open.
  // The tabs come first, then a separator and four commands: three tabs make eight entries.
  // Closing is disabled without an active tab, since `closeTab` would have no id to work on.
  const entries: MenuEntry[] = [
    ...tabs.map((tab) => ({
      label: tabTitle(tab),
      icon: <ViewIcon view={tab.view} />,
      checked: tab.id === activeTabId,
      run: () => shell.activateTab(tab.id),
    })),
    'separator',
    { label: '新建标签页', icon: <PlusIcon />, run: shell.newTab },
    opening('打开文件', 'files'),
    opening('打开终端', 'terminal'),
    { label: '关闭当前标签', icon: <XIcon />, disabled: !activeTabId, run: () => shell.closeTab(activeTabId) },
  ];
  return (
    <>
      <IconButton
        ref={button}
        label="标签页与面板操作"
        tooltipPlacement={tooltipPlacement}
        aria-haspopup="menu"
        aria-expanded={menu !== undefined}
        onClick={({ currentTarget }) => setMenu(menu ? undefined : { place: placeBelow(measureBox(currentTarget)) })}
      >
        <CaretDownIcon />
      </IconButton>
      {menu && (
        <Menu
          label="标签页与面板操作"
          entries={entries}
          place={menu.place}
          opener={button}
          onClose={() => setMenu(undefined)}
        />
      )}
    </>
  );
}

/**
 * The last button is permanently marked active, because this header is itself part of the pane
 * that the button closes.
 */
export function WorkspaceHeader() {
  const shell = useShell();
  // One selection feeds both the strip and the menu, so they agree on the tabs and on the active
  // one.
  const { tabs, activeTabId } = useShellState(selectTabs);
  const expanded = useShellState((state) => state.rightWorkspaceExpanded);
  // Reduced to a boolean, as the button needs no more: going from one drawer tool to another
  // leaves the value the same.
  const drawerOpen = useShellState((state) => state.bottomTool !== undefined);
  return (
    <header className="workspace-header">
      <TabStrip
        label="工作区标签"
        tabs={tabs.map((tab) => ({
          id: tab.id,
          icon: <ViewIcon view={tab.view} />,
          title: tabTitle(tab),
          closeLabel: `关闭${tabTitle(tab)}标签`,
        }))}
        activeId={activeTabId}
        onActivate={shell.activateTab}
        onClose={shell.closeTab}
      />
      <TabMenu tabs={tabs} activeTabId={activeTabId} />
      <IconButton label="新建工作区标签" tooltipPlacement={tooltipPlacement} onClick={shell.newTab}>
        <PlusIcon />
      </IconButton>
      <span className="spring" />
      <IconButton
        label={expanded ? '恢复面板' : '展开面板'}
        tooltipPlacement={tooltipPlacement}
        onClick={shell.toggleRightWorkspaceExpanded}
      >
        {expanded ? <ArrowsInSimpleIcon /> : <ArrowsOutSimpleIcon />}
      </IconButton>
      <IconButton
        label="切换底部面板显示 Ctrl+J"
        active={drawerOpen}
        tooltipPlacement={tooltipPlacement}
        onClick={shell.toggleBottomPanel}
      >
        <SquareSplitVerticalIcon />
      </IconButton>
      <IconButton
        label="显示/隐藏侧边面板 Ctrl+Alt+B"
        active
        tooltipPlacement={tooltipPlacement}
        onClick={shell.closeRightWorkspace}
      >
        <SquareSplitHorizontalIcon />
      </IconButton>
    </header>
  );
}
