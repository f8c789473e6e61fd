// Moves a task between its project folder and a managed worktree.

import { relative, resolve } from 'node:path';
import type { EnvironmentChoice } from '../../../contracts/environments.ts';
import { type EnvironmentMode, isTaskBusy, type Task, type TaskEnvironment } from '../../../contracts/task.ts';
import { distinct } from '../../../contracts/values.ts';
import { withinLimits } from '../../base/time-limit.ts';
import { ownsWorktree, type StoreRecord, type WorktreeTask } from '../../environments/git-worktrees.ts';
import { isInside } from '../../environments/paths.ts';
import { localEnvironment } from '../../store/store.ts';
import { demand } from '../demand.ts';
import {
  assertEnvironmentHandoffSafe,
  assertEnvironmentMutable,
  assertNeighboursQuiet,
  storeEnvironment,
  underHandoffMark,
} from './environment-guards.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';

const UNSAVED_WORK = '该任务的 Worktree 中有未保存到分支的工作。请先提交到分支，再切换到 Local；不需要时可删除该任务。';

export async function removeTerminals({ terminalManager }: Shell, tasks: readonly Task[]): Promise<void> {
  for (const { id } of tasks) await terminalManager.remove(id);
}

/** What the worktrees are told of a task. Its sub-tasks work in the same folder. */
export function worktreeTask({ store }: Shell, taskId: string): WorktreeTask {
  const records = store.liveTaskTree(taskId).flatMap(({ artifacts, changes }) => [...artifacts, ...changes]);
  const { environment } = requireTask(store, taskId);
  return { taskId, environment, ownPaths: distinct(records.map(({ path }) => path)) };
}

/** No shell may stand in the folder that the task leaves. */
function changeWorktree(
  shell: Shell,
  taskId: string,
  change: (task: WorktreeTask, store: StoreRecord<Task>) => Promise<Task>,
): Promise<Task> {
  const tree = shell.store.liveTaskTree(taskId);
  return underHandoffMark(shell, tree, async () => {
    await removeTerminals(shell, tree);
    return change(worktreeTask(shell, taskId), (environment) => storeEnvironment(shell, taskId, environment));
  });
}

/** Where no worktree is made, moved or given up. */
export function changeEnvironment(shell: Shell, taskId: string, next: () => TaskEnvironment): Promise<Task> {
  return changeWorktree(shell, taskId, (_, store) => store(next()));
}

/**
 * Waits until no environment is being made, moved or put away. When the time is up, it ends their git processes; the
 * next start undoes what they have done.
 */
export async function finishEnvironmentChanges(shell: Shell, limitMs: number): Promise<void> {
  const { environmentChanges, gitWorktrees } = shell;
  const finish = async () => {
    while (environmentChanges.size > 0) await Promise.allSettled(environmentChanges);
  };
  const timeout = { ms: limitMs, message: 'The changes of environments took too long.' };
  await withinLimits({ timeout }, finish).catch(() => gitWorktrees.stop());
}

async function chooseEnvironment(
  { gitWorktrees }: Shell,
  choice: EnvironmentChoice,
  task: WorktreeTask,
  store: StoreRecord<Task>,
): Promise<Task> {
  const { environment } = task;
  if (choice.mode === 'local') {
    const storeLocal = () => store(localEnvironment(environment.sourceWorkspacePath));
    if (!ownsWorktree(environment)) return storeLocal();
    demand(!(await gitWorktrees.holdsUnsavedWork(task)), UNSAVED_WORK);
    return gitWorktrees.discard(task, storeLocal);
  }
  if (environment.mode === 'local') return gitWorktrees.createManagedWorktree(task, choice, store);
  if (environment.status === 'ready') return store(await gitWorktrees.refresh(environment));
  return gitWorktrees.restore(task, store);
}

/** Only for a task that has not started. While another task's hand-off moves files in the same checkout, it waits. */
export async function configureTaskEnvironment(shell: Shell, taskId: string, choice: EnvironmentChoice): Promise<Task> {
  while (shell.runs.isHeld(requireTask(shell.store, taskId))) await Promise.allSettled(shell.environmentChanges);
  assertEnvironmentMutable(shell, taskId);
  return changeWorktree(shell, taskId, (task, store) => chooseEnvironment(shell, choice, task, store));
}

/** Tells which tasks work in the same checkout as this folder, whether or not the path to it leads through a link. */
async function findNeighbours({ gitWorktrees }: Shell, folder: string): Promise<(task: Task) => boolean> {
  const { repositoryRoot, sourcePath } = await gitWorktrees.inspect(folder);
  if (!repositoryRoot) return () => false;
  const roots = [repositoryRoot, resolve(folder, relative(sourcePath, repositoryRoot))];
  return ({ environment: { mode }, workspacePath }) =>
    mode === 'local' && roots.some((root) => isInside(root, workspacePath));
}

/** A hand-off takes along, or changes, the files of everybody who works in the checkout. */
export async function handoffTaskEnvironment(shell: Shell, taskId: string, targetMode: EnvironmentMode): Promise<Task> {
  const { gitWorktrees, runs } = shell;
  const { environment } = assertEnvironmentHandoffSafe(shell, taskId);
  if (environment.mode === targetMode) return requireTask(shell.store, taskId);
  const worksInCheckout = await findNeighbours(shell, environment.sourceWorkspacePath);
  assertEnvironmentHandoffSafe(shell, taskId);
  const family = new Set(shell.store.liveTaskTree(taskId).map(({ id }) => id));
  const isNeighbour = (task: Task) => !family.has(task.id) && worksInCheckout(task);
  assertNeighboursQuiet(shell, isNeighbour);

  const release = runs.hold(isNeighbour);
  try {
    return await changeWorktree(shell, taskId, (task, store) =>
      targetMode === 'local' ? gitWorktrees.handoffToLocal(task, store) : gitWorktrees.handoffToWorktree(task, store),
    );
  } finally {
    release();
  }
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
