/*
 * Creates task records and answers questions about them: whether a task is running, whether a
 * follow-up went to its current run, and how its conversation reads as Markdown.
 */
import {
  ACTIVE_TASK_STATUSES,
  DEFAULT_AGENT_PREFERENCES,
  type FollowUpMessage,
  NEW_TASK_TITLE,
  type Task,
  type TaskEnvironment,
  type TaskStatus,
} from '../../contracts/task.ts';
import { professionalProfiles } from './labels.ts';

export const runningStatuses: ReadonlySet<TaskStatus> = new Set(ACTIVE_TASK_STATUSES);

export function isRunning(task: Pick<Task, 'status'>): boolean {
  return runningStatuses.has(task.status);
}

export function localEnvironment(sourceWorkspacePath: string): TaskEnvironment {
  return { mode: 'local', sourceWorkspacePath, status: 'local', managed: false, updatedAt: new Date().toISOString() };
}

/**
 * The record starts idle with empty lists. The agent preferences are copied, so that setting one
 * on the task does not alter the shared defaults.
 */
export function createTaskRecord(title: string = NEW_TASK_TITLE, workspacePath = ''): Task {
  // Read once, so that a new record has equal creation and update times.
  const now = new Date().toISOString();
  return {
    id: crypto.randomUUID(),
    title,
    workspacePath,
    environment: localEnvironment(workspacePath),
    professionalProfile: professionalProfiles[0],
    interactionMode: 'agent',
    agentPreferences: { ...DEFAULT_AGENT_PREFERENCES },
    status: 'idle',
    messages: [],
    activities: [],
    approvals: [],
    userInputRequests: [],
    artifacts: [],
    changes: [],
    createdAt: now,
    updatedAt: now,
  };
}

/** Such a follow-up has already been handed to the running turn. */
export function isSteeringMessage(
  task: Pick<Task, 'status' | 'activeRunId'>,
  pendingMessage: Pick<FollowUpMessage, 'steeringRunId'>,
): boolean {
  // A task without an active run must fail here first: otherwise two missing ids would be equal,
  // and an ordinary pending message would pass as steering.
  return isRunning(task) && Boolean(task.activeRunId) && pendingMessage.steeringRunId === task.activeRunId;
}

export function taskAsMarkdown({ title, messages }: Pick<Task, 'title' | 'messages'>): string {
  // Every role other than `user` gets the heading `Quillfen`.
  const sections = messages.map(
    ({ role, content }) => `## ${role === 'user' ? '你' : 'Quillfen'}\n\n${content.trim()}`,
  );
  return [`# ${title}`, ...sections].join('\n\n').trim();
}
