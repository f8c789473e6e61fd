/*
 * Picks the dialog to draw from the shell's dialog state: the kind selects a component, and a task
 * id or project path selects what it works on.
 */
import './dialogs.css';

import { useShellState } from '../shell-context.ts';
import { DeleteTaskDialog, ProjectArchiveConfirm, ProjectRemovalConfirm } from './ConfirmDialogs.tsx';
import { MoveTaskDialog } from './MoveTaskDialog.tsx';
import { EditProjectDialog, RenameTaskDialog } from './NameDialogs.tsx';

/**
 * The keys are the dialog kinds, so a new kind needs an entry here or in the project table.
 */
const taskDialogs = { 'rename-task': RenameTaskDialog, 'move-task': MoveTaskDialog, 'delete-task': DeleteTaskDialog };
const projectDialogs = {
  'edit-project': EditProjectDialog,
  'archive-project': ProjectArchiveConfirm,
  'remove-project': ProjectRemovalConfirm,
};

/** A dialog exists as long as its task or project does. */
export function TaskDialogs() {
  const dialog = useShellState((state) => state.dialog);
  // Yields undefined when no task dialog is open or the task is no longer listed, and then nothing
  // is drawn.
  const task = useShellState(({ listedTasks }) =>
    dialog && 'taskId' in dialog ? listedTasks.find(({ id }) => id === dialog.taskId) : undefined,
  );
  const projects = useShellState((state) => state.settings.recentWorkspaces);
  if (!dialog) return null;

  if ('taskId' in dialog) {
    // Keying by id gives another task a fresh dialog, without the text or busy state of the last.
    const TaskDialog = taskDialogs[dialog.kind];
    return task && <TaskDialog key={task.id} task={task} />;
  }
  const ProjectDialog = projectDialogs[dialog.kind];
  const project = projects.find(({ path }) => path === dialog.path);
  return project && <ProjectDialog key={project.path} project={project} />;
}
