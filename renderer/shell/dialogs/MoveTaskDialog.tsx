/*
 * Moves a task to one of the recent projects or to a folder the user opens for it. Both ways go
 * through move, which marks the dialog busy, awaits the shell and closes on success. While busy,
 * the dialog is locked and its buttons are disabled, so a second move cannot be started from it.
 */
import { CaretRightIcon, CheckIcon, FolderIcon, PlusIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { Task } from '../../../contracts/task.ts';
import { Dialog, isSameProjectPath, moveFocusByArrows, Spinner, TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';

export function MoveTaskDialog({ task }: { task: Task }) {
  const shell = useShell();
  // An empty list also brings up the hint about there being no other project, because every holds
  // for a list without entries.
  const projects = useShellState((state) => state.settings.recentWorkspaces);
  // Without a path, a new folder is being opened.
  const [moving, setMoving] = useState<{ path?: string }>();
  // Tests for the object and not its path, since opening a new folder stores an object whose path
  // is undefined.
  const busy = moving !== undefined;
  const isCurrent = (path: string) => isSameProjectPath(path, task.workspacePath);

  const move = async (path?: string) => {
    setMoving({ path });
    // A falsy result leaves the dialog open and clears the busy state, so that the user can pick
    // again.
    if (await (path ? shell.moveTask(task, path) : shell.moveTaskToNewFolder(task))) shell.closeDialog();
    else setMoving(undefined);
  };

  // The button calls move through an arrow function; passed directly, move would receive the click
  // event as its path.
  const footer = (
    <>
      <TextButton className="large" disabled={busy} onClick={() => move()}>
        {busy && !moving.path ? <Spinner /> : <PlusIcon />}
        打开新的项目文件夹
      </TextButton>
      <span className="spring" />
      <TextButton className="large" disabled={busy} onClick={shell.closeDialog}>
        取消
      </TextButton>
    </>
  );
  return (
    <Dialog
      title="移至项目"
      hint="任务、协作子任务和后续运行将使用目标项目文件夹。"
      footer={footer}
      locked={busy}
      onClose={shell.closeDialog}
    >
      <div className="project-options" role="listbox" aria-label="目标项目" onKeyDown={moveFocusByArrows}>
        {projects.map(({ name, path }) => (
          <button
            key={path}
            type="button"
            className="row tall"
            role="option"
            aria-selected={isCurrent(path)}
            disabled={busy || isCurrent(path)}
            onClick={() => move(path)}
          >
            <FolderIcon />
            <span className="label">
              {name}
              <small title={path}>{path}</small>
            </span>
            {moving?.path === path ? (
              <Spinner />
            ) : isCurrent(path) ? (
              <CheckIcon weight="bold" />
            ) : (
              <CaretRightIcon className="icon caret" />
            )}
          </button>
        ))}
      </div>
      {projects.every(({ path }) => isCurrent(path)) && <p className="hint">左侧栏中还没有其他项目。</p>}
    </Dialog>
  );
}
