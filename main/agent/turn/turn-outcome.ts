// The final update of a run and its terminal event.

import { errorMessage, isAbortError } from '../../../contracts/errors.ts';
import type {
  ActivityStatus,
  MessageStatus,
  RunStatistics,
  Task,
  TaskActivity,
  TaskStatus,
} from '../../../contracts/task.ts';
import { isNativeProtocol } from '../../providers/provider-conversation.ts';
import { ProviderRequestError } from '../../providers/providers.ts';
import { copyJson } from '../../store/store.ts';
import { AmbiguousEffectError } from '../calls/effect-receipts.ts';
import { changeRunTask, findActivity, findAssistantMessage, type Run } from '../run.ts';
import { RunBudgetExceededError } from '../run-budget.ts';
import { budgetDetail, completionDetail, completionLabel } from './outcome-texts.ts';
import type { Turn, TurnAnswer } from './turn.ts';

/**
 * What `closeRun` writes to the task. An ending without `error` makes `failTurn` report a
 * cancellation, and makes `closeRun` delete the error that an earlier run left.
 */
interface Ending {
  status: TaskStatus;
  message: { content: string; status: MessageStatus };
  firstActivity: Partial<TaskActivity>;
  error?: { message: string; retryable: boolean };
  usage?: TurnAnswer['usage'];
}

/**
 * Closes the run first, then saves the continuation, and emits last, so that the event carries the
 * task with any warning already in it. A continuation that can't be saved leaves the turn
 * completed.
 */
export async function completeTurn(turn: Turn, answer: TurnAnswer): Promise<Task> {
  const { run } = turn;
  // Text that was streamed takes precedence; the text of the result is used only when the stream
  // holds none.
  const closed = await closeRun(turn, {
    status: 'completed',
    message: { content: turn.answer.text || answer.text, status: 'completed' },
    firstActivity: { status: 'completed', label: completionLabel(answer), detail: completionDetail(turn, answer) },
    usage: answer.usage,
  });
  const warning = await saveContinuation(turn, answer);
  const task = warning ? await addWarning(run, warning) : closed;
  run.emit({ type: 'completed', runId: run.prepared.runId, taskId: run.prepared.taskId, task });
  return task;
}

export async function failTurn(turn: Turn, error: unknown): Promise<Task> {
  const { run } = turn;
  if (!run.signal.aborted) {
    // Comes before `failedEnding`, which copies `answer.text`. A failure is only logged, since
    // passing it on would skip `closeRun` and the terminal event.
    await run.showDraftUnderReview?.().catch((failure: unknown) => console.error('draft could not be shown', failure));
  }
  const ending = failedEnding(turn, error);
  const task = await closeRun(turn, ending);
  const event = { runId: run.prepared.runId, taskId: run.prepared.taskId, task };
  // The spread puts `message` and `retryable` into the event itself. A spent budget has an error
  // too, so it goes out as `failed`, while the task's own status says `budget_exhausted`.
  run.emit(ending.error ? { type: 'failed', ...ending.error, ...event } : { type: 'cancelled', ...event });
  return task;
}

/**
 * The abort is tested first: a provider error that arrives after the signal has fired still ends
 * as `cancelled`, with no error to show. In each case the text received so far stays in the
 * message.
 */
function failedEnding({ run, answer }: Turn, error: unknown): Ending {
  if (run.signal.aborted || isAbortError(error)) {
    return {
      status: 'cancelled',
      message: { content: answer.text, status: 'cancelled' },
      firstActivity: { status: 'waiting', detail: '执行已停止，可保留当前内容或重新运行。' },
    };
  }
  const isOverBudget = error instanceof RunBudgetExceededError;
  const message = errorMessage(error);
  // A provider error brings its own `retryable`. Other errors count as retryable, except
  // `AmbiguousEffectError`: a tool may have taken effect there, and a retry could do it again.
  return {
    status: isOverBudget ? 'budget_exhausted' : 'failed',
    message: { content: answer.text, status: 'failed' },
    firstActivity: isOverBudget
      ? { status: 'waiting', label: '运行预算已用尽', detail: budgetDetail(error) }
      : { status: 'failed', detail: message },
    error: {
      message,
      retryable: error instanceof ProviderRequestError ? error.retryable : !(error instanceof AmbiguousEffectError),
    },
  };
}

/**
 * Flushes the answer stream, then makes the closing changes in a single task update, so that no
 * reader finds a finished status beside a message that is still running.
 */
function closeRun(turn: Turn, ending: Ending): Promise<Task> {
  const { run } = turn;
  turn.answer.flush();
  return lastWrite(run, () =>
    changeRunTask(run, (task) => {
      // Taken once, so that `lastError.createdAt` below equals the run's `completedAt`.
      const lastRun = runStatistics(turn, ending.usage);
      // If the message or the activity is gone, the values land in a throwaway object and the
      // remaining changes still go through.
      Object.assign(findAssistantMessage(run, task) ?? {}, ending.message);
      Object.assign(findActivity(task, run.prepared.activityId) ?? {}, ending.firstActivity);
      // Runs after the first activity has received its final status, so it touches only the run's
      // other rows. Only `failed` marks them as failed; a completed, cancelled or over-budget run
      // leaves them `waiting`.
      settleOpenRows(run, task, ending.status === 'failed' ? 'failed' : 'waiting');
      task.status = ending.status;
      task.lastRun = lastRun;
      if (ending.error) task.lastError = { ...ending.error, createdAt: lastRun.completedAt };
      else delete task.lastError;
      delete task.activeRunId;
      delete task.queuedRun;
    }),
  );
}

/** A request or a reconnect that was cut short must not look busy for ever. */
function settleOpenRows(run: Run, task: Task, status: ActivityStatus): void {
  // A task keeps the rows of its earlier runs, and those are left as they are.
  for (const activity of task.activities) {
    if (activity.runId === run.prepared.runId && activity.status === 'running') activity.status = status;
  }
}

/** The windows wait for the terminal event, so it goes out with the task in memory when the store can't write. */
async function lastWrite({ store, prepared }: Run, write: () => Promise<Task>): Promise<Task> {
  try {
    // The `await` is needed: a bare `return write()` would let a rejection pass by the `catch`.
    return await write();
  } catch (error) {
    console.error('Quillfen final task update failed', error);
    // `prepared.task` stands in when the store no longer has the task, so the caller still gets
    // one to send.
    return copyJson(store.getTask(prepared.taskId) ?? prepared.task);
  }
}

function runStatistics({ run, answer, route, provider }: Turn, usage: TurnAnswer['usage']): RunStatistics {
  const { prepared } = run;
  // Without ranked candidates, as in demo mode, the name and model fall back to the demo labels,
  // while `providerId` still comes from the provider or the prepared run.
  const live = route?.ranked.length ? provider : undefined;
  // The duration is a difference on the `performance` clock, so `startedAtMs` must be a reading of
  // it; a change of the system time doesn't distort it. From 1200.25 to 3701 it is 2500.75, stored
  // as 2501. Without `usage` both token counts are left out.
  return {
    runId: prepared.runId,
    providerId: provider?.id ?? prepared.providerId,
    providerName: live?.name ?? '演示模式',
    model: live?.model ?? 'local-demo',
    startedAt: prepared.startedAt,
    ...answer.firstToken,
    completedAt: new Date().toISOString(),
    durationMs: Math.round(performance.now() - prepared.startedAtMs),
    ...(usage && { inputTokens: usage.inputTokens, outputTokens: usage.outputTokens }),
  };
}

/** Gives a warning for the user when the next turn will have to do without the provider's own items. */
async function saveContinuation({ run, provider }: Turn, answer: TurnAnswer): Promise<string | undefined> {
  const items = answer.nativeContinuation;
  // Nothing to keep is no reason for a warning: no provider, a protocol without native items, or
  // an empty list.
  if (!provider || !isNativeProtocol(provider.protocol) || !items?.length) return undefined;
  const { taskId, assistantMessageId } = run.prepared;
  const { id: providerId, model, protocol } = provider;
  try {
    const saved = await run.store.saveProviderContinuation({
      taskId,
      assistantMessageId,
      providerId,
      model,
      protocol,
      items,
    });
    // A falsy result means that the state wasn't kept, and a rejection that saving it failed. The
    // two give different warnings, and neither is thrown.
    return saved ? undefined : '本机系统密钥存储不可用，本轮模型原生续接状态未跨重启保存。';
  } catch (error) {
    return `加密模型原生续接状态保存失败：${errorMessage(error)}`;
  }
}

/** The run is closed by now, so this one update does not ask whose run is active. */
function addWarning(run: Run, warning: string): Promise<Task> {
  // Goes through `lastWrite` as well, so a failed write of the warning can't hold back the
  // `completed` event.
  return lastWrite(run, () =>
    run.store.updateTask(run.prepared.taskId, (task) => {
      // If the activity is gone, the warning is dropped without an error.
      const activity = findActivity(task, run.prepared.activityId);
      if (activity) activity.detail = `${activity.detail || '已完成答复。'} ${warning}`;
    }),
  );
}
