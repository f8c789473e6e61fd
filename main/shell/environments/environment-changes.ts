// Moves a task between its project folder and a managed worktree.

import type { EnvironmentChoice } from '../../../contracts/environments.ts';
import { type EnvironmentMode, isTaskBusy, type Task, type TaskEnvironment } from '../../../contracts/task.ts';
import { ownsWorktree } from '../../environments/git-worktrees.ts';
import { localEnvironment } from '../../store/store.ts';
import {
  assertEnvironmentHandoffSafe,
  assertEnvironmentMutable,
  storeEnvironment,
  underHandoffMark,
} from '../environment-guards.ts';
import { demand } from '../requests/handlers.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';

export async function removeTerminals({ terminalManager }: Shell, tasks: readonly Task[]): Promise<void> {
  for (const { id } of tasks) await terminalManager.remove(id);
}

/** No shell may stand in the folder that the task leaves. */
export function changeEnvironment(
  shell: Shell,
  taskId: string,
  change: () => TaskEnvironment | Promise<TaskEnvironment>,
): Promise<Task> {
  const tree = shell.store.liveTaskTree(taskId);
  return underHandoffMark(shell, tree, async () => {
    await removeTerminals(shell, tree);
    return storeEnvironment(shell, taskId, await change());
  });
}

async function chosenEnvironment(
  { gitWorktrees }: Shell,
  { id: taskId, environment }: Task,
  { mode, baseRef, includeLocalChanges }: EnvironmentChoice,
): Promise<TaskEnvironment> {
  const { sourceWorkspacePath } = environment;
  if (mode === 'local') {
    if (ownsWorktree(environment)) await gitWorktrees.discard(taskId, environment);
    return localEnvironment(sourceWorkspacePath);
  }
  if (environment.mode === 'local') {
    return gitWorktrees.createManagedWorktree({ taskId, sourceWorkspacePath, baseRef, includeLocalChanges });
  }
  return environment.status === 'ready' ? gitWorktrees.refresh(environment) : gitWorktrees.restore(taskId, environment);
}

/** Only for a task that has not started. */
export function configureTaskEnvironment(shell: Shell, taskId: string, choice: EnvironmentChoice): Promise<Task> {
  const task = assertEnvironmentMutable(shell, taskId);
  return changeEnvironment(shell, taskId, () => chosenEnvironment(shell, task, choice));
}

export async function handoffTaskEnvironment(shell: Shell, taskId: string, targetMode: EnvironmentMode): Promise<Task> {
  const { gitWorktrees } = shell;
  const task = assertEnvironmentHandoffSafe(shell, taskId);
  const { environment } = task;
  if (environment.mode === targetMode) return task;
  return changeEnvironment(shell, taskId, () =>
    targetMode === 'local'
      ? gitWorktrees.handoffToLocal(taskId, environment)
      : gitWorktrees.handoffToWorktree(taskId, environment),
  );
}

export function createWorktreeBranch(shell: Shell, taskId: string, branch: string): Promise<Task> {
  const task = requireTask(shell.store, taskId);
  demand(!task.collaboration, '协作子任务不能单独创建分支。');
  demand(
    !isTaskBusy(task) && !shell.terminalManager.hasActiveCommand(taskId),
    '任务或终端正在运行，暂时不能创建分支。',
  );
  return underHandoffMark(shell, [task], async () =>
    storeEnvironment(shell, taskId, await shell.gitWorktrees.createBranch(task.environment, branch)),
  );
}
