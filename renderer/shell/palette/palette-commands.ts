/*
 * Builds the palette's command list and filters it by the typed text. Three builders contribute
 * task, page and window commands, each an entry whose run calls into the shell, and
 * matchingCommands joins them in that order, so matches are not ranked. The entries are built anew
 * on each call and hold no state; whatever a command needs from the store is read when it runs.
 */
import {
  ArrowDownIcon,
  ArrowLeftIcon,
  ArrowRightIcon,
  ArrowUpIcon,
  BookOpenTextIcon,
  ChatIcon,
  ClockClockwiseIcon,
  ChartLineIcon,
  FilesIcon,
  FolderOpenIcon,
  FrameCornersIcon,
  GearSixIcon,
  GitDiffIcon,
  type Icon,
  KeyboardIcon,
  MagnifyingGlassIcon,
  MagnifyingGlassMinusIcon,
  MagnifyingGlassPlusIcon,
  NotePencilIcon,
  PuzzlePieceIcon,
  SidebarSimpleIcon,
  SquareSplitHorizontalIcon,
  ScanIcon,
  TargetIcon,
  TerminalWindowIcon,
  TextAaIcon,
} from '@phosphor-icons/react';
import type { ShortcutCommandId } from '../../../contracts/shortcuts.ts';
import type { Task } from '../../../contracts/task.ts';
import { shellLabel } from '../../kit/kit.ts';
import type { Shell } from '../shell.ts';
import { selectTaskLists } from '../state/selectors.ts';

/**
 * One entry serves both as a line to draw and as an action: label and detail are searched as well
 * as shown, and the caller runs the action.
 */
export interface PaletteCommand {
  /**
   * Used as the React key of the row, so it must be unique across all three groups.
   */
  id: string;
  label: string;
  detail: string;
  icon: Icon;
  /** The command whose first key combination is shown. */
  shortcut?: ShortcutCommandId;
  /**
   * When unset, the palette closes before run is called. Set it where the palette should stay, as
   * for repeated zooming, or where the command handles the palette itself.
   */
  keepsOpen?: boolean;
  /**
   * Called without arguments and without a receiver, and the result is dropped. A shell function
   * passed here directly must therefore not depend on this.
   */
  run: () => unknown;
}

function taskCommands(shell: Shell): PaletteCommand[] {
  // Reads the store when the command runs, so the step follows the task list of that moment and
  // not the one from when the palette was drawn.
  const step = (direction: -1 | 1) => {
    // Only tasks of open projects can be shown; a step onto another would lead back to the first.
    const { topLevel, visibleIds } = selectTaskLists(shell.store.get());
    // Archived tasks are left out here, so a step passes over them even though the task search
    // lists them.
    shell.stepThroughTasks(
      topLevel.filter(({ id, archivedAt }) => !archivedAt && visibleIds.has(id)),
      direction,
    );
  };
  return [
    {
      id: 'new',
      label: '新建任务',
      detail: '在当前项目中开始一个独立任务',
      icon: NotePencilIcon,
      shortcut: 'newTask',
      keepsOpen: true,
      run: () => shell.newTaskCommand(),
    },
    {
      id: 'quick',
      label: '快速对话',
      detail: '不离开当前任务发起一个轻量对话',
      icon: ChatIcon,
      shortcut: 'quickChat',
      run: () => shell.openSideChat(),
    },
    {
      id: 'tasks',
      label: '搜索历史任务',
      detail: '检索任务标题、正文、成果与 Git 分支',
      icon: MagnifyingGlassIcon,
      shortcut: 'searchTasks',
      keepsOpen: true,
      // This command needs keepsOpen: it switches the open palette to the other mode, and closing
      // first would take the palette away only to open it again.
      run: () => shell.openPalette('tasks'),
    },
    {
      id: 'files',
      label: '浏览当前任务文件',
      detail: '浏览和检索当前任务绑定的工作区',
      icon: FilesIcon,
      // Has no shortcut, so the row is drawn without a key hint.
      run: () => shell.openTool('files'),
    },
    {
      id: 'open-folder',
      label: '打开项目文件夹',
      detail: '选择本地文件夹作为新的默认工作区',
      icon: FolderOpenIcon,
      shortcut: 'openFolder',
      run: shell.openProjectAndStartTask,
    },
    {
      id: 'find',
      label: '在当前任务中查找',
      detail: '只查找当前任务的对话、过程与成果',
      icon: TextAaIcon,
      shortcut: 'findCurrent',
      run: shell.openFind,
    },
    {
      id: 'previous',
      label: '上一个任务',
      detail: '切换到前一个未归档任务',
      icon: ArrowUpIcon,
      shortcut: 'previousTask',
      // Both directions share step, so previous and next walk the same filtered list.
      run: () => step(-1),
    },
    {
      id: 'next',
      label: '下一个任务',
      detail: '切换到下一个未归档任务',
      icon: ArrowDownIcon,
      shortcut: 'nextTask',
      run: () => step(1),
    },
    {
      id: 'back',
      label: '后退',
      detail: '返回任务浏览历史中的上一处',
      icon: ArrowLeftIcon,
      shortcut: 'navigateBack',
      keepsOpen: true,
      run: () => shell.navigateHistory(-1),
    },
    {
      id: 'forward',
      label: '前进',
      detail: '前往任务浏览历史中的下一处',
      icon: ArrowRightIcon,
      shortcut: 'navigateForward',
      keepsOpen: true,
      run: () => shell.navigateHistory(1),
    },
  ];
}

/**
 * The selected task matters only for the goal entry, whose detail shows the objective. That text
 * is searched too, so typing part of the objective finds the command; a missing or empty objective
 * gives the general description.
 */
function pageCommands(shell: Shell, selectedTask: Task): PaletteCommand[] {
  return [
    {
      id: 'terminal',
      label: '切换集成终端',
      detail: `打开当前任务的 ${shellLabel} 会话`,
      icon: TerminalWindowIcon,
      shortcut: 'toggleTerminal',
      run: () => shell.openTool('terminal'),
    },
    {
      id: 'changes',
      label: '打开变更审查',
      detail: '检查、暂存、撤销或提交 Git 更改',
      icon: GitDiffIcon,
      shortcut: 'reviewChanges',
      run: () => shell.openTool('changes'),
    },
    {
      id: 'analysis',
      label: '打开可复现分析',
      detail: '查看 Python / R 环境与统计运行',
      icon: ChartLineIcon,
      run: () => shell.openTool('analysis'),
    },
    {
      id: 'ocr',
      label: '打开文档视觉识读',
      detail: '查看离线 OCR 环境与识读成果',
      icon: ScanIcon,
      run: () => shell.openTool('ocr'),
    },
    {
      id: 'goal',
      label: '管理任务目标与计划',
      detail: selectedTask.goal?.objective || '设置持久目标和结构化执行计划',
      icon: TargetIcon,
      run: shell.openGoal,
    },
    {
      id: 'automations',
      label: '打开自动化',
      detail: '管理定时任务与后台收件箱',
      icon: ClockClockwiseIcon,
      run: () => shell.openAutomations(),
    },
    {
      id: 'skills',
      label: '管理技能',
      detail: '查看、启用或安装专业技能',
      icon: PuzzlePieceIcon,
      run: () => shell.openCustomize('skills'),
    },
    {
      id: 'research',
      label: '打开研究依据库',
      detail: '检索文献、报告、权威资源与专业术语',
      icon: BookOpenTextIcon,
      run: () => shell.openResearch(),
    },
  ];
}

/**
 * Toggles and zoom steps keep the palette open so that they can be repeated; the two settings
 * entries let it close first.
 */
function windowCommands(shell: Shell): PaletteCommand[] {
  return [
    {
      id: 'sidebar',
      label: '切换左侧栏',
      detail: '显示或收起任务与项目导航',
      icon: SidebarSimpleIcon,
      shortcut: 'toggleSidebar',
      keepsOpen: true,
      run: shell.toggleSidebar,
    },
    {
      id: 'inspector',
      label: '切换专业能力面板',
      detail: '显示或收起右侧研究依据与专业技能',
      icon: SquareSplitHorizontalIcon,
      shortcut: 'toggleInspector',
      keepsOpen: true,
      run: shell.toggleRightPane,
    },
    {
      id: 'settings',
      label: '打开设置',
      detail: '模型服务、工作区、运行时与更新',
      icon: GearSixIcon,
      shortcut: 'settings',
      run: () => shell.openSettings('general'),
    },
    {
      id: 'shortcuts',
      label: '打开键盘快捷键',
      detail: '查找、自定义、禁用或重置命令键位',
      icon: KeyboardIcon,
      shortcut: 'keyboardShortcuts',
      // Opens the same settings as the entry above, but on another section.
      run: () => shell.openSettings('shortcuts'),
    },
    {
      id: 'zoom-in',
      label: '放大界面',
      detail: '提高当前窗口缩放比例',
      icon: MagnifyingGlassPlusIcon,
      shortcut: 'zoomIn',
      keepsOpen: true,
      run: () => shell.zoom('in'),
    },
    {
      id: 'zoom-out',
      label: '缩小界面',
      detail: '降低当前窗口缩放比例',
      icon: MagnifyingGlassMinusIcon,
      shortcut: 'zoomOut',
      keepsOpen: true,
      run: () => shell.zoom('out'),
    },
    {
      id: 'zoom-reset',
      label: '重置界面缩放',
      detail: '恢复 100% 显示比例',
      icon: FrameCornersIcon,
      shortcut: 'zoomReset',
      keepsOpen: true,
      run: () => shell.zoom('reset'),
    },
  ];
}

/**
 * The text must occur as one unbroken piece in label and detail joined by a space; separate words
 * are not matched one by one. Typing " GIT " becomes "git" and finds, among others, the task
 * search and the change review, whose details mention Git.
 */
export function matchingCommands(shell: Shell, selectedTask: Task, input: string): PaletteCommand[] {
  // Blank input becomes an empty string, which every text includes, so the full list is shown.
  const filter = input.trim().toLowerCase();
  return [...taskCommands(shell), ...pageCommands(shell, selectedTask), ...windowCommands(shell)].filter(
    ({ label, detail }) => `${label} ${detail}`.toLowerCase().includes(filter),
  );
}
