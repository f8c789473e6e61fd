import type { Task } from '../../../contracts/task.ts';
import { hasUsersAttention } from '../../kit/kit.ts';
import { reopenApprovals } from '../state/approval-prompt.ts';
import { isTaskOnScreen, selectActiveTasks } from '../state/selectors.ts';
import type { ShellStore } from '../state/shell-store.ts';
import { navigationOperations } from './navigation.ts';
import { rightPaneOperations, sidebarOperations, tabOperations } from './panes.ts';
import { promptOperations } from './prompts.ts';
import { readMarkOperations } from './read-marks.ts';
import { recordOperations } from './records.ts';
import { toastOperations } from './toasts.ts';

/** The operations that only change the page. Those that ask the main process are built on them. */
export function basicOperations(store: ShellStore) {
  const records = recordOperations(store);
  const readMarks = readMarkOperations(store);
  const navigation = navigationOperations(store);
  return {
    store,
    /** What a press on a task's row does: the task shows, whatever page was open, and counts as read. */
    openTask: (taskId: string) => {
      const task = selectActiveTasks(store.get()).find(({ id }) => id === taskId);
      if (task) readMarks.markTaskRead(task);
      navigation.selectTask(taskId, { page: undefined });
    },
    reopenApprovals: (taskId: string) => store.set((state) => reopenApprovals(state, taskId)),
    ...records,
    /** What happens before the user's eyes counts as read. */
    applyTaskUpdate: (task: Task) => {
      records.applyTaskUpdate(task);
      if (hasUsersAttention() && isTaskOnScreen(store.get(), task.id)) readMarks.markTaskRead(task);
    },
    ...promptOperations(store),
    ...toastOperations(store),
    ...readMarks,
    ...navigation,
    ...sidebarOperations(store),
    ...rightPaneOperations(store),
    ...tabOperations(store),
  };
}

export type Basics = ReturnType<typeof basicOperations>;
