/*
 * Puts a run's questions to the user as a card stored on its task, and returns the answers to the
 * run that asked. Asking and settling meet in one shared `UserWaits`, keyed by the card's id. The
 * asking side supplies a `record` that adds the pending card and an `expire` that closes it; the
 * settling side supplies the answer together with the `record` that marks the card as decided. The
 * stored card decides whether an answer still counts: only a pending one can be settled.
 */
import { randomUUID } from 'node:crypto';
import { abortError, nothingDoneError } from '../../../contracts/errors.ts';
import type { Task, UserInputRequest } from '../../../contracts/task.ts';
import { asRecord, trimmedText } from '../../../contracts/values.ts';
import type { UserInputDraft, UserInputResponse } from '../../tools/agent-tools.ts';
import type { HostedRun } from './hosted-run.ts';
import { type UserRequest, UserWaits, type WaitParts } from './user-waits.ts';

const MAX_ANSWER_LENGTH = 2_000;
const DISMISSED: UserInputResponse = { answers: {}, dismissed: true };

/**
 * Throws on the first question whose answer is missing or left empty by `trimmedText`, naming its
 * header: with questions a and b and only a filled in, the error names b. Ids that belong to no
 * question are kept in the result.
 */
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
  private readonly waits: UserWaits<UserInputResponse>;

  constructor(private readonly parts: WaitParts) {
    this.waits = new UserWaits(parts, DISMISSED);
  }

  async requestUserInput(
    run: HostedRun,
    { title, questions }: UserInputDraft,
    signal = run.signal,
  ): Promise<UserInputResponse> {
    if (signal.aborted) throw abortError();
    const { runId, taskId } = run.turn;
    const id = randomUUID();
    const request: UserRequest = {
      id,
      record: (task) => {
        // Checked inside the change itself, so that a card can't land on a task that has meanwhile
        // passed to another run.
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
        // `RunQueue` leaves `waiting_` tasks out of its count of 4 executing runs but keeps them
        // in the limit of 8, so an open card makes room for another run.
        task.status = 'waiting_input';
      },
      expire: () => this.settleUserInput(id, 'expired', {}, 'run-stopped'),
    };
    return this.waits.ask(run, request, signal);
  }

  async settleUserInput(
    requestId: string,
    status: Exclude<UserInputRequest['status'], 'pending'>,
    givenAnswers: unknown,
    decisionSource: UserInputRequest['decisionSource'],
  ): Promise<Task> {
    const cardOf = (task?: Task) => task?.userInputRequests.find(({ id }) => id === requestId);
    return this.waits.settle(requestId, '该问题已回答、已失效或不存在。', ({ turn }) => {
      const card = cardOf(this.parts.store.getTask(turn.taskId));
      // A second decision on the same card stops here, so the first one stands.
      if (card?.status !== 'pending') return undefined;
      // Only a submission reads the given answers, which is why expiry can pass an empty object.
      const answers = status === 'submitted' ? readAnswers(card, givenAnswers) : undefined;
      return {
        answer: answers ? { answers: { ...answers }, dismissed: false } : DISMISSED,
        record: (task) => {
          const resolvedAt = new Date().toISOString();
          // The card is looked up again in the task being changed. If it has gone, the fields land
          // on a throwaway object and the task stays as it is.
          Object.assign(cardOf(task) ?? {}, { status, ...(answers && { answers }), resolvedAt, decisionSource });
        },
      };
    });
  }
}
