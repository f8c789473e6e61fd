import { randomUUID } from 'node:crypto';
import type { AgentEventSink, PreparedTurn } from '../../contracts/run.ts';
import type { Task, TaskActivity } from '../../contracts/task.ts';
import type { VeskStore } from '../store/store.ts';
import type { AgentToolServices } from '../tools/agent-tools.ts';
import type { RunBudget } from './run-budget.ts';

/** What all provider attempts of one run share. */
export interface Run {
  readonly store: VeskStore;
  readonly prepared: PreparedTurn;
  readonly signal: AbortSignal;
  readonly emit: AgentEventSink;
  readonly services: AgentToolServices;
  readonly budget: RunBudget;
  /** The only way to the page, and only for audited text. */
  readonly onDelta: (text: string) => void;
  /** Once tools have run, a new attempt could repeat their work: there is no reconnect or failover any more. */
  toolExecuted: boolean;
  /** Shows the draft that an audit has sent back, for as long as the model hasn't answered to that. */
  showDraftUnderReview?: () => Promise<unknown>;
  /** Steering that was taken from the queue; a later attempt must follow it too. */
  readonly steeringPrompts: string[];
}

export type ActivityDraft = Pick<TaskActivity, 'label'> & Partial<Omit<TaskActivity, 'runId'>>;

/** One store update that a stopped or superseded run skips. */
export function changeRunTask({ store, prepared }: Run, change: (task: Task) => void): Promise<Task> {
  return store.updateTask(prepared.taskId, (task) => {
    if (task.activeRunId === prepared.runId) change(task);
  });
}

/** Changes the task and tells the windows. */
export async function updateRunTask(run: Run, change: (task: Task) => void): Promise<void> {
  const task = await changeRunTask(run, change);
  run.emit({ type: 'snapshot', runId: run.prepared.runId, taskId: run.prepared.taskId, task });
}

/** Unless the draft says otherwise, a decision of the host that is already made. */
export function newActivity(run: Run, draft: ActivityDraft): TaskActivity {
  const createdAt = new Date().toISOString();
  return { id: randomUUID(), status: 'completed', kind: 'verify', createdAt, ...draft, runId: run.prepared.runId };
}

export function addActivity(run: Run, draft: ActivityDraft): Promise<void> {
  return updateRunTask(run, (task) => task.activities.push(newActivity(run, draft)));
}

export function findActivity(task: Task, activityId: string): TaskActivity | undefined {
  return task.activities.findLast((activity) => activity.id === activityId);
}

export function updateActivity(run: Run, activityId: string, change: (activity: TaskActivity) => void): Promise<void> {
  return updateRunTask(run, (task) => {
    const activity = findActivity(task, activityId);
    if (activity) change(activity);
  });
}

export function findAssistantMessage(run: Run, task: Task) {
  return task.messages.findLast((message) => message.id === run.prepared.assistantMessageId);
}
