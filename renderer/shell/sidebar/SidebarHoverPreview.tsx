/*
 * Shows a small card beside a task or project row after the pointer has rested on it. Listeners on
 * the document find the row under the pointer by its data attributes, and two timers decide when
 * the card appears and when it goes. The preview state holds only keys, a pin flag and a position;
 * the cards look up the task or project in the store, so they show its present data. The caller
 * passes the element that holds the rows, and rows outside it get no card.
 */
import { DesktopIcon, FolderIcon, NoteIcon, PencilSimpleIcon, PushPinIcon } from '@phosphor-icons/react';
import { type ReactNode, type RefObject, useEffect, useState } from 'react';
import {
  baseName,
  formatRelativeTime,
  inProject,
  isRunning,
  measureBox,
  PlacedLayer,
  type Point,
  placeAt,
  TextButton,
} from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { selectActiveTasks } from '../state/selectors.ts';
import { projectKey } from './sections.ts';

const SHOW_DELAY_MS = 430;
const HIDE_DELAY_MS = 110;
const ROW = '[data-task-id], [data-project-key]';
const CARD = '.hover-card';

interface Preview {
  taskId?: string;
  projectKey?: string;
  pinned: boolean;
  at: Point;
}

/**
 * A project row counts as pinned if it lies within an element whose reorder key begins with
 * 'pinned:'. The card goes 20 pixels to the right of the row and 6 above its top: a row ending at
 * 280 with its top at 106 puts the card at 300 and 100.
 */
function previewOf(row: HTMLElement): Preview {
  const { right, top } = measureBox(row);
  const pinned = row.closest('[data-reorder-key^="pinned:"]') !== null;
  return {
    taskId: row.dataset.taskId,
    projectKey: row.dataset.projectKey,
    pinned,
    at: { left: right + 20, top: top - 6 },
  };
}

/** Listens above the rows, so that hovering draws none of them again. */
function usePreview(rows: RefObject<HTMLElement | null>) {
  const [preview, setPreview] = useState<Preview>();
  useEffect(() => {
    // Plain variables of the effect and not React state, since a change of the hovered row alone
    // must not cause a render.
    let hovered: Element | null = null;
    let showTimer: ReturnType<typeof setTimeout> | undefined;
    let hideTimer: ReturnType<typeof setTimeout> | undefined;
    const cancelTimers = () => {
      clearTimeout(showTimer);
      clearTimeout(hideTimer);
    };
    const hide = () => {
      cancelTimers();
      setPreview(undefined);
    };
    // Runs after the delay, when things may have changed: the row can be gone from the page, or a
    // menu or dialog backdrop can be open, which the card must not cover.
    const show = (row: HTMLElement) => {
      if (row.isConnected && !document.querySelector('.menu.placed, .backdrop')) setPreview(previewOf(row));
    };
    // Takes any element under the pointer up to its row or card. Moves between the children of one
    // row end at the same element and return early; otherwise each of them would restart the
    // delay.
    const hover = (target: EventTarget | null) => {
      const next = target instanceof Element ? target.closest<HTMLElement>(`${ROW}, ${CARD}`) : null;
      if (next === hovered) return;
      hovered = next;
      cancelTimers();
      // A row in the list starts the 430 ms wait, and a card already open stays until the new one
      // replaces it. The card itself starts no timer, so reaching it within the 110 ms cancels the
      // hiding and its button can be used. Anything else, null included, starts the hiding.
      if (next && rows.current?.contains(next)) showTimer = setTimeout(() => show(next), SHOW_DELAY_MS);
      else if (!next?.matches(CARD)) hideTimer = setTimeout(hide, HIDE_DELAY_MS);
    };

    const listeners = new AbortController();
    const options = { signal: listeners.signal, capture: true };
    document.addEventListener('pointerover', (event) => hover(event.target), options);
    // Needed for the pointer leaving the window: no element is entered then, relatedTarget is
    // null, and the card is hidden after the delay.
    document.addEventListener('pointerout', (event) => hover(event.relatedTarget), options);
    // Hides the card at once and drops a pending one. The hovered row is kept, so the card does
    // not come back until the pointer has gone to something else. The handler never prevents the
    // default action, which is what passive promises.
    for (const type of ['pointerdown', 'dragstart', 'contextmenu', 'wheel']) {
      rows.current?.addEventListener(type, hide, { ...options, passive: true });
    }
    return () => {
      listeners.abort();
      cancelTimers();
    };
  }, [rows]);
  return [preview, () => setPreview(undefined)] as const;
}

interface CardProps {
  label: string;
  icon: ReactNode;
  title: string;
  pinned: boolean;
  at: Point;
  children: ReactNode;
}

function Card({ label, icon, title, pinned, at, children }: CardProps) {
  return (
    <PlacedLayer className="popover hover-card" role="group" aria-label={label} place={placeAt(at)}>
      <p>
        {icon}
        <strong>{title}</strong>
        {pinned && <PushPinIcon weight="fill" />}
      </p>
      {children}
    </PlacedLayer>
  );
}

function TaskCard({ taskId, at }: Preview) {
  // Looked up by id on each change of the store. If the task is no longer listed, the card draws
  // nothing.
  const task = useShellState((state) => state.listedTasks.find(({ id }) => id === taskId));
  if (!task) return null;
  return (
    <Card label={`${task.title}信息`} icon={<NoteIcon />} title={task.title} pinned={Boolean(task.pinnedAt)} at={at}>
      <p className="hint">
        <DesktopIcon />
        此电脑 · {formatRelativeTime(task.updatedAt)}
      </p>
      <p className="hint">
        <FolderIcon />
        {baseName(task.workspacePath) || '个人空间'}
      </p>
    </Card>
  );
}

function ProjectCard({ preview, onClose }: { preview: Preview; onClose: () => void }) {
  const shell = useShell();
  const project = useShellState(({ settings }) =>
    settings.recentWorkspaces.find((listed) => projectKey(listed) === preview.projectKey),
  );
  // Stands before the early return because hooks must run on every render, so the project, and
  // with it the path, can still be undefined here.
  const tasks = useShellState(selectActiveTasks).filter(inProject(project?.path));
  if (!project) return null;
  const edit = () => {
    // Closes the card first, so that it does not stay on the screen with the dialog.
    onClose();
    shell.openDialog({ kind: 'edit-project', path: project.path });
  };
  return (
    <Card
      label={`${project.name}项目信息`}
      icon={<FolderIcon />}
      title={project.name}
      pinned={preview.pinned}
      at={preview.at}
    >
      <span className="hint">
        {tasks.length} 个任务 · {tasks.filter(isRunning).length} 个已开启
      </span>
      <span className="hint clip" title={project.path}>
        {project.path}
      </span>
      <TextButton className="quiet" onClick={edit}>
        <PencilSimpleIcon />
        编辑项目
      </TextButton>
    </Card>
  );
}

export function SidebarHoverPreview({ rows }: { rows: RefObject<HTMLElement | null> }) {
  const [preview, close] = usePreview(rows);
  if (!preview) return null;
  // The task id is tested first, so a row that carries both keys gets the task card.
  return preview.taskId ? <TaskCard {...preview} /> : <ProjectCard preview={preview} onClose={close} />;
}
