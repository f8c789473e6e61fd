// Turns a claimed automation run into a queued run of a task.

import type { AutomationRun } from '../../../contracts/automations.ts';
import { errorMessage } from '../../../contracts/errors.ts';
import { iso } from '../../../contracts/schedule.ts';
import { isActiveStatus, isTaskBusy, type Task } from '../../../contracts/task.ts';
import { queueAgentTurn } from '../../agent/agent.ts';
import { requireProjectFolder } from '../../base/project-folder.ts';
import { now } from '../../store/store.ts';
import { demand } from '../demand.ts';
import { configureTaskEnvironment } from '../environments/environment-changes.ts';
import { compactBeforeRun } from '../run-host/run-launch.ts';
import type { Shell } from '../shell.ts';
import { requireTask } from '../task-lookup.ts';
import { notifyAboutRun } from './automation-outcomes.ts';
import type { AutomationJob } from './automation-registry.ts';
import { automationRunInstructions } from './run-instructions.ts';

/** `taskId` is set as soon as there is a task, so that a later failure can name it. */
interface Launch extends AutomationJob {
  taskId?: string;
}

/**
 * A type guard, so callers can go on using the task as present once it has passed.
 */
export function canReceiveRuns(task: Task | undefined): task is Task {
  return task !== undefined && !task.collaboration && !task.archivedAt;
}

/**
 * Stamps the end time by the registry's clock and returns what the update returns, which
 * failLaunch tests before notifying.
 */
function closeRun({ automationRegistry }: Shell, { run }: Launch, outcome: Partial<AutomationRun>) {
  return automationRegistry.updateRun(run.id, { ...outcome, completedAt: iso(automationRegistry.now()) });
}

/** Nothing while the task is at work. */
async function prepareExistingTask(shell: Shell, launch: Launch): Promise<string | undefined> {
  const { store, contextCompactions } = shell;
  const task = store.getTask(launch.automation.taskId ?? '');
  // Set before the demand below, so that a refusal of an archived or collaboration task still
  // names it.
  launch.taskId = task?.id;
  demand(canReceiveRuns(task), '目标任务不存在、已归档或不是主任务。');
  // Reads the task afresh at each call, because the copy fetched above doesn't show what happens
  // during the awaits below.
  const isAtWork = () => isTaskBusy(requireTask(store, task.id)) || contextCompactions.has(task.id);
  if (isAtWork()) return undefined;
  const { environment, workspacePath } = task;
  // For a worktree task the folder that must exist is the source project, not the worktree made
  // from it.
  await requireProjectFolder(environment.mode === 'worktree' ? environment.sourceWorkspacePath : workspacePath);
  await compactBeforeRun(shell, task.id, launch.automation.prompt);
  // The folder check and the compaction take time in which the task may have become busy, so it is
  // asked again before a turn is added.
  return isAtWork() ? undefined : task.id;
}

async function createResultTask(shell: Shell, launch: Launch): Promise<string> {
  const { automation, run, project } = launch;
  demand(project, '自动化没有可运行的项目。');
  await requireProjectFolder(project.path);
  const task = await shell.store.createAutomationTask({
    title: `${automation.name} · ${project.name}`,
    workspacePath: project.path,
    automationId: automation.id,
    runId: run.id,
    projectId: project.id,
    scheduledFor: run.scheduledFor,
  });
  // Set as soon as the task exists: if the worktree can't be set up, the failure is recorded on
  // this task too.
  launch.taskId = task.id;
  shell.windows.broadcast('settingsEvent', shell.store.publicSettings());
  // A project set to worktree whose folder is no repository keeps the project folder itself as its
  // workspace.
  if (project.environment === 'worktree' && (await shell.gitWorktrees.inspect(project.path)).isRepository) {
    await configureTaskEnvironment(shell, task.id, { mode: 'worktree' });
  }
  return task.id;
}

async function queueRun(shell: Shell, { automation, run }: Launch, taskId: string): Promise<void> {
  // Written before the turn is queued. In the reverse order, this status could overwrite the
  // 'running' that noteAutomationRunStarted records once the turn begins.
  await shell.automationRegistry.updateRun(run.id, { taskId, status: 'queued' });
  const { runId, task } = await queueAgentTurn(shell.store, taskId, automation.prompt, [], false, {
    mode: 'scheduled',
    runInstructions: automationRunInstructions(automation),
    automationId: automation.id,
    automationRunId: run.id,
    permission: automation.permission,
  });
  shell.runs.announce(runId, task);
}

/**
 * Closes the automation run first and then marks its task, if there is one. The run is therefore
 * settled even when the launch failed before any task was known.
 */
async function failLaunch(shell: Shell, launch: Launch, message: string): Promise<void> {
  const { taskId } = launch;
  const run = await closeRun(shell, launch, { status: 'failed', taskId, error: message });
  if (run) notifyAboutRun(shell, run);
  const found = taskId ? shell.store.getTask(taskId) : undefined;
  // A task that is active has work of its own in progress, and a failed launch must not overwrite
  // its status.
  if (!found || isActiveStatus(found.status)) return;
  const task = await shell.store.updateTask(found.id, (live) => {
    live.status = 'failed';
    live.lastError = { message: `自动化启动失败：${message}`, retryable: true, createdAt: now() };
  });
  // The launch returns no agent run id on failure, so the event carries the id of the automation
  // run.
  const runId = launch.run.id;
  shell.windows.broadcast('agentEvent', { type: 'failed', runId, taskId: task.id, message, retryable: true, task });
}

/** Never fails: whatever goes wrong is recorded on the run. */
async function launchAutomationJob(shell: Shell, job: AutomationJob): Promise<void> {
  // A copy, so that the task id found on the way is noted here and not on the caller's job.
  const launch: Launch = { ...job };
  try {
    const prepareTask = job.automation.destination === 'existing-task' ? prepareExistingTask : createResultTask;
    const taskId = await prepareTask(shell, launch);
    if (taskId) await queueRun(shell, launch, taskId);
    else await closeRun(shell, launch, { status: 'skipped', error: '目标任务正在执行，本次未重复插入。' });
  } catch (error) {
    // Recording the failure can itself fail; that is logged and swallowed, so that the jobs after
    // this one still get their turn.
    await failLaunch(shell, launch, errorMessage(error)).catch((unrecorded: unknown) =>
      console.error('Failed to settle automation run', unrecorded),
    );
  }
}

/**
 * Launches one job after another, so each sees the state that earlier ones left, such as a task
 * they have just given work. It waits for the launches, not for the queued turns to finish.
 */
export async function runAutomationJobs(shell: Shell, jobs: AutomationJob[]): Promise<void> {
  for (const job of jobs) await launchAutomationJob(shell, job);
}
