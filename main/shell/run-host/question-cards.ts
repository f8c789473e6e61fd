import { randomUUID } from 'node:crypto';
import { abortError, nothingDoneError } from '../../../contracts/errors.ts';
import type { Task, UserInputRequest } from '../../../contracts/task.ts';
import { asRecord, trimmedText } from '../../../contracts/values.ts';
import type { VeskStore } from '../../store/store.ts';
import type { UserInputDraft, UserInputResponse } from '../../tools/agent-tools.ts';
import { unwaited } from '../unwaited.ts';
import { emitSnapshot, type HostedRun, parkRun, resumeRun } from './hosted-run.ts';

const MAX_ANSWER_LENGTH = 2_000;
const DISMISSED: UserInputResponse = { answers: {}, dismissed: true };

interface PendingCard {
  run: HostedRun;
  stopWatching: () => void;
  release: (response: UserInputResponse) => void;
}

function readAnswers(card: UserInputRequest, given: unknown): Record<string, string> {
  const answers = new Map(
    Object.entries(asRecord(given)).map(([id, value]) => [id, trimmedText(value, MAX_ANSWER_LENGTH)]),
  );
  const unanswered = card.questions.find(({ id }) => !answers.get(id));
  if (unanswered) throw new Error(`请回答“${unanswered.header}”后再继续。`);
  return Object.fromEntries(answers);
}

/** The questions of runs in plan mode. A card waits without a time limit. */
export class QuestionCards {
  private readonly pendingUserInputs = new Map<string, PendingCard>();
  /** A page that loads meanwhile sees a card while it is still being stored; an answer to it waits for that. */
  private readonly beingStored = new Map<string, Promise<Task>>();

  constructor(private readonly parts: { store: VeskStore; onParked: () => void }) {}

  async requestUserInput(
    run: HostedRun,
    { title, questions }: UserInputDraft,
    signal = run.signal,
  ): Promise<UserInputResponse> {
    if (signal.aborted) throw abortError();
    const { runId, taskId } = run.turn;
    const id = randomUUID();
    const parking = parkRun(this.parts.store, run, (task) => {
      if (task.activeRunId !== runId) throw nothingDoneError('当前运行已失效，不能创建问题卡。');
      const createdAt = new Date().toISOString();
      task.userInputRequests.push({
        id,
        taskId,
        title,
        questions: structuredClone(questions),
        status: 'pending',
        createdAt,
        runId,
      });
      task.status = 'waiting_input';
    });
    const stored = parking.finally(() => this.beingStored.delete(id));
    this.beingStored.set(id, stored);
    const task = await stored;
    const onAbort = () =>
      unwaited('Failed to expire a question card', this.settleUserInput(id, 'expired', {}, 'run-stopped'));
    return new Promise((release) => {
      this.pendingUserInputs.set(id, {
        run,
        release,
        stopWatching: () => signal.removeEventListener('abort', onAbort),
      });
      signal.addEventListener('abort', onAbort);
      emitSnapshot(run, task);
      this.parts.onParked();
      if (signal.aborted) onAbort();
    });
  }

  async settleUserInput(
    requestId: string,
    status: Exclude<UserInputRequest['status'], 'pending'>,
    givenAnswers: unknown,
    decisionSource: UserInputRequest['decisionSource'],
  ): Promise<Task> {
    if (this.beingStored.has(requestId)) await this.beingStored.get(requestId);
    const { store } = this.parts;
    const cardOf = (task?: Task) => task?.userInputRequests.find(({ id }) => id === requestId);
    const pending = this.pendingUserInputs.get(requestId);
    const card = pending && cardOf(store.getTask(pending.run.turn.taskId));
    if (!pending || card?.status !== 'pending') {
      pending?.release(DISMISSED);
      throw new Error('该问题已回答、已失效或不存在。');
    }
    const answers = status === 'submitted' ? readAnswers(card, givenAnswers) : undefined;
    this.pendingUserInputs.delete(requestId);
    pending.stopWatching();
    try {
      const task = await resumeRun(store, pending.run, (live) => {
        Object.assign(cardOf(live) ?? {}, {
          status,
          ...(answers && { answers }),
          resolvedAt: new Date().toISOString(),
          decisionSource,
        });
      });
      pending.release(answers ? { answers: { ...answers }, dismissed: false } : DISMISSED);
      return task;
    } catch (error) {
      pending.release(DISMISSED);
      throw error;
    }
  }
}
