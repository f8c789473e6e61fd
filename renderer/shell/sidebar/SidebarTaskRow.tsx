/*
 * Draws task rows for the sidebar lists, each with a status sign, title, relative time, quick
 * actions and a context menu. TaskRows works out everything that depends on the surroundings, such
 * as selection, drag state and time text, and passes it down as plain values so that the memoized
 * row can compare them. A row opens its task on a click and reports its drags to the shared
 * context, with a subject that names the list it stands in.
 */
import { ArchiveIcon, ArrowCounterClockwiseIcon, NoteIcon, PushPinIcon } from '@phosphor-icons/react';
import { memo, use } from 'react';
import type { Task, TaskStatus } from '../../../contracts/task.ts';
import {
  classNames,
  clickOnEnterOrSpace,
  formatRelativeTime,
  IconButton,
  isRunning,
  taskStatusLabel,
} from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { selectShownTaskId } from '../state/selectors.ts';
import { isClickOnRow, useContextPlacement } from './row-pointer.ts';
import { taskEntryKey } from './sections.ts';
import { type RowPlace, SidebarDragContext } from './sidebar-drag.ts';
import { TaskMenu } from './TaskMenu.tsx';

/**
 * Partial on purpose of lookup: a status without an entry here yields undefined, and StatusSign
 * then draws the plain note icon.
 */
const statusDots: Partial<Record<TaskStatus, string>> = {
  running: 'running',
  queued: 'hollow',
  waiting_approval: 'caution',
  waiting_input: 'info',
  failed: 'danger',
  interrupted: 'danger',
  budget_exhausted: 'danger',
};

function StatusSign({ status }: { status: TaskStatus }) {
  const dot = statusDots[status];
  const label = taskStatusLabel(status);
  return dot ? <i className={`dot ${dot}`} role="img" aria-label={label} title={label} /> : <NoteIcon />;
}

/**
 * These buttons sit inside the clickable row; `isClickOnRow` keeps a press on them from opening
 * the task as well.
 */
function QuickActions({ task }: { task: Task }) {
  const shell = useShell();
  // One button serves both directions, so the disabled state of a running task blocks restoring as
  // well as archiving.
  const archived = Boolean(task.archivedAt);
  return (
    <>
      <IconButton
        className="small"
        label={task.pinnedAt ? '取消置顶聊天' : '置顶聊天'}
        onClick={() => shell.togglePin(task)}
      >
        <PushPinIcon weight={task.pinnedAt ? 'fill' : 'regular'} />
      </IconButton>
      <IconButton
        className="small"
        label={archived ? '恢复聊天' : '归档聊天'}
        disabled={isRunning(task)}
        onClick={() => shell.setTaskArchived(task.id, !archived)}
      >
        {archived ? <ArrowCounterClockwiseIcon /> : <ArchiveIcon />}
      </IconButton>
    </>
  );
}

interface RowProps {
  task: Task;
  place: RowPlace;
  /**
   * Already formatted, so the memo comparison sees a change only when the visible text differs,
   * not whenever the clock moves on.
   */
  time: string;
  selected: boolean;
  draggable: boolean;
  dragging: boolean;
}

/**
 * The default memo comparison is shallow. A new object or inline function passed as a prop would
 * make each row draw again with its parent.
 */
const SidebarTaskRow = memo(function SidebarTaskRow({ task, place, time, selected, draggable, dragging }: RowProps) {
  const shell = useShell();
  const drag = use(SidebarDragContext);
  const menu = useContextPlacement();
  // Carries the place along with the key, so the drag context can tell a pinned row from a recent
  // one with the same task.
  const subject = { place, key: taskEntryKey(task), task };
  // Inside a project the group takes the drop.
  const takesDrops = place === 'pinned' || place === 'recent';
  // Rows inside a project get no reorder key, and their drag events bubble up to the group's
  // handlers. `selected || undefined` drops `aria-current` from the other rows instead of writing
  // false.
  return (
    <>
      <div
        className={classNames('row task-row', isRunning(task) && 'is-running', dragging && 'dragging')}
        role="button"
        tabIndex={0}
        aria-label={task.title}
        aria-current={selected || undefined}
        data-task-id={task.id}
        data-reorder-key={place === 'group' ? undefined : `${place === 'pinned' ? 'pinned:' : ''}${subject.key}`}
        draggable={draggable}
        onClick={(event) => isClickOnRow(event) && shell.openTask(task.id)}
        onKeyDown={clickOnEnterOrSpace}
        onContextMenu={menu.onContextMenu}
        onDragStart={(event) => drag?.start(event, subject)}
        onDragOver={(event) => takesDrops && drag?.over(event, subject)}
        onDrop={(event) => takesDrops && drag?.drop(event, subject)}
        onDragEnd={drag?.end}
      >
        <StatusSign status={task.status} />
        <span className="label">{task.title}</span>
        <span className="aside">
          {task.pinnedAt && <PushPinIcon weight="fill" />}
          {time}
        </span>
        <QuickActions task={task} />
      </div>
      {menu.place && <TaskMenu task={task} place={menu.place} onClose={menu.close} />}
    </>
  );
});

interface TaskRowsProps {
  tasks: Task[];
  place: RowPlace;
  draggable?: boolean;
  draggedKey?: string;
}

/** A row draws again only when its own task, time or state has changed. */
export function TaskRows({ tasks, place, draggable = false, draggedKey }: TaskRowsProps) {
  // Read once for the list and turned into a boolean for each row. When the selection moves, only
  // the row that loses it and the row that gains it receive a changed prop.
  const selectedId = useShellState(selectShownTaskId);
  return tasks.map((task) => (
    <SidebarTaskRow
      key={task.id}
      task={task}
      place={place}
      time={formatRelativeTime(task.updatedAt)}
      selected={task.id === selectedId}
      draggable={draggable}
      dragging={draggedKey === taskEntryKey(task)}
    />
  ));
}
