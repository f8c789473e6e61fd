import { findTask, selectTaskLists } from '../state/selectors.ts';
import type { Basics } from './basics.ts';

/** For a task that something other than the task lists names: a notification, an automation's run, a search. */
export function taskRevealOperations(shell: Basics) {
  const { get } = shell.store;
  return {
    /** Only tasks of listed projects can be shown, so an unlisted project is opened again. */
    revealTask: async (taskId: string, show: (taskId: string) => void = shell.goToTask) => {
      const named = findTask(get(), taskId);
      const task = findTask(get(), named?.collaboration?.parentTaskId) ?? named;
      if (!task) return shell.showToast('该任务已删除。', 'failure');
      await shell.attempt('无法打开任务所在的项目', async () => {
        if (!selectTaskLists(get()).visibleIds.has(task.id)) {
          const folder = task.environment.sourceWorkspacePath || task.workspacePath;
          const settings = await window.quillfen?.activateWorkspacePath(folder);
          if (settings) shell.replaceSettings(settings);
        }
        show(task.id);
      });
    },
  };
}
