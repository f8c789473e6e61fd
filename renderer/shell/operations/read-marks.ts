/*
 * Keeps track of what the user has read: a time for each task in `activityReadAt`, and a `readAt`
 * on each automation run. Marking a task read stores the task's own `updatedAt`, so a later update
 * makes it unread again. Runs are marked in the page first and then reported to the desktop.
 */
import { type AutomationReadMark, isUnreadRun } from '../../../contracts/automations.ts';
import type { Task } from '../../../contracts/task.ts';
import { inProject } from '../../kit/kit.ts';
import { findTask, isUnreadTask, selectActiveTasks, selectAutomationUnread } from '../state/selectors.ts';
import type { ShellStore } from '../state/shell-store.ts';

/**
 * ISO times compare as text, so this one sorts before the time of any real update.
 */
const NEVER_READ = new Date(0).toISOString();

export function readMarkOperations({ get, set }: ShellStore) {
  // Later pairs replace earlier marks of the same task; the marks of other tasks stay.
  const mark = (readAt: [taskId: string, time: string][]) =>
    set(({ activityReadAt }) => ({ activityReadAt: { ...activityReadAt, ...Object.fromEntries(readAt) } }));
  const markRead = (tasks: Task[]) => mark(tasks.map(({ id, updatedAt }) => [id, updatedAt]));

  const markRunsRead = (scope: AutomationReadMark) => {
    const readAt = new Date().toISOString();
    set(({ automations }) => ({
      automations: automations.map((automation) =>
        scope.all || automation.id === scope.automationId
          ? { ...automation, runs: automation.runs.map((run) => (isUnreadRun(run) ? { ...run, readAt } : run)) }
          : automation,
      ),
    }));
    // The page doesn't wait for the answer. A failure is only logged, and the marks set above
    // stay.
    window.quillfen?.markAutomationRead(scope).catch((error: unknown) => {
      console.error('Failed to mark automation runs read', error);
    });
  };

  return {
    markRunsRead,
    markTaskRead: (task: Task) => {
      // Without a mark the empty text counts as the earliest time. A mark that is already as late
      // as the task is left alone.
      if ((get().activityReadAt[task.id] ?? '') < task.updatedAt) markRead([task]);
    },
    /** For a change by the user's own hand: a task that was read stays so. */
    keepRead: (taskId: string, change: () => void) => {
      // The old record must be taken before the change, since the new one with its later time
      // would look unread by itself. If the task is missing before or after, nothing is marked.
      const before = findTask(get(), taskId);
      change();
      const after = findTask(get(), taskId);
      if (before && after && !isUnreadTask(before, get())) markRead([after]);
    },
    markTaskUnread: (task: Task) => mark([[task.id, NEVER_READ]]),
    markProjectRead: (path: string) => markRead(selectActiveTasks(get()).filter(inProject(path))),
    markAllRead: () => {
      markRead(selectActiveTasks(get()));
      // Without unread runs, no request goes to the desktop.
      if (selectAutomationUnread(get()) > 0) markRunsRead({ all: true });
    },
  };
}
