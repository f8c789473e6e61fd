/*
 * The header of a task: its title, which turns into a text field for renaming, a menu of task
 * actions, and optionally the workspace view controls. Renaming can start from the title or from
 * the menu, and both go through startEditing; the field reports back once through finishEditing,
 * which decides whether the parent hears of it. The header keeps only the state of the menu and of
 * editing, while changes to the task go out through callbacks and come back as a new task prop.
 */
import {
  ArchiveIcon,
  ArrowCounterClockwiseIcon,
  ArrowSquareOutIcon,
  ChatIcon,
  CopyIcon,
  DotsThreeIcon,
  FolderSimpleIcon,
  GitBranchIcon,
  PencilSimpleIcon,
  PushPinIcon,
  TargetIcon,
  TrashIcon,
} from '@phosphor-icons/react';
import { type KeyboardEvent, useRef, useState } from 'react';
import type { Task } from '../../contracts/task.ts';
import { clamp } from '../../contracts/values.ts';
import {
  failureText,
  IconButton,
  isComposing,
  isRunning,
  Menu,
  type MenuEntry,
  openTaskInNewWindow,
  type ShowToast,
} from '../kit/kit.ts';
import { useMenuButton } from './use-menu-button.ts';
import {
  headerTooltipPlacement,
  WorkspaceViewControls,
  type WorkspaceViewControlsProps,
} from './WorkspaceViewControls.tsx';

const MAX_TITLE_INPUT_LENGTH = 160;
/**
 * The field grows with its text, one em per code point plus one, within these bounds: 3 characters
 * give 6em, 10 give 11em and 60 give 42em. Longer titles scroll inside the field.
 */
const MIN_TITLE_EM = 6;
const MAX_TITLE_EM = 42;

/**
 * The omitted props are ones the header doesn't take under those names: it sets the tooltip
 * placement itself and fills outputOnly from viewControlsOutputOnly.
 */
export interface TaskHeaderProps
  extends Omit<WorkspaceViewControlsProps, 'className' | 'outputOnly' | 'tooltipPlacement'> {
  task: Task;
  showViewControls: boolean;
  viewControlsOutputOnly: boolean;
  onGoal: () => void;
  onRename: (title: string) => void;
  onPin: () => void;
  onFork: () => void;
  onArchive: () => void;
  onDelete: () => void;
  onMoveProject: () => void;
  onSideChat: () => void;
  onToast: ShowToast;
}

export function TaskHeader(props: TaskHeaderProps) {
  const { task } = props;
  const [menuButton, place] = useMenuButton('left');
  const [isMenuOpen, setMenuOpen] = useState(false);
  // Editing ends by itself when another task or another title arrives.
  const titleKey = `${task.id} ${task.title}`;
  // Holds the key of the title being edited rather than a flag, so a rename from elsewhere or a
  // switch of task can be told from the edit that was started.
  const [editedKey, setEditedKey] = useState<string>();
  // Setting state while rendering makes React render again before it draws anything, so the field
  // never shows up for the wrong task. The condition is false on the second pass, which ends the
  // loop.
  if (editedKey && editedKey !== titleKey) setEditedKey(undefined);

  // The menu has to close as well, since this also runs from its rename entry.
  const startEditing = () => {
    setMenuOpen(false);
    setEditedKey(titleKey);
  };
  // An empty or unchanged title ends editing without a rename. Trimming has already happened in
  // the field, so a title of spaces arrives here as empty.
  const finishEditing = (title: string) => {
    setEditedKey(undefined);
    if (title && title !== task.title) props.onRename(title);
  };

  return (
    <header className="task-header">
      {editedKey ? (
        <TitleField title={task.title} onFinish={finishEditing} />
      ) : (
        <button
          type="button"
          className="button quiet task-title"
          aria-label="重命名任务"
          title={task.title}
          onClick={startEditing}
        >
          <FolderSimpleIcon />
          <span className="clip">{task.title}</span>
        </button>
      )}
      <IconButton
        ref={menuButton}
        label="更多任务操作"
        active={isMenuOpen}
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        tooltipPlacement={headerTooltipPlacement}
        onClick={() => setMenuOpen(!isMenuOpen)}
      >
        <DotsThreeIcon />
      </IconButton>
      {isMenuOpen && (
        <Menu
          label="更多任务操作"
          entries={taskMenuEntries(props, startEditing)}
          place={place}
          opener=".task-header :is(button, input)"
          onClose={() => setMenuOpen(false)}
        />
      )}
      <span className="spring" />
      {props.showViewControls && (
        <WorkspaceViewControls
          {...props}
          outputOnly={props.viewControlsOutputOnly}
          tooltipPlacement={headerTooltipPlacement}
        />
      )}
    </header>
  );
}

function TitleField({ title, onFinish }: { title: string; onFinish: (title: string) => void }) {
  // The title is read only when the field mounts. A later title doesn't overwrite the text, but
  // ends editing in TaskHeader and removes the field.
  const [text, setText] = useState(title);
  // Removing the field blurs it, which must not finish a second time.
  const isFinished = useRef(false);
  // The flag is a ref because it must be readable at once: after Enter, the blur handler may still
  // hold the values of the same render, where a state would look unchanged.
  const finish = (result: string) => {
    if (!isFinished.current) onFinish(result.trim());
    isFinished.current = true;
  };
  const handleKey = (event: KeyboardEvent) => {
    // Enter that confirms an input method candidate must not finish the title. Other keys pass
    // through untouched.
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
    event.preventDefault();
    // Escape hands back the title the field was opened with and so drops the typed text. Leaving
    // the field by blur counts as Enter does and keeps it.
    finish(event.key === 'Enter' ? text : title);
  };
  return (
    <label className="task-title editing">
      <FolderSimpleIcon />
      <input
        className="input"
        aria-label="任务名称"
        value={text}
        maxLength={MAX_TITLE_INPUT_LENGTH}
        style={{ width: `${clamp(Array.from(text).length + 1, MIN_TITLE_EM, MAX_TITLE_EM)}em` }}
        autoFocus
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onKeyDown={handleKey}
        onBlur={() => finish(text)}
      />
    </label>
  );
}

/**
 * Builds the entries anew from the current task, so labels and icons follow its pinned and
 * archived state. Pinning and unpinning share one callback, as do archiving and restoring, so the
 * parent has to tell the direction from the task.
 */
function taskMenuEntries(props: TaskHeaderProps, startEditing: () => void): MenuEntry[] {
  const { task, onToast } = props;
  // While the task runs, archiving, forking and deleting are unavailable; restoring an archived
  // task and the remaining entries are not affected.
  const disabled = isRunning(task);
  // Both outcomes end in a toast, so the promise can be dropped with void without leaving a
  // rejection unhandled.
  const copyTitle = () =>
    void navigator.clipboard.writeText(task.title).then(
      () => onToast('已复制任务名称'),
      (error: unknown) => onToast(failureText(error, '复制失败'), 'failure'),
    );
  return [
    {
      label: task.pinnedAt ? '取消置顶' : '置顶聊天',
      icon: <PushPinIcon weight={task.pinnedAt ? 'fill' : 'regular'} />,
      run: props.onPin,
    },
    { label: '重命名聊天', icon: <PencilSimpleIcon />, run: startEditing },
    { label: '移至项目', icon: <FolderSimpleIcon />, leadsOn: true, run: props.onMoveProject },
    task.archivedAt
      ? { label: '恢复任务', icon: <ArrowCounterClockwiseIcon />, run: props.onArchive }
      : { label: '归档聊天', icon: <ArchiveIcon />, disabled, run: props.onArchive },
    'separator',
    { label: '打开侧边聊天', icon: <ChatIcon />, run: props.onSideChat },
    { label: '复制', icon: <CopyIcon />, leadsOn: true, keepsOpen: true, run: copyTitle },
    { label: '创建分支…', icon: <GitBranchIcon />, leadsOn: true, disabled, run: props.onFork },
    { label: '添加计划任务…', icon: <TargetIcon />, run: props.onGoal },
    'separator',
    { label: '在新窗口中打开', icon: <ArrowSquareOutIcon />, run: () => openTaskInNewWindow(task.id) },
    'separator',
    { label: '删除聊天', icon: <TrashIcon />, danger: true, disabled, run: props.onDelete },
  ];
}
