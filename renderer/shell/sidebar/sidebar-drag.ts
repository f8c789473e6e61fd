/*
 * Handles dragging in the sidebar, where a drag either reorders a list or moves a task to another
 * project. `start` remembers the dragged row, and `over` then decides between the two: it marks
 * the project as drop target, or rewrites the stored order at once. `drop` therefore has work left
 * only for a move, and `end` clears the shared state. Rows reach these handlers through the
 * context, while the hook's caller also gets the keys of the dragged and the targeted row.
 */
import { createContext, type DragEvent, useMemo, useState } from 'react';
import type { RecentWorkspace } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { useStableCallback } from '../../kit/kit.ts';
import { useShell } from '../shell-context.ts';
import type { SidebarPreferences } from './preferences.ts';
import { reorderByPointer } from './reorder.ts';
import { projectKey, type SidebarSections } from './sections.ts';

/** Where a row stands; `group` is inside a project. */
export type RowPlace = 'pinned' | 'projects' | 'recent' | 'group' | 'archive';

export interface DragSubject {
  place: RowPlace;
  /** The entry's key. */
  key: string;
  task?: Task;
  project?: RecentWorkspace;
}

/** Stable for the sidebar's life, so that no row draws again for them. */
export interface SidebarDragActions {
  start: (event: DragEvent, subject: DragSubject) => void;
  over: (event: DragEvent, hovered: DragSubject) => void;
  leave: (event: DragEvent) => void;
  drop: (event: DragEvent, hovered: DragSubject) => void;
  end: () => void;
}

export const SidebarDragContext = createContext<SidebarDragActions | undefined>(undefined);

/**
 * The `else` belongs to the project check alone, so a dragged task carries both its id and its
 * entry key. A pinned project carries just the entry key.
 */
function putDragData(data: DataTransfer, { place, key, task, project }: DragSubject): void {
  data.effectAllowed = 'move';
  if (task) data.setData('text/quillfen-task', task.id);
  if (project && place === 'projects') data.setData('text/quillfen-project', projectKey(project));
  else data.setData('text/quillfen-sidebar-entry', key);
}

/**
 * Runs from 0 at the row's top edge to 1 at its bottom: in a row 40 high that starts at 100, a
 * pointer at 110 gives 0.25. It needs `currentTarget`, so it must run while the event is being
 * handled.
 */
function pointerShare({ currentTarget, clientY }: DragEvent): number {
  const { top, height } = currentTarget.getBoundingClientRect();
  return (clientY - top) / height;
}

/** Among the pinned entries a pinned task changes its place; everywhere else a task changes its project. */
function movesTask(dragged: DragSubject, hovered: DragSubject): boolean {
  return Boolean(dragged.task && hovered.project) && !(dragged.place === 'pinned' && hovered.place === 'pinned');
}

export function useSidebarDrag(sections: SidebarSections, preferences: SidebarPreferences) {
  const shell = useShell();
  const [dragged, setDragged] = useState<DragSubject>();
  const [dropTargetKey, setDropTargetKey] = useState<string>();

  // Must yield the same kind of key as the list that `reorder` picks for the place, or the dragged
  // row is not found in it.
  const keyInOrder = ({ place, key, task, project }: DragSubject) =>
    place === 'pinned' ? key : project ? projectKey(project) : (task?.id ?? '');

  /** The order is rewritten while the pointer moves, so a cancelled drag keeps what it has reached. */
  const reorder = (event: DragEvent, from: DragSubject, hovered: DragSubject) => {
    const [order, keys] =
      from.place === 'pinned'
        ? [preferences.pinnedOrder, sections.pinned.map(({ key }) => key)]
        : from.place === 'projects'
          ? [preferences.projectOrder, sections.projects.map(({ project }) => projectKey(project))]
          : [preferences.taskOrder, sections.orderedTasks.map(({ id }) => id)];
    // Without a result the pointer has not gone far enough, and the stored order is left
    // untouched.
    const reordered = reorderByPointer(keys, keyInOrder(from), keyInOrder(hovered), pointerShare(event));
    if (reordered) order.set(reordered);
  };

  const end = useStableCallback(() => {
    setDragged(undefined);
    setDropTargetKey(undefined);
  });
  const start = useStableCallback((event: DragEvent, subject: DragSubject) => {
    putDragData(event.dataTransfer, subject);
    setDragged(subject);
  });
  const over = useStableCallback((event: DragEvent, hovered: DragSubject) => {
    // Drags that did not start on a sidebar row leave no `dragged`, so they pass through without
    // being accepted.
    if (!dragged) return;
    if (movesTask(dragged, hovered)) setDropTargetKey(hovered.key);
    else if (dragged.place === hovered.place && hovered.place !== 'group') reorder(event, dragged, hovered);
    else return;
    // The browser allows a drop only where dragover is cancelled; the bare return above thus
    // refuses the row.
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
  });
  // The browser also reports a leave when the pointer enters a child of the row. The target is
  // kept then, or its mark would flicker.
  const leave = useStableCallback(({ currentTarget, relatedTarget }: DragEvent) => {
    if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDropTargetKey(undefined);
  });
  const drop = useStableCallback((event: DragEvent, hovered: DragSubject) => {
    if (!dragged) return;
    event.preventDefault();
    // A reorder needs nothing here, as `over` has already stored it.
    if (dragged.task && hovered.project && movesTask(dragged, hovered))
      void shell.moveTask(dragged.task, hovered.project.path);
    end();
  });

  const actions = useMemo<SidebarDragActions>(
    () => ({ start, over, leave, drop, end }),
    [start, over, leave, drop, end],
  );
  return { actions, draggedKey: dragged?.key, dropTargetKey };
}
