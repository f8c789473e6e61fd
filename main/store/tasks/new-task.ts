/*
 * Creates task records, with newTask as the common base that supplies an id, empty lists and
 * default preferences. Automation runs and delegated sub-tasks go through it with their own link
 * data, as do forks. The functions return the record without storing it.
 */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import {
  DEFAULT_AGENT_PREFERENCES,
  type DelegationRequest,
  type Task,
  type TaskAutomationLink,
  type TaskEnvironment,
} from '../../../contracts/task.ts';
import { trimmedText } from '../../../contracts/values.ts';
import { now, withoutAbsent } from '../stored-values.ts';

export const MAX_TITLE_LENGTH = 100;
const MAX_SUB_TASK_TITLE_LENGTH = 36;
const MAX_ROLE_LENGTH = 80;
const MAX_OBJECTIVE_LENGTH = 4_000;
const MAX_EXPECTED_OUTPUT_LENGTH = 2_000;

export interface AutomationTaskInput extends TaskAutomationLink {
  workspacePath: string;
  title: string;
}

export interface DelegatedTaskInput extends DelegationRequest {
  parentTaskId: string;
  delegatedByRunId: string;
}

export function localEnvironment(folder: string, updatedAt = now()): TaskEnvironment {
  return { mode: 'local', sourceWorkspacePath: resolve(folder), status: 'local', managed: false, updatedAt };
}

/**
 * Three fields must be given; the rest of a task may be passed to replace a default.
 */
type TaskFields = Pick<Task, 'title' | 'workspacePath' | 'professionalProfile'> & Partial<Task>;

/**
 * The given fields are spread last and so win over the defaults. An explicit undefined wins too
 * and is then removed, so passing messages as undefined would leave a task without a message list.
 */
export function newTask({ title, workspacePath, professionalProfile, createdAt = now(), ...rest }: TaskFields): Task {
  return withoutAbsent<Task>({
    id: randomUUID(),
    title,
    workspacePath,
    environment: localEnvironment(workspacePath, createdAt),
    professionalProfile,
    interactionMode: 'agent',
    agentPreferences: { ...DEFAULT_AGENT_PREFERENCES },
    status: 'idle',
    messages: [],
    activities: [],
    approvals: [],
    userInputRequests: [],
    artifacts: [],
    changes: [],
    createdAt,
    updatedAt: createdAt,
    ...rest,
  });
}

export function newAutomationTask(input: AutomationTaskInput, professionalProfile: string): Task {
  // The link fields are taken out singly because the input also carries the title and folder,
  // which don't belong in the automation record.
  const { workspacePath, automationId, runId, projectId, scheduledFor } = input;
  return newTask({
    title: trimmedText(input.title, MAX_TITLE_LENGTH) || '自动化任务',
    workspacePath,
    professionalProfile,
    automation: { automationId, runId, projectId, scheduledFor },
  });
}

export function newDelegatedTask(parent: Task | undefined, input: DelegatedTaskInput): Task {
  if (!parent) throw new Error('父任务不存在，不能创建协作子任务。');
  // Delegation is one level deep, which is why depth below is a fixed 1.
  if (parent.collaboration) throw new Error('协作子任务不能继续创建下级任务。');
  // The sub-task works in its parent's folder and environment, but with managed set to false. The
  // role serves twice: up to 36 characters as the title, up to 80 in the collaboration record.
  return newTask({
    title: trimmedText(input.role, MAX_SUB_TASK_TITLE_LENGTH) || '专业协作任务',
    projectId: parent.projectId,
    workspacePath: parent.workspacePath,
    environment: { ...parent.environment, managed: false },
    professionalProfile: parent.professionalProfile,
    collaboration: {
      parentTaskId: parent.id,
      delegatedByRunId: input.delegatedByRunId,
      role: trimmedText(input.role, MAX_ROLE_LENGTH),
      objective: trimmedText(input.objective, MAX_OBJECTIVE_LENGTH),
      expectedOutput: trimmedText(input.expectedOutput, MAX_EXPECTED_OUTPUT_LENGTH),
      access: 'read-only',
      depth: 1,
    },
  });
}
