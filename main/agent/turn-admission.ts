// How a prompt becomes a run. In each operation the test of the task and its first update are one uninterrupted step.

import type { PreparedTurn, QueuedRun, QueueRunOptions, StartedRun } from '../../contracts/run.ts';
import {
  type AttachmentRecord,
  isActiveStatus,
  isTaskBusy,
  type MessageStatus,
  type Task,
  type TaskActivity,
} from '../../contracts/task.ts';
import type { VeskStore } from '../store/store.ts';
import { queuedActivityText, startedActivityText } from './admission/first-activity.ts';
import { messageRunPolicy, queuedRunPolicy } from './admission/run-policy.ts';
import { NO_GUIDANCE, prepareTurn, type TurnGuidance, turnStart } from './admission/turn-preparation.ts';
import { admissibleTask, openTurn, turnInput, turnRequest } from './admission/turn-request.ts';
import { groupedDigits, inspectContextMetrics } from './context/context-metrics.ts';

export interface AdmissionOptions extends QueueRunOptions {
  /** The follow-up that this turn sends. It leaves the queue in the same write, so that a crash never sends it twice. */
  followUpId?: string;
}

function removeFollowUp(task: Task, followUpId: string): void {
  task.pendingMessages = task.pendingMessages?.filter(({ id }) => id !== followUpId);
  if (!task.pendingMessages?.length) delete task.pendingMessages;
}

/** A turn that was refused because it couldn't be stored must neither keep its task busy nor start later by itself. */
function withdrawTurn(task: Task, { runId }: QueuedRun, before: Task, { followUpId }: AdmissionOptions): void {
  if (task.status !== 'queued' || task.activeRunId !== runId) return;
  task.messages = task.messages.filter((message) => message.runId !== runId);
  task.activities = task.activities.filter((activity) => activity.runId !== runId);
  task.title = before.title;
  task.status = before.status;
  if (before.lastError) task.lastError = before.lastError;
  const place = before.pendingMessages?.findIndex(({ id }) => id === followUpId) ?? -1;
  const followUp = before.pendingMessages?.[place];
  if (followUp) task.pendingMessages = (task.pendingMessages ?? []).toSpliced(place, 0, followUp);
  delete task.activeRunId;
  delete task.queuedRun;
}

/** Records a turn that the run host's queue will start. The attachments have been validated by the caller. */
export async function queueAgentTurn(
  store: VeskStore,
  taskId: string,
  prompt: string | undefined,
  attachments: AttachmentRecord[] = [],
  retry = false,
  options: AdmissionOptions = {},
): Promise<StartedRun> {
  const current = admissibleTask(store.getTask(taskId), isTaskBusy);
  const input = turnInput(current, prompt, attachments, retry);
  const runOptions = input.repeatedPolicy ?? options;
  const run: QueuedRun = {
    ...turnRequest(store, current, input, queuedRunPolicy(runOptions)),
    requestedAt: store.nextQueueRequestedAt(),
    recoveryAttempts: 0,
  };
  const before = { ...current };
  const written = store.updateTask(taskId, (live) => {
    openTurn(live, run, {
      status: 'queued',
      createdAt: run.requestedAt,
      activity: queuedActivityText(run),
      runPolicy: messageRunPolicy(runOptions),
    });
    live.queuedRun = run;
    if (options.followUpId) removeFollowUp(live, options.followUpId);
  });
  try {
    return { runId: run.runId, task: await written };
  } catch (error) {
    // The write of the withdrawal may fail too; it then holds in memory, as the turn would have.
    await store.updateTask(taskId, (live) => withdrawTurn(live, run, before, options)).catch(() => undefined);
    throw error;
  }
}

function markRunRecords(task: Task, run: QueuedRun, answerStatus: MessageStatus, change: Partial<TaskActivity>): void {
  const answer = task.messages.findLast(({ id }) => id === run.assistantMessageId);
  if (answer) answer.status = answerStatus;
  const activity = task.activities.findLast(({ id }) => id === run.activityId);
  if (activity) Object.assign(activity, change);
}

/** Below this, what a turn sends beside the conversation leaves no room for it, not even for a summary. */
const LEAST_USEFUL_BUDGET_TOKENS = 16_000;

function assertContextFits(
  { task, contextBudgetTokens, projectInstructions }: PreparedTurn,
  skillContext: string,
): void {
  const metrics = inspectContextMetrics(task, contextBudgetTokens, `${projectInstructions}\n${skillContext}`);
  if (metrics.status !== 'overflow') return;
  const budget = groupedDigits(metrics.budgetTokens);
  if (metrics.budgetTokens < LEAST_USEFUL_BUDGET_TOKENS) {
    const least = groupedDigits(LEAST_USEFUL_BUDGET_TOKENS);
    throw new Error(`上下文预算 ${budget} tokens 放不下系统指令和工具说明，请调到 ${least} 以上。`);
  }
  throw new Error(
    `当前任务估算上下文 ${groupedDigits(metrics.estimatedTokens)} tokens，已达到本轮 ${budget} token 预算。请先使用 /compact 压缩早期上下文，或调整任务预算。`,
  );
}

/** Starts the task's queued run. When this fails the task may already be `running`: the caller then fails the run. */
export async function prepareQueuedAgentTurn(
  store: VeskStore,
  taskId: string,
  guidance: TurnGuidance = NO_GUIDANCE,
): Promise<PreparedTurn> {
  const current = store.getTask(taskId);
  if (!current?.queuedRun || current.status !== 'queued' || current.activeRunId !== current.queuedRun.runId) {
    throw new Error('排队任务不存在、已取消或已开始执行。');
  }
  const run = structuredClone(current.queuedRun);
  const start = turnStart(store);
  const task = await store.updateTask(taskId, (live) => {
    if (live.queuedRun?.runId !== run.runId) throw new Error('排队任务状态已变化。');
    markRunRecords(live, run, 'streaming', { ...startedActivityText(run), status: 'running' });
    live.status = 'running';
  });
  const prepared = await prepareTurn(store, task, run, guidance, start);
  assertContextFits(prepared, guidance.skillContext);
  return prepared;
}

/** Removes a turn that has not started; its user message stays. Nothing when there is no such turn. */
export async function cancelQueuedAgentTurn(
  store: VeskStore,
  taskId: string,
  runId?: string,
): Promise<Task | undefined> {
  const current = store.getTask(taskId);
  const run = current?.status === 'queued' ? current.queuedRun : undefined;
  if (!run || (runId && run.runId !== runId)) return undefined;
  return store.updateTask(taskId, (live) => {
    if (live.queuedRun?.runId !== run.runId) return;
    markRunRecords(live, run, 'cancelled', { status: 'waiting', detail: '已从后台队列移除，可重新运行。' });
    live.status = 'cancelled';
    delete live.activeRunId;
    delete live.queuedRun;
  });
}

function holdsActiveRun(task: Task): boolean {
  return isActiveStatus(task.status) && Boolean(task.activeRunId);
}

/** Records and prepares a turn at once. It has no queue record, so it can't be recovered after a crash. */
export async function prepareAgentTurn(
  store: VeskStore,
  taskId: string,
  prompt: string | undefined,
  attachments: AttachmentRecord[] = [],
  retry = false,
  guidance: TurnGuidance = NO_GUIDANCE,
): Promise<PreparedTurn> {
  const current = admissibleTask(store.getTask(taskId), holdsActiveRun);
  const input = turnInput(current, prompt, attachments, retry);
  const start = turnStart(store);
  const request = turnRequest(store, current, input, { mode: 'standard' });
  const task = await store.updateTask(taskId, (live) => {
    openTurn(live, request, { status: 'running', createdAt: start.startedAt, activity: startedActivityText(input) });
  });
  return prepareTurn(store, task, request, guidance, start);
}
