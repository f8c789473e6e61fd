// The activity row of a tool call, and what its result adds to the task.

import { randomUUID } from 'node:crypto';
import type { Task } from '../../../contracts/task.ts';
import { resultArtifacts, resultChanges, type ToolResult } from '../../../contracts/tools.ts';
import { activityForToolCall } from '../../tools/agent-tools.ts';
import { completedPageProgress, pageProgress } from '../retrieval/retrieval-progress.ts';
import { findActivity, findAssistantMessage, newActivity, type Run, updateActivity, updateRunTask } from '../run.ts';
import { type Call, requestedPage } from './call.ts';

export function showRunningCall(run: Run, call: Call): Promise<void> {
  const page = requestedPage(call);
  const activity = newActivity(run, {
    id: call.activityId,
    ...activityForToolCall(call.name, call.arguments),
    status: 'running',
    ...(page !== undefined && { research: pageProgress(page) }),
  });
  return updateRunTask(run, (task) => {
    emptyAnswer(run, task);
    task.activities.push(activity);
  });
}

export function showCallResult(run: Run, call: Call, result: ToolResult): Promise<void> {
  const { label, detail, kind, failed = false, academicPersonEvidence } = result;
  return updateRunTask(run, (task) => {
    emptyAnswer(run, task);
    const activity = findActivity(task, call.activityId);
    if (activity) {
      Object.assign(activity, { label, detail, kind, status: failed ? 'failed' : 'completed' });
      if (academicPersonEvidence && !failed) activity.academicPersonEvidence = academicPersonEvidence;
      if (activity.research?.mode === 'page') activity.research = completedPageProgress(activity.research, failed);
    }
    storeArtifacts(task, run.prepared.runId, result);
    storeChanges(task, run.prepared.runId, result, !call.invoked);
  });
}

export function showCallError(run: Run, call: Call, status: 'waiting' | 'failed', detail: string): Promise<void> {
  return updateActivity(run, call.activityId, (activity) => {
    Object.assign(activity, { status, detail });
    if (activity.research?.mode === 'page') activity.research = completedPageProgress(activity.research, true);
  });
}

function emptyAnswer(run: Run, task: Task): void {
  const message = findAssistantMessage(run, task);
  if (message) message.content = '';
}

function storeArtifacts(task: Task, runId: string, result: ToolResult): void {
  // One time for all: the page ranks equals by it, and a map must not lose to its audit file by a millisecond.
  const updatedAt = new Date().toISOString();
  // An earlier run's deliverable that this one edits is what the user asked it for.
  for (const { path, operation } of resultChanges(result)) {
    const edited = operation !== 'deleted' && task.artifacts.find((artifact) => artifact.path === path);
    if (edited) Object.assign(edited, { updatedAt, runId });
  }
  for (const draft of resultArtifacts(result)) {
    const artifact = { ...draft, status: 'ready' as const, updatedAt, runId };
    const existing = task.artifacts.find(({ path }) => path === draft.path);
    if (existing) Object.assign(existing, artifact);
    else task.artifacts.push({ id: randomUUID(), ...artifact });
  }
}

/** A replay brings a change that the task lacks only when a crash came between the receipt and this update. */
function storeChanges(task: Task, runId: string, result: ToolResult, replayed: boolean): void {
  for (const draft of resultChanges(result)) {
    const isKnown =
      replayed &&
      task.changes.some(
        (change) =>
          change.runId === runId && change.path === draft.path && change.transactionId === draft.transactionId,
      );
    if (!isKnown) task.changes.push({ ...draft, id: randomUUID(), createdAt: new Date().toISOString(), runId });
  }
}
