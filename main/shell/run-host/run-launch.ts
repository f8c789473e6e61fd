// How a prompt gets into the queue.

import type { QueueRunOptions, RunInput, StartedRun } from '../../../contracts/run.ts';
import { isTaskBusy, type Task } from '../../../contracts/task.ts';
import { compactTaskContext, inspectTaskContext, queueAgentTurn } from '../../agent/agent.ts';
import { ensureTaskEnvironmentReady } from '../environment-guards.ts';
import type { Shell } from '../shell.ts';
import { requireTask, taskWorkspace } from '../task-lookup.ts';
import { projectContext } from './run-context.ts';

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
    await compactTaskContext(store, taskId, projectInstructions, undefined, 'automatic');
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
  await ensureTaskEnvironmentReady(shell, taskId);
  if (runs.runningTasks.has(taskId)) throw new Error('该任务正在运行，请先停止当前执行。');
  if (shell.contextCompactions.has(taskId)) throw new Error('该任务正在压缩上下文；请等待完成或先停止压缩。');
  if (!retry) await compactBeforeRun(shell, taskId, prompt);
  const attachments = retry ? [] : await shell.attachments.validateAttachments(taskId, input.attachments);
  const started = await queueAgentTurn(store, taskId, prompt, attachments, retry, options);
  runs.announce(started.runId, started.task);
  return started;
}

/** Starts the first follow-up, whether or not the task's queue is paused. */
export async function startNextFollowUp(shell: Shell, taskId: string): Promise<Task> {
  const { store, runs } = shell;
  const task = requireTask(store, taskId);
  if (isTaskBusy(task)) throw new Error('当前轮次仍在执行，后续消息会在结束后自动发送。');
  const next = task.pendingMessages?.[0];
  if (!next || runs.isClosed) return task;
  await ensureTaskEnvironmentReady(shell, taskId);
  const attachments = await shell.attachments.validateAttachments(taskId, next.attachments);
  // The user may have edited or deleted the message during the checks.
  const current = requireTask(store, taskId).pendingMessages?.[0];
  if (current?.id !== next.id) return startNextFollowUp(shell, taskId);
  const started = await queueAgentTurn(store, taskId, current.prompt, attachments, false, { followUpId: current.id });
  runs.announce(started.runId, started.task);
  return started.task;
}
