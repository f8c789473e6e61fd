/*
 * Carries out what the user does to existing tasks: archive, rename, pin, fork, delete, share,
 * stop and review. The usual path is a check, a request to the desktop or the demo, a change of
 * the page's records from the answer, and a toast, all within `shell.attempt`. A task and its
 * direct sub-tasks count as one family, which is archived and deleted together. When the shown
 * task goes away, the same state change also picks the next selection.
 */
import type { Task } from '../../../contracts/task.ts';
import { isRunning } from '../../kit/kit.ts';
import { demoRequests } from '../demo/demo-requests.ts';
import { findTask, nameDependentAutomations, selectActiveTasks, selectShownTaskId } from '../state/selectors.ts';
import type { ShellState } from '../state/shell-state.ts';
import type { StateChange } from '../state/shell-store.ts';
import type { Basics } from './basics.ts';
import { without, withTasks } from './records.ts';

const CONTINUE_SEARCH_PROMPT =
  '继续检索上文所问的最新文件；请执行网页检索并读取发布机关原页，核对发布日期和适用状态后给出链接。';

/**
 * Looks one level down only: a sub-task of a sub-task doesn't belong to the family of the topmost
 * task.
 */
export function isOfFamily(task: Task, taskId: string): boolean {
  return task.id === taskId || task.collaboration?.parentTaskId === taskId;
}

/** Drops tasks from the page; when the shown one is among them, another takes its place. */
export function dropTasks(state: ShellState, droppedIds: string[]): StateChange {
  const tasks = state.tasks.filter(({ id }) => !droppedIds.includes(id));
  // Sub-tasks are left out, so one of them never becomes the new selection.
  const topLevel = tasks.filter((task) => !task.collaboration);
  // An archived task is chosen only when no other top-level task is left.
  const successor = topLevel.find((task) => !task.archivedAt) ?? topLevel[0];
  // The selection stays unless the shown task was dropped. With no successor it becomes empty.
  return {
    ...withTasks(tasks),
    nextTurnAttachments: without(state.nextTurnAttachments, droppedIds),
    selectedId: droppedIds.includes(selectShownTaskId(state)) ? (successor?.id ?? '') : state.selectedId,
  };
}

export function taskOperations(shell: Basics) {
  const { get, set } = shell.store;
  const requests = () => window.quillfen ?? demoRequests(get());
  // Puts the whole answer in the place of the old record. `keepRead` is needed because the
  // answer's new time would otherwise turn a read task unread.
  const showOwnChange = (task: Task) => shell.keepRead(task.id, () => shell.changeTask(task.id, () => task));

  function applyArchiving(answer: Task, archived: boolean): void {
    const { id: taskId, updatedAt } = answer;
    set((state) => {
      // The answer describes only the task itself. Its sub-tasks are brought along here: archiving
      // gives them the answer's `updatedAt` as `archivedAt`, and restoring clears that field.
      const tasks = state.tasks.map((task) => {
        if (task.id === taskId) return answer;
        return isOfFamily(task, taskId) ? { ...task, archivedAt: archived ? updatedAt : undefined, updatedAt } : task;
      });
      // A restored task is selected. Archiving moves the selection only if the archived task was
      // showing, and then to the first open top-level task, or to none.
      if (!archived) return { ...withTasks(tasks), selectedId: taskId };
      if (selectShownTaskId(state) !== taskId) return withTasks(tasks);
      return {
        ...withTasks(tasks),
        selectedId: tasks.find((task) => !task.archivedAt && !task.collaboration)?.id ?? '',
      };
    });
  }

  const setTaskArchived = (taskId: string, archived: boolean) =>
    shell.attempt(archived ? '归档失败' : '恢复失败', async () => {
      // One running member blocks the whole family, and a task that is no longer in the list is
      // refused in the same way. The throw leaves the work before any request, and `attempt` shows
      // the message.
      if (!findTask(get(), taskId) || get().tasks.some((task) => isOfFamily(task, taskId) && isRunning(task))) {
        throw new Error('请先停止正在后台运行的任务及协作子任务');
      }
      applyArchiving(await requests().setTaskArchived(taskId, archived), archived);
      // False when restoring, so the warning about automations can only follow an archiving.
      const stopped = archived && nameDependentAutomations(get(), [taskId]);
      const notice = archived ? '任务已归档' : '任务已恢复';
      shell.showToast(stopped ? `${notice}；恢复之前，${stopped}无法运行` : notice);
    });

  /** Each request stands alone; running tasks stay. */
  const archiveTasks = (tasks: readonly Task[]) =>
    Promise.all(tasks.filter((task) => !isRunning(task)).map(({ id }) => setTaskArchived(id, true)));

  return {
    setTaskArchived,
    archiveTasks,
    // Each task is archived in its own `attempt`, so one failure doesn't stop the others.
    archiveAll: () => archiveTasks(selectActiveTasks(get())),
    renameTask: (taskId: string, title: string) =>
      shell.attempt('重命名失败', async () => {
        showOwnChange(await requests().renameTask(taskId, title));
        shell.showToast('任务已重命名');
      }),
    togglePin: (task: Task) =>
      shell.attempt('置顶操作失败', async () => {
        // `task` is the record from before the change, so a set `pinnedAt` means that this call
        // unpins, here and in the toast.
        showOwnChange(await requests().setTaskPinned(task.id, !task.pinnedAt));
        shell.showToast(task.pinnedAt ? '已取消置顶' : '任务已置顶');
      }),
    forkTask: (task: Task, messageId?: string) =>
      shell.attempt('创建任务分支失败', async () => {
        if (isRunning(task)) throw new Error('任务正在运行，请停止后再创建分支');
        const fork = await requests().forkTask(task.id, messageId);
        // The fork must be in the list before `goToTask` is asked to show it.
        shell.applyTaskUpdate(fork);
        shell.goToTask(fork.id, { palette: undefined });
        shell.showToast(messageId ? '已从选定消息创建任务分支' : '已创建独立任务分支');
      }),
    deleteTask: async (taskId: string) => {
      // A second call while a deletion runs does nothing.
      if (get().deleting) return;
      set({ deleting: true });
      await shell.attempt('删除失败', async () => {
        // Without the desktop there is no request, and only the page's copies are dropped.
        await window.quillfen?.deleteTask(taskId);
        // Collected after the request, so sub-tasks that appeared while it ran are dropped too.
        const family = get().tasks.filter((task) => isOfFamily(task, taskId));
        set((state) => ({
          ...dropTasks(
            state,
            family.map(({ id }) => id),
          ),
          dialog: undefined,
        }));
        shell.showToast('任务已删除');
      });
      // Reached after a failure as well, because `attempt` never rejects. If the flag stayed set,
      // no later deletion could start.
      set({ deleting: false });
    },
    shareTask: async (taskId: string) => {
      const bridge = window.quillfen;
      if (!bridge) return shell.showToast('桌面版可生成单文件 HTML 分享报告');
      set({ sharingTaskId: taskId });
      await shell.attempt('生成分享报告失败', async () => {
        // An answer that isn't truthy ends without a toast and isn't treated as a failure.
        if (await bridge.exportTaskHtml(taskId)) shell.showToast('已生成单文件 HTML 分享报告');
      });
      set({ sharingTaskId: '' });
    },

    stopSubTask: (task: Task) =>
      shell.attempt('停止后台任务失败', async () => {
        // The desktop branch only sends the request and leaves the page's record alone. Without a
        // desktop the page writes the cancelled state itself.
        if (window.quillfen) await window.quillfen.stopRun({ runId: task.activeRunId, taskId: task.id });
        else shell.applyTaskUpdate({ ...task, status: 'cancelled', activeRunId: undefined, queuedRun: undefined });
      }),
    retrySubTask: (task: Task) =>
      shell.attempt('重新运行失败', async () => {
        if (window.quillfen) shell.applyTaskUpdate((await window.quillfen.retryRun({ taskId: task.id })).task);
        else shell.showToast('桌面版支持重新运行任务');
      }),
    startGitReview: async (taskId: string, instructions?: string) => {
      shell.openTool('changes');
      const bridge = window.quillfen;
      if (!bridge) return shell.showToast('桌面版会对未暂存更改启动严格只读审查');
      return shell.attempt('启动 Git 审查失败', async () => {
        // An empty instruction is sent as undefined.
        const { task } = await bridge.startGitReview({
          taskId,
          scope: 'unstaged',
          instructions: instructions || undefined,
        });
        shell.applyTaskUpdate(task);
        shell.showToast('Git 只读审查已加入后台队列');
      });
    },
    // The prompt is only placed in the task's box; the user still has to send it.
    continueSearch: (task: Task) =>
      task.archivedAt
        ? shell.showToast('请先恢复任务，再继续检索', 'failure')
        : shell.seedPrompt(task.id, CONTINUE_SEARCH_PROMPT),
  };
}
