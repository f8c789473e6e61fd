/*
 * Moves tasks between project folders, and opens, removes and renames projects. The requests run
 * inside `shell.attempt`, so a failure ends as a toast, and the store is changed only after the
 * answer has arrived. Removal works out the affected tasks twice: first from the current settings,
 * to decide whether to ask, then from the settings that came back, to decide what to drop. Moving
 * to a new folder chains the folder chooser of the task creation operations with the ordinary
 * move.
 */
import type { RecentWorkspace } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { baseName, isSameProjectPath, taskInProject } from '../../kit/kit.ts';
import { demoRequests } from '../demo/demo-requests.ts';
import type { Basics } from './basics.ts';
import { without } from './records.ts';
import type { taskCreationOperations } from './task-creation.ts';
import { dropTasks, isOfFamily } from './tasks.ts';

/** As the store decides: the folder's tasks that no remaining project contains, with their sub-tasks. */
export function idsRemovedWithProject(tasks: Task[], path: string, projects: RecentWorkspace[]): string[] {
  // The project itself must be left out here, or it would claim its own tasks and nothing would
  // ever be removed.
  const remaining = projects.filter((project) => !isSameProjectPath(project.path, path));
  const orphans = tasks.filter(
    (task) => taskInProject(task, path) && !remaining.some((project) => taskInProject(task, project.path)),
  );
  const orphanIds = new Set(orphans.map(({ id }) => id));
  // Filtering the full list keeps its order and names each task once, even a sub-task that is an
  // orphan itself. A sub-task goes with its parent even when its own folder lies in a remaining
  // project.
  return tasks
    .filter(({ id, collaboration }) => orphanIds.has(id) || orphanIds.has(collaboration?.parentTaskId ?? ''))
    .map(({ id }) => id);
}

export function projectOperations(shell: Basics & ReturnType<typeof taskCreationOperations>) {
  const { get, set } = shell.store;
  // Looked up at each call, so that the demo answers from the state of that moment.
  const requests = () => window.quillfen ?? demoRequests(get());

  const moveTask = (task: Task, path: string) =>
    shell.attempt('移动任务失败', async () => {
      // Ending early still counts as success: `attempt` answers true, and no request or toast
      // follows.
      if (isSameProjectPath(task.workspacePath, path)) return;
      const { workspacePath, environment, updatedAt } = await requests().moveTaskToWorkspace({
        taskId: task.id,
        workspacePath: path,
      });
      // The answer carries a new `updatedAt`, which would make a read task look unread, so the
      // change goes through `keepRead`. Sub-tasks get the same folder, environment and time; their
      // other fields stay as the page has them now.
      shell.keepRead(task.id, () =>
        shell.updateTasks((tasks) =>
          tasks.map((other) =>
            isOfFamily(other, task.id) ? { ...other, workspacePath, environment, updatedAt } : other,
          ),
        ),
      );
      shell.selectTask(task.id);
      shell.showToast(`已移至项目：${baseName(path)}`);
    });

  const removeProject = (path: string) =>
    shell.attempt('移除项目失败', async () => {
      const settings = await requests().removeRecentWorkspace(path);
      // The tasks are read after the request, so those that arrived while it ran are counted too.
      const droppedIds = idsRemovedWithProject(get().tasks, path, settings.recentWorkspaces);
      // Tasks, settings and expansion change in one step, so no state shows tasks of a project
      // that is gone. Expansion is kept under the lower-case path: removing '/Soil/Plots' clears
      // the key '/soil/plots'.
      set((state) => ({
        ...dropTasks(state, droppedIds),
        settings,
        projectExpansion: without(state.projectExpansion, [path.toLowerCase()]),
      }));
      shell.showToast(`已移除项目并删除 ${droppedIds.length} 个任务记录，本地文件未删除`);
    });

  return {
    moveTask,
    removeProject,
    /** Asks first when conversations would go with the project. */
    offerProjectRemoval: (path: string) => {
      const { tasks, settings } = get();
      // With no conversation to lose, the removal starts without a dialog. Its promise can be
      // dropped because `attempt` handles the failure.
      if (idsRemovedWithProject(tasks, path, settings.recentWorkspaces).length === 0) return void removeProject(path);
      set({ dialog: { kind: 'remove-project', path } });
    },
    /** Tells whether the task lies in the chosen folder afterwards. */
    moveTaskToNewFolder: async (task: Task): Promise<boolean> => {
      const settings = await shell.openProjectFolder();
      // A cancelled choice gives no settings, so no project is found and the answer is false
      // before anything moves.
      const project = settings?.recentWorkspaces.find(({ path }) => isSameProjectPath(path, settings.workspacePath));
      if (!project) return false;
      shell.openTool('files');
      return moveTask(task, project.path);
    },
    dropProjectFolders: (files: readonly File[]) =>
      shell.attempt('无法打开拖入的文件夹', async () => {
        if (!window.quillfen) return shell.showToast('桌面版支持拖入真实项目文件夹');
        // Kept from before the request, because `replaceSettings` overwrites the list. With
        // '/soil' known and '/soil' and '/maps' in the answer, only '/maps' counts as added.
        const known = get().settings.recentWorkspaces;
        const settings = await window.quillfen.openDroppedWorkspaces(files);
        shell.replaceSettings(settings);
        const added = settings.recentWorkspaces.filter(
          ({ path }) => !known.some((old) => isSameProjectPath(old.path, path)),
        );
        for (const { path } of added) shell.expandProject(path, true);
        // A failed creation has already shown its own toast, which the success text below would
        // replace.
        if (!(await shell.startNewTask())) return;
        shell.showToast(
          added.length > 1
            ? `已打开 ${added.length} 个项目文件夹，并在当前项目中新建任务`
            : `已打开项目并新建任务：${baseName(settings.workspacePath)}`,
        );
      }),
    renameProject: (path: string, name: string) =>
      shell.attempt('项目重命名失败', async () => {
        shell.replaceSettings(await requests().renameWorkspace({ path, name: name.trim() }));
        shell.showToast('项目名称已更新');
      }),
  };
}
