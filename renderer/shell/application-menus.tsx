/*
 * Describes the window's four menus as data: each has an id, a title and a function that builds
 * its entries for a given shell. Choosing an entry either calls the shell directly or sends a
 * named command through `window.quillfen`. The builders only create objects, so nothing runs until
 * an entry is chosen. Only the view menu reads the store, which makes its entries depend on the
 * moment they are built.
 */
import { CheckIcon } from '@phosphor-icons/react';
import type { MenuCommand } from '../../contracts/window.ts';
import { type MenuAction, type MenuEntry, modifierKeyLabel } from '../kit/kit.ts';
import type { Shell } from './shell.ts';
import { selectRightPaneView } from './state/selectors.ts';
import type { ToolView } from './state/shell-state.ts';

/** The hints name the default keys and do not follow the user's own. */
const keys = (rest: string) => `${modifierKeyLabel}+${rest}`;

const command = (label: string, hint: string, name: MenuCommand): MenuAction => ({
  label,
  hint,
  // The bridge is looked up when the entry is chosen, not when the menu is built. In a page
  // without one, the entry does nothing.
  run: () => window.quillfen?.menuCommand(name),
});

function fileEntries(shell: Shell): MenuEntry[] {
  return [
    { label: '新建任务', hint: keys('N'), run: () => void shell.newTaskCommand() },
    { label: '打开项目文件夹…', run: () => void shell.openProjectAndStartTask() },
    'separator',
    { label: '关闭窗口', hint: keys('W'), run: () => window.quillfen?.windowAction('close') },
    { label: '退出 Quillfen', hint: keys('Q'), run: () => window.quillfen?.windowAction('quit') },
  ];
}

function editEntries(shell: Shell): MenuEntry[] {
  return [
    command('撤销', keys('Z'), 'undo'),
    command('重做', keys('Shift+Z'), 'redo'),
    'separator',
    command('剪切', keys('X'), 'cut'),
    command('复制', keys('C'), 'copy'),
    command('粘贴', keys('V'), 'paste'),
    command('删除', 'Delete', 'delete'),
    command('全选', keys('A'), 'select-all'),
    'separator',
    { label: '搜索任务与内容', hint: keys('G'), run: () => shell.openPalette('tasks') },
    { label: '在当前任务中查找', hint: keys('F'), run: shell.openFind },
    { label: '命令面板', hint: keys('Shift+P'), run: () => shell.openPalette('commands') },
    'separator',
    { label: '设置', hint: keys(','), run: () => shell.openSettings('general') },
  ];
}

function viewEntries(shell: Shell): MenuEntry[] {
  // Read once per build, so the ticks are a snapshot. After the sidebar or the right pane changes,
  // the entries have to be built again to show it.
  const state = shell.store.get();
  // An empty element that takes the place of an icon, so that entries with and without a tick both
  // have something in that slot.
  const noTick = <i className="icon" />;
  // Spread into an entry to make it a toggle. `checked` carries the state as data and `icon` shows
  // it, so both come from the same argument and can't disagree.
  const ticked = (checked: boolean) => ({
    checked,
    toggles: true,
    icon: checked ? <CheckIcon weight="bold" /> : noTick,
  });
  // These entries toggle a view but carry no tick, even while their view is showing.
  const tool = (label: string, view: ToolView) => ({ label, run: () => shell.toggleTool(view) });
  const entries: MenuEntry[] = [
    { label: '左侧栏', hint: keys('B'), ...ticked(state.sidebarOpen), run: shell.toggleSidebar },
    {
      label: '右侧专业栏',
      ...ticked(selectRightPaneView(state) !== undefined),
      run: shell.toggleRightPane,
    },
    'separator',
    tool('文件与预览', 'files'),
    tool('浏览器', 'browser'),
    tool('终端', 'terminal'),
    'separator',
    { label: '放大界面', hint: keys('+'), run: () => void shell.zoom('in') },
    { label: '缩小界面', hint: keys('-'), run: () => void shell.zoom('out') },
    { label: '实际大小', hint: keys('0'), run: () => void shell.zoom('reset') },
    'separator',
    command('重新加载窗口', keys('R'), 'reload'),
    command('切换全屏', 'F11', 'toggle-fullscreen'),
    command('开发者工具', keys('Shift+I'), 'toggle-devtools'),
  ];
  // The default icon comes before the spread, so an entry's own icon wins: an open sidebar keeps
  // its check mark, while the zoom entries receive `noTick`. Separators are plain strings and pass
  // through unchanged, since spreading one would break it into characters.
  return entries.map((entry) => (typeof entry === 'object' ? { icon: noTick, ...entry } : entry));
}

function helpEntries(shell: Shell): MenuEntry[] {
  return [
    { label: '键盘快捷键', run: () => shell.openSettings('shortcuts') },
    { label: '检查更新', run: () => shell.openSettings('updates') },
    'separator',
    { label: '关于 Quillfen', run: () => void shell.showAbout() },
  ];
}

/**
 * `as const` keeps each id and title as a literal type, from which `ApplicationMenu` is derived. A
 * menu added here joins that union without another edit.
 */
export const applicationMenus = [
  { id: 'file', title: '文件', entries: fileEntries },
  { id: 'edit', title: '编辑', entries: editEntries },
  { id: 'view', title: '视图', entries: viewEntries },
  { id: 'help', title: '帮助', entries: helpEntries },
] as const;

export type ApplicationMenu = (typeof applicationMenus)[number];
