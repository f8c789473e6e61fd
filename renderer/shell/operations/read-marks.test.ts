/*
 * Checks that renaming, pinning and moving a task keep its read or unread state, although each of
 * them gives the task a later time. The desktop bridge is replaced by stubs that answer with the
 * current record plus the changed field.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord } from '../../kit/kit.ts';
import { createShell } from '../shell.ts';
import { isUnreadTask } from '../state/selectors.ts';

beforeEach(() => localStorage.clear());
afterEach(() => vi.unstubAllGlobals());

test.each([true, false])("the user's own change leaves a task that was read (%s) as it was", async (wasRead) => {
  const task: Task = { ...createTaskRecord('', '/soil'), status: 'completed', updatedAt: '2030' };
  // Each answer appends '+' to the time, so '2030' becomes '2030+' and then '2030++', each later
  // in string order. `shownTask` is defined further down, which works because the stubs run only
  // after that.
  const changed = (fields: Partial<Task>) => async () => ({
    ...shownTask(),
    ...fields,
    updatedAt: `${shownTask().updatedAt}+`,
  });
  vi.stubGlobal('quillfen', {
    renameTask: changed({ title: '新' }),
    setTaskPinned: changed({ pinnedAt: '2031' }),
    moveTaskToWorkspace: changed({ workspacePath: '/maps' }),
  });
  const shell = createShell();
  const shownTask = () => shell.store.get().tasks[0] ?? task;
  shell.store.set({ booted: true, tasks: [task], listedTasks: [task] });
  if (wasRead) shell.markTaskRead(task);

  await shell.renameTask(task.id, '新');
  await shell.togglePin(shownTask());
  await shell.moveTask(shownTask(), '/maps');
  expect(shownTask()).toMatchObject({ title: '新', pinnedAt: '2031', workspacePath: '/maps' });
  expect(isUnreadTask(shownTask(), shell.store.get())).toBe(!wasRead);
});
