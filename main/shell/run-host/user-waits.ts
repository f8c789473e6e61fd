// What runs have put to their user and wait for: approvals and question cards.

import { markNothingDone } from '../../../contracts/errors.ts';
import type { Task } from '../../../contracts/task.ts';
import type { VeskStore } from '../../store/store.ts';
import { unwaited } from '../unwaited.ts';
import { emitSnapshot, type HostedRun } from './hosted-run.ts';

interface Wait<Answer> {
  run: HostedRun;
  stopWatching: () => void;
  release: (answer: Answer) => void;
}

export interface UserRequest {
  id: string;
  /** Adds the request to the task, and says in its status what it waits for. */
  record: (task: Task) => void;
  /** Settles the request in place of the user. */
  expire: (source: 'run-stopped' | 'system-timeout') => Promise<unknown>;
  timeLimitMs?: number;
  announce?: (task: Task) => void;
}

export interface Settlement<Answer> {
  answer: Answer;
  /** Notes in the task how the request ended. */
  record: (task: Task) => void;
}

export interface WaitParts {
  store: VeskStore;
  /** The run waits now, and its place is free for another. */
  onParked: () => void;
}

export class UserWaits<Answer> {
  private readonly waits = new Map<string, Wait<Answer>>();
  /** A page that loads meanwhile sees a request while it is still being stored; an answer to it waits for that. */
  private readonly beingStored = new Map<string, Promise<Task>>();

  /** A run gets `withoutAnswer` when the answer can't be stored. */
  constructor(
    private readonly parts: WaitParts,
    private readonly withoutAnswer: Answer,
  ) {}

  async ask(run: HostedRun, request: UserRequest, signal: AbortSignal): Promise<Answer> {
    const { id, record, announce } = request;
    const stored = this.park(run, record).finally(() => this.beingStored.delete(id));
    this.beingStored.set(id, stored);
    const task = await stored;
    const answer = this.wait(run, request, signal);
    emitSnapshot(run, task);
    if (!signal.aborted) announce?.(task);
    this.parts.onParked();
    return answer;
  }

  /** Refuses when nothing waits under this id, or when `decide` finds the request no longer open. */
  async settle(id: string, refusal: string, decide: (run: HostedRun) => Settlement<Answer> | undefined): Promise<Task> {
    if (this.beingStored.has(id)) await this.beingStored.get(id);
    const wait = this.waits.get(id);
    const settlement = wait && decide(wait.run);
    this.waits.delete(id);
    wait?.stopWatching();
    if (!settlement) {
      wait?.release(this.withoutAnswer);
      throw new Error(refusal);
    }
    try {
      const task = await this.resume(wait.run, settlement.record);
      wait.release(settlement.answer);
      return task;
    } catch (error) {
      wait.release(this.withoutAnswer);
      throw error;
    }
  }

  private wait(run: HostedRun, { id, expire, timeLimitMs }: UserRequest, signal: AbortSignal): Promise<Answer> {
    const giveUp = (source: 'run-stopped' | 'system-timeout') =>
      unwaited('Failed to expire a request to the user', expire(source));
    const onAbort = () => giveUp('run-stopped');
    const timer = timeLimitMs && setTimeout(() => giveUp('system-timeout'), timeLimitMs);
    const stopWatching = () => {
      clearTimeout(timer);
      signal.removeEventListener('abort', onAbort);
    };
    return new Promise((release) => {
      this.waits.set(id, { run, stopWatching, release });
      if (signal.aborted) onAbort();
      else signal.addEventListener('abort', onAbort);
    });
  }

  /** When the wait can't be stored, nobody is asked and the run goes on. */
  private async park({ turn }: HostedRun, record: (task: Task) => void): Promise<Task> {
    const { store } = this.parts;
    try {
      return await store.updateTask(turn.taskId, record);
    } catch (error) {
      const isOpen = ({ runId, status }: { runId?: string; status: string }) =>
        runId === turn.runId && status === 'pending';
      const withdrawn = store.updateTask(turn.taskId, (task) => {
        task.approvals = task.approvals.filter((approval) => !isOpen(approval));
        task.userInputRequests = task.userInputRequests.filter((card) => !isOpen(card));
        if (task.activeRunId === turn.runId) task.status = 'running';
      });
      // It holds in memory even when this write fails as well.
      await withdrawn.catch(() => undefined);
      throw markNothingDone(error);
    }
  }

  /** Lets the task run on if the run is still its own. */
  private async resume(run: HostedRun, record: (task: Task) => void): Promise<Task> {
    const updated = await this.parts.store.updateTask(run.turn.taskId, (task) => {
      record(task);
      if (task.activeRunId === run.turn.runId) task.status = 'running';
    });
    return emitSnapshot(run, updated);
  }
}
