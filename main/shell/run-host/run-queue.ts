// Turns the store's queued tasks into executing runs. The queue itself is the store: only runs in flight live here.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage } from '../../../contracts/errors.ts';
import type { AgentEvent, AgentEventSink, PreparedTurn, QueuedRun } from '../../../contracts/run.ts';
import { isTerminalStatus, type Task } from '../../../contracts/task.ts';
import {
  cancelQueuedAgentTurn,
  executeAgentTurn,
  prepareQueuedAgentTurn,
  type TurnGuidance,
} from '../../agent/agent.ts';
import type { RunJournal } from '../../agent/run-journal.ts';
import { copyJson, type VeskStore } from '../../store/store.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import { unwaited } from '../unwaited.ts';
import { endEventOf, failRun } from './run-endings.ts';
import { RunWaiters } from './run-waiters.ts';

export const MAX_PARALLEL_RUNS = 4;
export const MAX_WAITING_INTERACTIVE_RUNS = 8;

export interface ActiveRun {
  runId: string;
  taskId: string;
  controller: AbortController;
  /** A run that waits for its sub-tasks takes no place from them. */
  isDelegating: boolean;
}

export interface RunQueueParts {
  store: VeskStore;
  runJournal: RunJournal;
  emit: AgentEventSink;
  ensureEnvironmentReady: (taskId: string) => Promise<void>;
  gatherContext: (run: QueuedRun) => Promise<TurnGuidance>;
  noteStarted?: (taskId: string, run: QueuedRun) => Promise<void>;
  toolServices: (prepared: PreparedTurn, sink: AgentEventSink, signal: AbortSignal) => AgentToolServices;
  startNextFollowUp: (taskId: string) => Promise<unknown>;
}

export class RunQueue {
  readonly waiters: RunWaiters;
  /** The tasks that have a run in flight, in the form that `isTaskBusy` takes. */
  readonly runningTasks = { has: (taskId: string) => this.runOfTask(taskId) !== undefined };

  private readonly activeRuns = new Map<string, ActiveRun>();
  private readonly holds = new Set<(task: Task) => boolean>();
  private queuePumpActive = false;
  private closed = false;

  constructor(private readonly parts: RunQueueParts) {
    this.waiters = new RunWaiters(parts.store);
  }

  /** Once a quit has begun, nothing starts any more. */
  get isClosed(): boolean {
    return this.closed;
  }

  get size(): number {
    return this.activeRuns.size;
  }

  runById(runId: string): ActiveRun | undefined {
    return this.activeRuns.get(runId);
  }

  /** The newest one: a run that has just ended may still be listed beside its follow-up. */
  runOfTask(taskId: string): ActiveRun | undefined {
    return [...this.activeRuns.values()].findLast((run) => run.taskId === taskId);
  }

  /** Shows a newly queued run in the windows and lets it start when there is room. */
  announce(runId: string, task: Task): void {
    this.parts.emit({ type: 'snapshot', runId, taskId: task.id, task });
    this.pump();
  }

  /** A call during a pass loses nothing: the pass reads the queue again after every start. */
  pump(): void {
    if (!this.queuePumpActive) unwaited('Failed to pump the run queue', this.pumpQueuedRuns());
  }

  /** Queued runs of these tasks wait until the answered function is called. */
  hold(isHeld: (task: Task) => boolean): () => void {
    this.holds.add(isHeld);
    return () => {
      this.holds.delete(isHeld);
      this.pump();
    };
  }

  isHeld(task: Task): boolean {
    return [...this.holds].some((isHeld) => isHeld(task));
  }

  async stopTaskRun(taskId: string, runId?: string): Promise<boolean> {
    const { store } = this.parts;
    const active = runId ? this.activeRuns.get(runId) : this.runOfTask(taskId);
    active?.controller.abort();
    const queued = store.queueOrder().find((run) => (runId ? run.runId === runId : run.taskId === taskId));
    if (!queued) return active !== undefined;

    this.activeRuns.delete(queued.runId);
    try {
      const task = await cancelQueuedAgentTurn(store, queued.taskId, queued.runId).catch((error: unknown) => {
        // The run has ended in memory, and the windows and its waiters must hear of it.
        console.error('Failed to store a cancelled run', error);
        return copyJson(store.getTask(queued.taskId));
      });
      if (task) this.end({ type: 'cancelled', runId: queued.runId, taskId: task.id, task });
      return task !== undefined;
    } finally {
      this.pump();
    }
  }

  /** Stops starting runs, and gives those in flight. */
  close(): ActiveRun[] {
    this.closed = true;
    return [...this.activeRuns.values()];
  }

  abortAll(): void {
    for (const { controller } of this.activeRuns.values()) controller.abort();
  }

  private async pumpQueuedRuns(): Promise<void> {
    this.queuePumpActive = true;
    try {
      for (let next = this.nextToStart(); next; next = this.nextToStart()) {
        const { taskId, run } = next;
        await this.startQueuedRun(taskId, run).catch((error: unknown) => {
          this.activeRuns.delete(run.runId);
          return this.failQueuedRun(taskId, run.runId, `后台任务启动失败：${errorMessage(error)}`);
        });
      }
    } finally {
      this.queuePumpActive = false;
    }
  }

  private nextToStart(): { taskId: string; run: QueuedRun } | undefined {
    const { store } = this.parts;
    const held = [...this.activeRuns.values()].filter((run) => !run.isDelegating);
    const executing = held.filter(({ taskId }) => !store.getTask(taskId)?.status.startsWith('waiting_'));
    if (this.closed || executing.length >= MAX_PARALLEL_RUNS || held.length >= MAX_WAITING_INTERACTIVE_RUNS)
      return undefined;
    const queued = store.queueOrder().flatMap(({ taskId }) => store.getTask(taskId) ?? []);
    const ready = queued.filter((waiting) => !this.isHeld(waiting));
    const task = ready.find((waiting) => waiting.collaboration) ?? ready[0];
    return task?.queuedRun && { taskId: task.id, run: task.queuedRun };
  }

  private async startQueuedRun(taskId: string, run: QueuedRun): Promise<void> {
    const { store, ensureEnvironmentReady, gatherContext, noteStarted } = this.parts;
    // Asked after every wait: the user may have stopped this run and sent another one meanwhile.
    const isStillWanted = () => !this.closed && store.getTask(taskId)?.queuedRun?.runId === run.runId;

    await ensureEnvironmentReady(taskId);
    if (!isStillWanted()) return;
    const active: ActiveRun = { runId: run.runId, taskId, controller: new AbortController(), isDelegating: false };
    this.activeRuns.set(run.runId, active);

    const context = await gatherContext(run);
    if (!isStillWanted()) return void this.activeRuns.delete(run.runId);
    const prepared = await prepareQueuedAgentTurn(store, taskId, context);
    await noteStarted?.(taskId, run);
    if (this.closed) return;

    this.emitJournaled({ type: 'snapshot', runId: run.runId, taskId, task: prepared.task });
    unwaited('Failed to end a run', this.execute(active, prepared));
  }

  private async execute({ runId, taskId, controller }: ActiveRun, prepared: PreparedTurn): Promise<void> {
    const { store, toolServices } = this.parts;
    let hasEnded = false;
    const sink: AgentEventSink = (event) => {
      hasEnded ||= event.type !== 'snapshot' && event.type !== 'message-delta';
      this.emitJournaled(event);
    };
    try {
      await nextTurn();
      await executeAgentTurn(store, prepared, controller.signal, sink, toolServices(prepared, sink, controller.signal));
    } catch (error) {
      console.error('Quillfen agent run failed', error);
      await failRun(store, taskId, runId, errorMessage(error));
      const missedEvent = hasEnded ? undefined : endEventOf(store.getTask(taskId), runId);
      if (missedEvent) sink(missedEvent);
    } finally {
      this.activeRuns.delete(runId);
      this.waiters.settle(runId, store.getTask(taskId));
      await this.continueAfter(taskId);
    }
  }

  private async continueAfter(taskId: string): Promise<void> {
    const task = this.parts.store.getTask(taskId);
    const hasFollowUp =
      task && isTerminalStatus(task.status) && task.pendingMessages?.length && task.followUpQueueEnabled !== false;
    if (hasFollowUp && !this.closed) {
      await this.parts
        .startNextFollowUp(taskId)
        .catch((error: unknown) => console.error('Failed to start queued follow-up', error));
    }
    this.pump();
  }

  private async failQueuedRun(taskId: string, runId: string, message: string): Promise<void> {
    const task = this.closed ? undefined : await failRun(this.parts.store, taskId, runId, message);
    if (task) this.end({ type: 'failed', runId, taskId, message, retryable: true, task });
  }

  /** The end of a run that never executed; the journal doesn't know it. */
  private end(event: AgentEvent & { task: Task }): void {
    this.parts.emit(event);
    this.waiters.settle(event.runId, event.task);
  }

  private emitJournaled(event: AgentEvent): void {
    // The quit checkpoint has the last word on a run, in the journal as in the store.
    if (this.closed) return;
    try {
      this.parts.runJournal.appendEvent(event);
    } catch (error) {
      console.error('Quillfen run journal append failed', error);
    }
    this.parts.emit(event);
  }
}
