// When a task's environment or repository may be used or changed. Sub-tasks share both with their main task, so the
// guards look at the whole tree.

import { isTaskBusy, type Task, type TaskEnvironment } from '../../../contracts/task.ts';
import { taskEnvironmentWorkspacePath } from '../../environments/git-worktrees.ts';
import { demand } from '../demand.ts';
import type { Services } from '../services.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';

const IN_HANDOFF = '该任务正在执行 Handoff，请等待当前迁移完成。';
const NEIGHBOUR_IN_HANDOFF = '同一项目中的另一任务正在执行 Handoff，请等待当前迁移完成。';

/** Neither of this task nor, while it works in a checkout, of another one that works there. */
export function assertNotInHandoff(shell: Shell, taskId: string, refusal = IN_HANDOFF): void {
  demand(!shell.environmentHandoffs.has(taskId), refusal);
  const task = shell.store.getTask(taskId);
  demand(!task || !shell.runs.isHeld(task), NEIGHBOUR_IN_HANDOFF);
}

/** While the folder of these tasks is made, moved or removed, no run, terminal or git change may start in it. */
export async function underHandoffMark<Result>(
  shell: Shell,
  tasks: readonly Pick<Task, 'id'>[],
  work: () => Promise<Result>,
): Promise<Result> {
  for (const { id } of tasks) assertNotInHandoff(shell, id);
  for (const { id } of tasks) shell.environmentHandoffs.add(id);
  const change = work();
  shell.environmentChanges.add(change);
  try {
    return await change;
  } finally {
    shell.environmentChanges.delete(change);
    for (const { id } of tasks) shell.environmentHandoffs.delete(id);
  }
}

/** When the disk refuses the record, the task keeps its old one: whatever the new one describes is then undone. */
export async function storeEnvironment(
  { store }: Pick<Services, 'store'>,
  taskId: string,
  environment: TaskEnvironment,
): Promise<Task> {
  const write = (record: TaskEnvironment) =>
    store.updateTaskEnvironment(taskId, record, taskEnvironmentWorkspacePath(record));
  const { environment: before } = requireTask(store, taskId);
  try {
    return await write(environment);
  } catch (error) {
    await write(before).catch(() => undefined);
    throw error;
  }
}

/** The environment as it is on disk now. It is not stored. */
export async function refreshedEnvironment(shell: Shell, taskId: string): Promise<TaskEnvironment> {
  assertNotInHandoff(shell, taskId);
  const { environment } = requireTask(shell.store, taskId);
  const refreshed = await shell.gitWorktrees.refresh(environment);
  // A hand-off may have begun meanwhile, or even ended.
  assertNotInHandoff(shell, taskId);
  const isCurrent = requireTask(shell.store, taskId).environment.updatedAt === environment.updatedAt;
  return isCurrent ? refreshed : refreshedEnvironment(shell, taskId);
}

const UNAVAILABLE = '该任务的 Worktree 当前不可用';

/** Before a run is queued or starts, or a terminal starts. Where another task hands off, a run may wait in the queue. */
export async function ensureTaskEnvironmentReady(shell: Shell, taskId: string): Promise<void> {
  demand(!shell.environmentHandoffs.has(taskId), IN_HANDOFF);
  if (requireTask(shell.store, taskId).environment.mode !== 'worktree') return;
  const refreshed = await refreshedEnvironment(shell, taskId);
  if (refreshed.status === 'ready' || refreshed.mode === 'local') return;
  const { environment, archivedAt } = requireTask(shell.store, taskId);
  if (refreshed.status !== environment.status || refreshed.error !== environment.error) {
    await storeEnvironment(shell, taskId, refreshed);
  }
  if (archivedAt) throw new Error('该任务的 Worktree 已保存快照，请先恢复任务。');
  // A folder that is there, but broken, can't be archived.
  if (refreshed.status === 'failed') throw new Error(`${UNAVAILABLE}：${refreshed.error}`);
  throw new Error(`${UNAVAILABLE}。请归档后再恢复该任务，即可重建。`);
}

export function isStartedTask({ messages, activities, artifacts, changes }: Task): boolean {
  return [messages, activities, artifacts, changes].some((records) => records.length > 0);
}

export function assertEnvironmentMutable(shell: Shell, taskId: string): Task {
  const task = requireTask(shell.store, taskId);
  demand(!task.collaboration, '协作子任务共享主任务环境，不能单独切换。');
  demand(!isTaskBusy(task, shell.runs.runningTasks), '任务正在运行、排队或等待审批，不能切换工作环境。');
  demand(!shell.terminalManager.hasActiveCommand(taskId), '该任务仍有终端命令在运行，请先停止后再切换环境。');
  demand(!isStartedTask(task), 'Local / Worktree 需要在任务开始前选择；已开始的任务后续将通过 Handoff 安全迁移。');
  assertNotInHandoff(shell, taskId);
  return task;
}

type TreeRefusals = Record<'subTask' | 'archived' | 'running' | 'command' | 'handoff', string>;

const HANDOFF_REFUSALS: TreeRefusals = {
  subTask: '协作子任务共享主任务环境，不能单独 Handoff。',
  archived: '任务已归档，请先恢复后再 Handoff。',
  running: '任务或协作子任务正在运行、排队或等待审批，不能 Handoff。',
  command: '任务或协作子任务仍有终端命令在运行，请先停止后再 Handoff。',
  handoff: IN_HANDOFF,
};

const GIT_MUTATION_REFUSALS: TreeRefusals = {
  subTask: '协作子任务共享主任务仓库，不能单独修改 Git 状态。',
  archived: '任务已归档，请先恢复后再修改 Git 状态。',
  running: '任务或协作子任务正在运行、排队或等待审批，不能修改 Git 状态。',
  command: '任务或协作子任务仍有终端命令在运行，请先停止后再修改 Git 状态。',
  handoff: '任务正在执行 Handoff，请等待迁移完成后再修改 Git 状态。',
};

function assertQuietTree(shell: Shell, taskId: string, refusals: TreeRefusals): Task {
  const { store, runs, terminalManager } = shell;
  const task = requireTask(store, taskId);
  const tree = store.liveTaskTree(taskId);
  demand(!task.collaboration, refusals.subTask);
  demand(!task.archivedAt, refusals.archived);
  demand(!tree.some((member) => isTaskBusy(member, runs.runningTasks)), refusals.running);
  demand(!tree.some(({ id }) => terminalManager.hasActiveCommand(id)), refusals.command);
  assertNotInHandoff(shell, taskId, refusals.handoff);
  return task;
}

export function assertEnvironmentHandoffSafe(shell: Shell, taskId: string): Task {
  return assertQuietTree(shell, taskId, HANDOFF_REFUSALS);
}

/** The tasks that share the checkout: a hand-off would take their files away while they work with them. */
export function assertNeighboursQuiet(shell: Shell, isNeighbour: (task: Task) => boolean): void {
  const { store, runs, terminalManager } = shell;
  const isAtWork = (task: Task) => isTaskBusy(task, runs.runningTasks) || terminalManager.hasActiveCommand(task.id);
  const busy = store.liveTasks().find((task) => isNeighbour(task) && isAtWork(task));
  demand(!busy, `同一项目中的任务“${busy?.title}”正在运行或等待审批，请等它结束或停止后再 Handoff。`);
}

export function assertGitMutationSafe(shell: Shell, taskId: string): Task {
  return assertQuietTree(shell, taskId, GIT_MUTATION_REFUSALS);
}
