// Cuts a task into turns and puts beside each what its runs produced.

import type {
  CompactionRecord,
  FileChange,
  RunStatistics,
  Task,
  TaskActivity,
  TaskArtifact,
  TaskMessage,
  TaskRunError,
  TaskStatus,
  UserInputRequest,
} from '../../../contracts/task.ts';
import { isSteeringMessage, listedArtifacts } from '../../kit/kit.ts';
import { isSameData } from './same-data.ts';

export interface TurnCompaction {
  record: CompactionRecord;
  /** The times of its first and its last message, while both are stored. */
  span?: [from: string, through: string];
}

export interface ConversationTurn {
  user: TaskMessage;
  assistants: TaskMessage[];
  activities: TaskActivity[];
  artifacts: TaskArtifact[];
  changes: FileChange[];
  questionCards: UserInputRequest[];
  subTasks: Task[];
  compactions: TurnCompaction[];
  /** What the turn's run waits for from the user. */
  awaits?: 'approval' | 'answer';
  /** Why its last run failed. */
  error?: Pick<TaskRunError, 'message'>;
  /** The task's last statistics, on the last turn only. */
  metrics?: RunStatistics;
}

const awaitedByStatus: Partial<Record<TaskStatus, ConversationTurn['awaits']>> = {
  waiting_approval: 'approval',
  waiting_input: 'answer',
};

export function buildTurns(task: Task, collaborationTasks: readonly Task[]): ConversationTurn[] {
  const turns = cutIntoTurns(shownMessages(task));
  const byRun = new Map<string, ConversationTurn>();
  const byMessage = new Map<string, ConversationTurn>();
  for (const turn of turns) {
    for (const { id, runId } of [turn.user, ...turn.assistants]) {
      byMessage.set(id, turn);
      if (runId) byRun.set(runId, turn);
    }
  }
  const turnOf = ({ runId }: { runId?: string }) => (runId ? byRun.get(runId) : turns[0]);
  for (const activity of task.activities) turnOf(activity)?.activities.push(activity);
  for (const artifact of listedArtifacts(task)) turnOf(artifact)?.artifacts.push(artifact);
  for (const change of task.changes) turnOf(change)?.changes.push(change);
  for (const card of task.userInputRequests) turnOf(card)?.questionCards.push(card);
  for (const subTask of collaborationTasks) {
    byRun.get(subTask.collaboration?.delegatedByRunId ?? '')?.subTasks.push(subTask);
  }
  for (const record of compactionRecords(task)) {
    byMessage.get(record.throughMessageId)?.compactions.push({ record, span: compactedSpan(task, record) });
  }

  const active = byRun.get(task.activeRunId ?? '');
  if (active) active.awaits = awaitedByStatus[task.status];
  for (const turn of turns) turn.error = earlierError(turn);
  const last = turns.at(-1);
  if (last) {
    const runIds = [last.user, ...last.assistants].flatMap((message) => message.runId || []);
    last.error = task.lastError;
    if (task.lastRun && (runIds.length === 0 || runIds.includes(task.lastRun.runId))) last.metrics = task.lastRun;
  }
  return turns;
}

/**
 * Answers a function that hands out the same object for a turn for as long as the turn does not change, so that its
 * identity tells whether to draw it again. Streamed text leaves all other records the same objects, which makes the
 * test cheap; only the copies that a snapshot brings are compared in depth, once.
 */
export function createTurnKeeper(): (turns: ConversationTurn[]) => ConversationTurn[] {
  let lastBuilt: ConversationTurn[] = [];
  let kept: ConversationTurn[] = [];
  return (turns) => {
    kept = turns.map((turn, index) => (isSameData(lastBuilt[index], turn) && kept[index]) || turn);
    lastBuilt = turns;
    return kept;
  };
}

export function hasFinishedAnswer(turn: ConversationTurn): boolean {
  return turn.assistants.some(({ status = 'completed', content }) => status === 'completed' && /\S/.test(content));
}

/** The task keeps only its last error. The first row of a run keeps that of the run. */
function earlierError({ assistants, activities }: ConversationTurn): ConversationTurn['error'] {
  const answer = assistants.at(-1);
  if (answer?.status !== 'failed') return undefined;
  const row = activities.find(({ runId }) => runId === answer.runId);
  return { message: (row?.status === 'failed' && row.detail) || '这一轮没有完成。' };
}

/** The stored messages, with the steering that the run has not claimed yet placed before the running answer. */
function shownMessages(task: Task): TaskMessage[] {
  const steering = (task.pendingMessages ?? [])
    .filter((pending) => isSteeringMessage(task, pending) && !task.messages.some(({ id }) => id === pending.id))
    .map(
      (pending): TaskMessage => ({
        id: pending.id,
        role: 'user',
        content: pending.prompt,
        createdAt: pending.steeringQueuedAt ?? pending.createdAt,
        status: 'completed',
        runId: task.activeRunId,
      }),
    );
  if (steering.length === 0) return task.messages;
  const answerIndex = task.messages.findIndex(({ role, runId }) => role === 'assistant' && runId === task.activeRunId);
  return task.messages.toSpliced(answerIndex < 0 ? task.messages.length : answerIndex, 0, ...steering);
}

function cutIntoTurns(messages: readonly TaskMessage[]): ConversationTurn[] {
  const turns: ConversationTurn[] = [];
  for (const message of messages) {
    if (message.role === 'user') turns.push(openTurn(message));
    else turns.at(-1)?.assistants.push(message);
  }
  return turns;
}

function openTurn(user: TaskMessage): ConversationTurn {
  return {
    user,
    assistants: [],
    activities: [],
    artifacts: [],
    changes: [],
    questionCards: [],
    subTasks: [],
    compactions: [],
  };
}

function compactionRecords({ contextCompactionHistory: history, contextSummary }: Task): CompactionRecord[] {
  if (history?.length) return history.toSorted((left, right) => left.createdAt.localeCompare(right.createdAt));
  return contextSummary ? [contextSummary] : [];
}

function compactedSpan({ messages }: Task, record: CompactionRecord): TurnCompaction['span'] {
  const from = messages.find(({ id }) => id === record.compactedMessageIds[0]);
  const through = messages.find(({ id }) => id === record.throughMessageId);
  return from && through && [from.createdAt, through.createdAt];
}
