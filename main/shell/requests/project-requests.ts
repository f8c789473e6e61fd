/*
 * Manages the projects in the sidebar: opening, choosing, renaming and removing them, and moving a
 * task from one to another. Opening and choosing end in the store's settings or workspace list.
 * Removing a project also removes its tasks, so it is refused while one of them is busy. Moving a
 * task passes a chain of checks and then replaces its environment with a local one in the target
 * folder.
 */
import { stat } from 'node:fs/promises';
import { isAbsolute, resolve } from 'node:path';
import type { PublicSettings } from '../../../contracts/settings.ts';
import { isTaskBusy, type Task } from '../../../contracts/task.ts';
import { asList, asText, trimmedText } from '../../../contracts/values.ts';
import { isSameFolder, localEnvironment } from '../../store/store.ts';
import { demand } from '../demand.ts';
import { assertEnvironmentMutable, isStartedTask } from '../environments/environment-guards.ts';
import { closePagesOfDeletedTasks } from '../browser/connect-browser.ts';
import { changeEnvironment } from '../environments/environment-changes.ts';
import { removeProjectWithTasks } from '../environments/task-release.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

const MAX_PATH_LENGTH = 2_000;

async function removeProject(shell: Shell, path: string): Promise<PublicSettings> {
  const { store, runs } = shell;
  demand(trimmedText(path) && path.length <= MAX_PATH_LENGTH, '项目路径无效。');
  const isBusy = store.tasksForWorkspace(path).some((task) => isTaskBusy(task, runs.runningTasks));
  demand(!isBusy, '项目中仍有任务正在后台运行，请先停止后再移除项目。');
  // The pages are closed even when the removal fails, because some tasks may already be deleted by
  // then.
  return removeProjectWithTasks(shell, path).finally(() => closePagesOfDeletedTasks(shell));
}

async function moveTask(shell: Shell, taskId: string, workspacePath: string): Promise<Task> {
  const { store } = shell;
  // Checked first, so that a started task gets this refusal whatever else is true of it.
  demand(!isStartedTask(requireTask(store, taskId)), '任务已经开始，不能再移到其他项目。请在目标项目中新建任务。');
  const task = assertEnvironmentMutable(shell, taskId);
  demand(task.environment.mode !== 'worktree', '工作树任务不能直接移至其他项目，请先切换回本地环境。');
  // The target must already be among the recent workspaces. From here on its stored path is used,
  // not the spelling that the page sent.
  const project = store.publicSettings().recentWorkspaces.find(({ path }) => isSameFolder(path, workspacePath));
  demand(project, '目标项目未在左侧栏中打开。');
  // Moving a task to the folder it is already in changes nothing and returns it as it is.
  if (isSameFolder(task.workspacePath, project.path)) return task;
  return changeEnvironment(shell, taskId, () => localEnvironment(project.path));
}

export function projectRequests(shell: Shell) {
  const { store, dialogs } = shell;
  return {
    removeRecentWorkspace: (_, path) => removeProject(shell, path),
    openDroppedWorkspaces: (_, paths) => store.openWorkspacePaths(asList(paths).map(asText)),

    async activateWorkspacePath(_, path) {
      // isAbsolute throws a type error on anything but a string, hence asText.
      demand(isAbsolute(asText(path)) && path.length <= MAX_PATH_LENGTH, '工作区路径无效。');
      // stat rejects when the path doesn't exist, so a missing folder never reaches the settings.
      demand((await stat(path)).isDirectory(), '深链接指向的工作区不是文件夹。');
      // resolve also tidies the path: /a/b/../c is saved as /a/c on a POSIX system.
      return store.saveSettings({ workspacePath: resolve(path) });
    },
    async chooseWorkspace() {
      const workspacePath = await dialogs.chooseFolder();
      return workspacePath ? store.saveSettings({ workspacePath }) : undefined;
    },
    renameWorkspace(_, input) {
      demand(typeof input?.path === 'string' && typeof input.name === 'string', '项目重命名参数无效。');
      return store.renameRecentWorkspace(input.path, input.name);
    },
    moveTaskToWorkspace(_, input) {
      demand(input?.taskId && trimmedText(input.workspacePath), '移动任务参数不完整。');
      return moveTask(shell, input.taskId, input.workspacePath);
    },
  } satisfies SomeRequests;
}
