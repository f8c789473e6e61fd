// How a prompt gets into the queue.

import { errorMessage } from '../../../contracts/errors.ts';
import type { QueueRunOptions, RunInput, StartedRun } from '../../../contracts/run.ts';
import { type FollowUpMessage, isTaskBusy, type Task } from '../../../contracts/task.ts';
import { inspectTaskContext, queueAgentTurn } from '../../agent/agent.ts';
import { requireProjectFolder } from '../../base/project-folder.ts';
import { compactContext } from '../context-compaction.ts';
import { demand } from '../demand.ts';
import { ensureTaskEnvironmentReady } from '../environments/environment-guards.ts';
import type { Shell } from '../shell.ts';
import { requireTask, taskWorkspace } from '../task-lookup.ts';
import { projectContext } from './run-context.ts';

/** Asked again when the run's turn comes: the disk may have gone while it waited. */
export async function ensureTaskFolderReady(shell: Shell, taskId: string): Promise<void> {
  await ensureTaskEnvironmentReady(shell, taskId);
  await requireProjectFolder(taskWorkspace(shell.store, taskId));
}

/** Compacts a context that is near its budget, if the task allows it. */
export async function compactBeforeRun(shell: Shell, taskId: string, prompt: string): Promise<void> {
  const { store, skillRegistry } = shell;
  const { agentPreferences, professionalProfile } = requireTask(store, taskId);
  if (!agentPreferences.autoCompact) return;
  const workspacePath = taskWorkspace(store, taskId);
  const { projectInstructions } = await projectContext(shell, workspacePath);
  // The run's start counts the skills too, and refuses a context that they push over the budget.
  const skills = await skillRegistry.contextForPrompt(prompt, professionalProfile, workspacePath);
  const { status, canCompact } = inspectTaskContext(store, taskId, `${projectInstructions}\n${prompt}${skills.text}`);
  if (canCompact && (status === 'critical' || status === 'overflow')) {
    await compactContext(shell, taskId, 'automatic');
  }
}

export async function launchAgentRun(
  shell: Shell,
  input: RunInput,
  retry = false,
  options: QueueRunOptions = {},
): Promise<StartedRun> {
  const { store, runs } = shell;
  const { taskId, prompt } = input;
  await ensureTaskFolderReady(shell, taskId);
  if (runs.runningTasks.has(taskId)) throw new Error('该任务正在运行，请先停止当前执行。');
  if (shell.contextCompactions.has(taskId)) throw new Error('该任务正在压缩上下文；请等待完成或先停止压缩。');
  if (!retry) await compactBeforeRun(shell, taskId, prompt);
  const attachments = retry ? [] : await shell.attachments.validateAttachments(taskId, input.attachments);
  const started = await queueAgentTurn(store, taskId, prompt, attachments, retry, options);
  runs.announce(started.runId, started.task);
  return started;
}

/** The queue shows why a message that was due still waits. */
async function noteStartError({ store, windows }: Shell, taskId: string, messageId: string, error: unknown) {
  const task = await store.updateTask(taskId, ({ pendingMessages }) => {
    const message = pendingMessages?.find(({ id }) => id === messageId);
    if (message) message.startError = errorMessage(error);
  });
  windows.broadcast('agentEvent', { type: 'snapshot', runId: messageId, taskId, task });
}

/** The chosen follow-up, else the first. */
function dueFollowUp({ pendingMessages = [] }: Task, chosenId?: string): FollowUpMessage | undefined {
  return chosenId ? pendingMessages.find(({ id }) => id === chosenId) : pendingMessages[0];
}

/** Starts a follow-up, whether or not the task's queue is paused. */
export async function startNextFollowUp(shell: Shell, taskId: string, chosenId?: string): Promise<Task> {
  const { store, runs } = shell;
  const task = requireTask(store, taskId);
  if (isTaskBusy(task)) throw new Error('当前轮次仍在执行，后续消息会在结束后自动发送。');
  const next = dueFollowUp(task, chosenId);
  demand(next || !chosenId, '待发送消息不存在。');
  if (!next || runs.isClosed) return task;
  let started: Task | undefined;
  try {
    started = await startFollowUp(shell, taskId, next, chosenId);
  } catch (error) {
    await noteStartError(shell, taskId, next.id, error);
    throw error;
  }
  return started ?? startNextFollowUp(shell, taskId, chosenId);
}

/** Nothing when another message has become due during the checks. */
async function startFollowUp(
  shell: Shell,
  taskId: string,
  next: FollowUpMessage,
  chosenId?: string,
): Promise<Task | undefined> {
  const { store, runs, attachments: intake } = shell;
  await ensureTaskFolderReady(shell, taskId);
  const attachments = await intake.currentAttachments(taskId, next.attachments);
  const current = dueFollowUp(requireTask(store, taskId), chosenId);
  if (current?.id !== next.id) return undefined;
  const started = await queueAgentTurn(store, taskId, current.prompt, attachments, false, { followUpId: current.id });
  runs.announce(started.runId, started.task);
  return started.task;
}
