/*
 * Builds the context menu of a task as two pages, the main actions and the ways to copy, and shows
 * one at a time at the same place. The current page is local state, so a menu that is mounted anew
 * starts at the main page. Actions go to the shell, either directly or by opening a dialog; the
 * copy actions write to the clipboard and close the menu themselves once that has succeeded.
 */
import {
  ArchiveIcon,
  ArrowCounterClockwiseIcon,
  ArrowLeftIcon,
  ArrowSquareOutIcon,
  ChatIcon,
  CheckCircleIcon,
  CircleIcon,
  ClockClockwiseIcon,
  CopyIcon,
  ExportIcon,
  FolderIcon,
  GitBranchIcon,
  HashIcon,
  LinkIcon,
  MarkdownLogoIcon,
  PencilSimpleIcon,
  PushPinIcon,
  TextTIcon,
} from '@phosphor-icons/react';
import { type ReactNode, useState } from 'react';
import type { Task } from '../../../contracts/task.ts';
import {
  isRunning,
  type MenuAction,
  type MenuEntry,
  openTaskInNewWindow,
  type Placement,
  taskAsMarkdown,
} from '../../kit/kit.ts';
import type { Shell } from '../shell.ts';
import { useShell } from '../shell-context.ts';
import { findTask, isChangedSinceRead } from '../state/selectors.ts';
import { SidebarMenu } from './SidebarMenu.tsx';

const MENU_WIDTH_PX = 228;

/**
 * Labels and actions are chosen as pairs from the task's present state, so the read, pin and
 * archive entries each offer the opposite of what holds now. Archiving and branching are disabled
 * while the task runs; restoring is not.
 */
function rootEntries(shell: Shell, task: Task, showCopyPage: () => void): MenuEntry[] {
  const taskId = task.id;
  const running = isRunning(task);
  // The task is selected first, so that the side chat opens with this task as the selected one.
  const openInSideChat = () => {
    shell.selectTask(taskId);
    shell.openSideChat();
  };
  return [
    {
      label: task.pinnedAt ? '取消置顶' : '置顶',
      icon: <PushPinIcon weight={task.pinnedAt ? 'fill' : 'regular'} />,
      run: () => void shell.togglePin(task),
    },
    { label: '重命名', icon: <PencilSimpleIcon />, run: () => shell.openDialog({ kind: 'rename-task', taskId }) },
    isChangedSinceRead(task, shell.store.get())
      ? { label: '标记为已读', icon: <CheckCircleIcon />, run: () => shell.markTaskRead(task) }
      : { label: '标记为未读', icon: <CircleIcon />, run: () => shell.markTaskUnread(task) },
    task.archivedAt
      ? { label: '恢复任务', icon: <ArrowCounterClockwiseIcon />, run: () => void shell.setTaskArchived(taskId, false) }
      : {
          label: '归档',
          icon: <ArchiveIcon />,
          disabled: running,
          run: () => void shell.setTaskArchived(taskId, true),
        },
    'separator',
    { label: '移至项目…', icon: <FolderIcon />, run: () => shell.openDialog({ kind: 'move-task', taskId }) },
    'separator',
    { label: '分享', icon: <ExportIcon />, run: () => void shell.shareTask(taskId) },
    { label: '复制', icon: <CopyIcon />, leadsOn: true, keepsOpen: true, run: showCopyPage },
    { label: '在侧边聊天中打开', icon: <ChatIcon />, run: openInSideChat },
    { label: '创建分支…', icon: <GitBranchIcon />, disabled: running, run: () => void shell.forkTask(task) },
    {
      label: '添加自动化…',
      icon: <ClockClockwiseIcon />,
      run: () => shell.openAutomations(taskId),
    },
    'separator',
    { label: '在新窗口中打开', icon: <ArrowSquareOutIcon />, run: () => openTaskInNewWindow(taskId) },
  ];
}

/**
 * `onCopied` is the caller's way to close the menu.
 */
function copyEntries(shell: Shell, task: Task, onCopied: () => void): MenuAction[] {
  // `text` is a function so that it runs on the click, not when the menu is drawn. The Markdown
  // entry relies on this to export the task as it then stands in the store.
  const copy = (label: string, icon: ReactNode, notice: string, text: () => string): MenuAction => ({
    label,
    icon,
    keepsOpen: true,
    run: () =>
      void shell.attempt('复制失败', async () => {
        // A rejected write skips the two lines below, so the menu stays open and no success notice
        // appears. The failure goes to `attempt` along with its message.
        await navigator.clipboard.writeText(text());
        onCopied();
        shell.showToast(notice);
      }),
  });
  // A task without a workspace path keeps the directory entry, but disabled. The Markdown entry
  // falls back to the task it was given when the store no longer finds one with that id.
  return [
    copy('复制任务名称', <TextTIcon />, '已复制任务名称', () => task.title),
    {
      ...copy('复制工作目录', <FolderIcon />, '已复制工作目录', () => task.workspacePath),
      disabled: !task.workspacePath,
    },
    copy('复制会话 ID', <HashIcon />, '已复制会话 ID', () => task.id),
    copy('复制深层链接', <LinkIcon />, '已复制任务链接', () => `quillfen://tasks/${task.id}`),
    copy('复制为 Markdown', <MarkdownLogoIcon />, '已复制 Markdown', () =>
      taskAsMarkdown(findTask(shell.store.get(), task.id) ?? task),
    ),
  ];
}

export function TaskMenu({ task, place, onClose }: { task: Task; place: Placement; onClose: () => void }) {
  const shell = useShell();
  const [page, setPage] = useState<'root' | 'copy'>('root');
  // Shares its label with the entry that led to the copy page, so it also serves as that page's
  // heading.
  const back: MenuAction = { label: '复制', icon: <ArrowLeftIcon />, keepsOpen: true, run: () => setPage('root') };
  // Keying by page makes React mount a fresh menu on each change of page, so no internal state of
  // the previous page carries over to entries that do not match it.
  return (
    <SidebarMenu
      key={page}
      label={`${task.title}的任务操作`}
      entries={
        page === 'root'
          ? rootEntries(shell, task, () => setPage('copy'))
          : [back, 'separator', ...copyEntries(shell, task, onClose)]
      }
      width={MENU_WIDTH_PX}
      place={place}
      onClose={onClose}
    />
  );
}
