/*
 * Checks that a new task lands in the project of the task on screen, not in whichever project
 * happens to be current. The stubbed bridge stores a task in the folder that was last activated,
 * so a missing activation shows up as a wrong folder.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord, localEnvironment } from '../../kit/kit.ts';
import { createShell } from '../shell.ts';
import { emptySettings } from '../state/initial-state.ts';

/**
 * The nested '/soil/plots' and the listed worktree folder make a plain match of the task's own
 * path give the wrong project.
 */
const projects = ['/soil', '/soil/plots', '/maps', '/worktrees/a'];

beforeEach(() => localStorage.clear());
afterEach(() => vi.unstubAllGlobals());

function shellOf(shown?: Task) {
  const settingsIn = (workspacePath: string) => ({
    ...emptySettings,
    workspacePath,
    recentWorkspaces: projects.map((path) => ({ name: path, path, lastOpenedAt: '' })),
  });
  // Plays the project that the main process holds. It starts at '/maps', away from the shown
  // tasks.
  let current = '/maps';
  vi.stubGlobal('quillfen', {
    activateWorkspacePath: async (path: string) => settingsIn((current = path)),
    createTask: async (title?: string) => createTaskRecord(title, current),
  });
  const shell = createShell();
  const tasks = shown ? [shown] : [];
  shell.store.set({ booted: true, settings: settingsIn('/maps'), tasks, listedTasks: tasks, selectedId: shown?.id });
  return shell;
}

/**
 * Its folder lies under the listed '/worktrees/a', yet '/soil/plots' is expected, the folder its
 * environment was made from.
 */
const inWorktree: Task = {
  ...createTaskRecord('', '/worktrees/a/plots'),
  environment: { ...localEnvironment('/soil/plots'), mode: 'worktree', repositoryRoot: '/soil' },
};

test.each<[string, Task | undefined, string]>([
  ['a task of another project', createTaskRecord('', '/soil'), '/soil'],
  ['a task in a sub-folder', createTaskRecord('', '/soil/lab'), '/soil'],
  ['a worktree', inWorktree, '/soil/plots'],
  ['no task', undefined, '/maps'],
])('beside %s, a new task is stored in that project', async (_, shown, folder) => {
  const shell = shellOf(shown);
  const creating = shell.newTaskCommand('问');
  // Checked before the promise is awaited: the draft must already show, in the right folder.
  expect(shell.store.get().tasks[0]?.workspacePath).toBe(folder);
  await creating;
  const { tasks, settings } = shell.store.get();
  // One new entry in front proves that the stored record replaced the draft instead of joining it.
  expect(tasks.map(({ workspacePath }) => workspacePath)).toEqual([folder, ...(shown ? [shown.workspacePath] : [])]);
  expect(settings.workspacePath).toBe(folder);
});

test('a page without the desktop keeps the new task in the shown project too', async () => {
  const shell = shellOf(createTaskRecord('', '/soil'));
  // Must follow `shellOf`, which puts its own bridge in place.
  vi.stubGlobal('quillfen', undefined);
  await shell.newTaskCommand();
  expect(shell.store.get().tasks.map(({ workspacePath }) => workspacePath)).toEqual(['/soil', '/soil']);
});
