// How automation runs follow their tasks' runs to the end.

import { type AutomationRun, isFinishedRun } from '../../../contracts/automations.ts';
import type { AgentEvent, QueuedRun } from '../../../contracts/run.ts';
import { iso } from '../../../contracts/schedule.ts';
import { isActiveStatus } from '../../../contracts/task.ts';
import { oneOf } from '../../../contracts/values.ts';
import type { Services } from '../services.ts';
import type { Shell } from '../shell.ts';
import { lastAnswer } from '../task-lookup.ts';

const MAX_NOTICE_LENGTH = 180;
const LOST_RUN = '应用退出前自动化运行未形成可续跑检查点。';

export function notifyAboutRun({ automationRegistry, windows }: Shell, run: AutomationRun): void {
  const automation = automationRegistry.get(run.automationId);
  if (!automation?.notify) return;
  const text = (run.status === 'failed' ? run.error : run.summary) ?? '运行已结束。 ';
  windows.notifyAboutTask(run.taskId, {
    title: `${run.status === 'completed' ? '自动化已完成' : '自动化需要关注'} · ${automation.name}`,
    body: text.replace(/\s+/g, ' ').slice(0, MAX_NOTICE_LENGTH),
  });
}

export async function noteAutomationRunStarted(shell: Shell, taskId: string, run: QueuedRun): Promise<void> {
  if (!run.automationRunId) return;
  // A run that the user repeats has had an outcome before.
  const noOutcome = { summary: undefined, error: undefined, completedAt: undefined, readAt: undefined };
  await shell.automationRegistry.updateRun(run.automationRunId, { taskId, status: 'running', ...noOutcome });
}

/** Takes every run event, and acts on those that end a run. */
export async function settleAutomationRun(shell: Shell, event: AgentEvent): Promise<void> {
  if (event.type === 'snapshot' || event.type === 'message-delta') return;
  const { type, taskId, task } = event;
  const error = event.type === 'failed' ? event.message : task?.lastError?.message;
  const run = await shell.automationRegistry.completeForTask(taskId, type, task && lastAnswer(task), error);
  if (run) notifyAboutRun(shell, run);
}

/** At start-up: closes the open runs that the run queue will not carry on, also those that never got a task. */
export async function settleAbandonedAutomationRuns({ automationRegistry, store }: Services): Promise<void> {
  for (const run of automationRegistry.list().flatMap(({ runs }) => runs)) {
    const task = run.taskId ? store.getTask(run.taskId) : undefined;
    if (isFinishedRun(run) || (task && isActiveStatus(task.status))) continue;
    const status = oneOf(['completed', 'cancelled'], task?.status, 'failed');
    await automationRegistry.updateRun(run.id, {
      status,
      summary: task && lastAnswer(task),
      error: status === 'failed' ? (task?.lastError?.message ?? LOST_RUN) : undefined,
      completedAt: iso(automationRegistry.now()),
    });
  }
}
