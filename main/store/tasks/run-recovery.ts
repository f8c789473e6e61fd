// What becomes of a run that the last process left behind.

import type { QueuedRun } from '../../../contracts/run.ts';
import { type AppSettings, DEFAULT_CONTEXT_BUDGET_TOKENS } from '../../../contracts/settings.ts';
import { AUTONOMY_MODES, isActiveStatus, REASONING_EFFORTS, type Task, VERBOSITIES } from '../../../contracts/task.ts';
import { oneOf } from '../../../contracts/values.ts';
import { readContextBudget } from '../context-budget.ts';
import { boundedInteger, filledText } from '../stored-values.ts';
import { normalizeProfessionalProfile } from './professional-profile.ts';

/**
 * Counts restarts of a run that had already started; time spent waiting in the queue doesn't add
 * to it.
 */
const MAX_RECOVERY_ATTEMPTS = 3;

function resumableRun({ queuedRun: run }: Task): QueuedRun | undefined {
  // Without these ids the run can't be tied to its answer message and activity; without prompt and
  // attachments there is nothing to send. The result is then undefined and recoverRun interrupts
  // the task.
  const hasIds = run?.runId && run.assistantMessageId && run.activityId;
  return hasIds && filledText(run.prompt) && Array.isArray(run.attachments) ? run : undefined;
}

function withDefaults(run: QueuedRun, task: Task, settings: AppSettings): QueuedRun {
  // The run's own choices come first, then the task's or the application's settings. The attempt
  // count is forced into 0 to 3: 7 becomes 3, and a missing or non-integer value becomes 0.
  return {
    ...run,
    providerId: run.providerId || settings.activeProviderId,
    professionalProfile: normalizeProfessionalProfile(run.professionalProfile || task.professionalProfile),
    workspacePath: run.workspacePath || settings.workspacePath,
    reasoningEffort: oneOf(REASONING_EFFORTS, run.reasoningEffort, 'auto'),
    verbosity: oneOf(VERBOSITIES, run.verbosity, 'medium'),
    speedMode: run.speedMode === 'fast' ? 'fast' : 'standard',
    contextBudgetTokens: readContextBudget(run.contextBudgetTokens) ?? DEFAULT_CONTEXT_BUDGET_TOKENS,
    autonomyMode: oneOf(AUTONOMY_MODES, run.autonomyMode, task.agentPreferences.autonomyMode),
    interactionMode: run.interactionMode === 'plan' ? 'plan' : 'agent',
    recoveryAttempts: boundedInteger(run.recoveryAttempts, 0, MAX_RECOVERY_ATTEMPTS),
  };
}

function suspendActivities(task: Task, detail: string): void {
  for (const activity of task.activities) {
    // Finished activities keep their status and detail.
    if (activity.status !== 'running') continue;
    activity.status = 'waiting';
    activity.detail = detail;
  }
}

function requeue(task: Task, run: QueuedRun): void {
  // The run is the object that recoverRun has just put on the task, so the raised count is kept
  // with it.
  run.recoveryAttempts += 1;
  task.status = 'queued';
  // Only the answer this run was writing goes back to queued.
  for (const message of task.messages) if (message.id === run.assistantMessageId) message.status = 'queued';
  suspendActivities(
    task,
    `检测到应用异常中断，已从最近的宿主检查点安全排队恢复（第 ${run.recoveryAttempts} 次）。已完成副作用将复用收据，结果不明的副作用不会自动重放。`,
  );
}

/** Ends the task's run for good; the user decides whether it runs again. */
export function interruptRun(task: Task): void {
  task.status = 'interrupted';
  // Both references to the run go, so a later recovery finds nothing to resume.
  delete task.activeRunId;
  delete task.queuedRun;
  for (const message of task.messages) {
    // An answer may have been partly written or still waiting; either way nothing will finish it
    // now.
    if (message.status === 'streaming' || message.status === 'queued') message.status = 'interrupted';
  }
  suspendActivities(task, '上次执行因应用退出而中断。为避免重复执行工具或文件写入，请确认后重新运行。');
}

/** A waiting run goes on waiting. A started one is queued again, unless it keeps taking the application down. */
export function recoverRun(task: Task, settings: AppSettings): void {
  if (!isActiveStatus(task.status)) return;
  const stored = resumableRun(task);
  const run = stored && withDefaults(stored, task, settings);
  // Read before requeue sets the status to queued, after which the two cases look the same.
  const hadStarted = task.status !== 'queued';
  // A started run is queued again with counts 1, 2 and 3; if it is found started once more, 3
  // reaches the limit and it is interrupted. A run still waiting stays queued even at 3.
  if (!run || (hadStarted && run.recoveryAttempts >= MAX_RECOVERY_ATTEMPTS)) return interruptRun(task);
  // Set for waiting runs as well, so that they too get the filled-in defaults.
  task.queuedRun = run;
  task.activeRunId = run.runId;
  if (hadStarted) requeue(task, run);
}
