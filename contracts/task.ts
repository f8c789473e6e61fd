// The task and its sub-records, as the store document holds them. Times are ISO 8601 UTC texts.

import type { ActivitySearchProgress } from './retrieval.ts';
import type { MessageRunPolicy, QueuedRun } from './run.ts';
import type { JsonObject } from './values.ts';

/**
 * Each tuple here is both a run-time list and the source of its type. A status added to this one
 * becomes a valid `TaskStatus`, passes `isActiveStatus` and so makes a task busy for `isTaskBusy`.
 */
export const ACTIVE_TASK_STATUSES = ['queued', 'running', 'waiting_approval', 'waiting_input'] as const;
/**
 * A status added here counts as retryable at once, because `isRetryableStatus` excludes
 * 'completed' alone.
 */
export const TERMINAL_TASK_STATUSES = ['completed', 'failed', 'cancelled', 'interrupted', 'budget_exhausted'] as const;
/**
 * 'idle' is in neither tuple, so `isActiveStatus` and `isTerminalStatus` both return false for it.
 * Neither function is the negation of the other.
 */
export type TaskStatus = 'idle' | (typeof ACTIVE_TASK_STATUSES)[number] | (typeof TERMINAL_TASK_STATUSES)[number];

export const NEW_TASK_TITLE = '新的专业研究任务';

export interface Task {
  id: string;
  title: string;
  projectId?: string;
  /** The project folder, or its counterpart inside the task's worktree. */
  workspacePath: string;
  environment: TaskEnvironment;
  professionalProfile: string;
  interactionMode: InteractionMode;
  agentPreferences: AgentPreferences;
  status: TaskStatus;
  messages: TaskMessage[];
  activities: TaskActivity[];
  approvals: ApprovalRequest[];
  userInputRequests: UserInputRequest[];
  artifacts: TaskArtifact[];
  changes: FileChange[];
  createdAt: string;
  updatedAt: string;
  /**
   * This time and `archivedAt` double as flags: absent means not pinned or not archived. Search
   * results and approval lists carry plain booleans instead.
   */
  pinnedAt?: string;
  archivedAt?: string;
  fork?: TaskForkOrigin;
  goal?: TaskGoal;
  plan?: TaskPlan;
  contextSummary?: CompactionRecord;
  contextCompactionHistory?: CompactionRecord[];
  pendingMessages?: FollowUpMessage[];
  /** Only `false` is ever stored: queued follow-ups then wait for the user. */
  followUpQueueEnabled?: boolean;
  /**
   * Any non-empty id keeps the task busy for `isTaskBusy`, whatever the status says, so it has to
   * be removed when the run ends.
   */
  activeRunId?: string;
  /**
   * `isTaskBusy` doesn't look at this field. A task that waits with a queued run counts as busy
   * through its status 'queued'.
   */
  queuedRun?: QueuedRun;
  lastError?: TaskRunError;
  lastRun?: RunStatistics;
  /** Present exactly on a delegated sub-task. */
  collaboration?: TaskCollaboration;
  automation?: TaskAutomationLink;
  verifiedAgentLessons?: VerifiedAgentLesson[];
}

export function isActiveStatus(status: TaskStatus): boolean {
  // The cast widens the element type: `includes` on the literal tuple would accept only the
  // tuple's own members, and the compiler would reject a general `TaskStatus`.
  return (ACTIVE_TASK_STATUSES as readonly TaskStatus[]).includes(status);
}

export function isTerminalStatus(status: TaskStatus): boolean {
  return (TERMINAL_TASK_STATUSES as readonly TaskStatus[]).includes(status);
}

/** Whether the last run may be repeated as it was. */
export function isRetryableStatus(status: TaskStatus): boolean {
  // 'failed', 'cancelled', 'interrupted' and 'budget_exhausted' give true. 'completed' gives
  // false, and so do 'idle' and the active statuses, since no run has ended there.
  return isTerminalStatus(status) && status !== 'completed';
}

/** The one test for a busy task. `runningTaskIds` are the tasks whose runs the run host still holds. */
export function isTaskBusy(
  task: Pick<Task, 'id' | 'status' | 'activeRunId'>,
  runningTaskIds?: { has(taskId: string): boolean },
): boolean {
  // One sign is enough. A task with status 'completed' is still busy while `activeRunId` is set or
  // while its id is in `runningTaskIds`. Without that set the last test is false, and the answer
  // rests on the record alone.
  return isActiveStatus(task.status) || Boolean(task.activeRunId) || (runningTaskIds?.has(task.id) ?? false);
}

export const INTERACTION_MODES = ['agent', 'plan'] as const;
export const REASONING_EFFORTS = ['auto', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
export const VERBOSITIES = ['low', 'medium', 'high'] as const;
export const SPEED_MODES = ['standard', 'fast'] as const;
export const AUTONOMY_MODES = ['standard', 'confirm-writes', 'read-only', 'full-access'] as const;
export type InteractionMode = (typeof INTERACTION_MODES)[number];
export type ReasoningEffort = (typeof REASONING_EFFORTS)[number];
export type Verbosity = (typeof VERBOSITIES)[number];
export type SpeedMode = (typeof SPEED_MODES)[number];
export type AutonomyMode = (typeof AUTONOMY_MODES)[number];

export interface AgentPreferences {
  reasoningEffort: ReasoningEffort;
  verbosity: Verbosity;
  speedMode: SpeedMode;
  autoCompact: boolean;
  autonomyMode: AutonomyMode;
  /** Absent: the active provider's budget. */
  contextBudgetTokens?: number;
}

/**
 * `Readonly` holds only at compile time and this one object is shared, so copy it before changing
 * a setting for a task. `contextBudgetTokens` is left out on purpose: a number here would take the
 * place of the active provider's budget.
 */
export const DEFAULT_AGENT_PREFERENCES: Readonly<AgentPreferences> = {
  reasoningEffort: 'auto',
  verbosity: 'medium',
  speedMode: 'standard',
  autoCompact: true,
  autonomyMode: 'standard',
};

/**
 * A separate set from `TaskStatus`, although five words occur in both. 'streaming' exists only
 * here, while the waiting statuses and 'budget_exhausted' exist only for tasks, so don't pass one
 * where the other is meant.
 */
export type MessageStatus = 'queued' | 'streaming' | 'completed' | 'failed' | 'cancelled' | 'interrupted';

export interface TaskMessage {
  id: string;
  role: 'user' | 'assistant';
  content: string;
  attachments?: AttachmentRecord[];
  createdAt: string;
  status?: MessageStatus;
  runId?: string;
  runPolicy?: MessageRunPolicy;
  /** The user sent this into a running turn; a retry repeats the last message without the mark. */
  steering?: boolean;
}

export const ATTACHMENT_KINDS = ['document', 'spreadsheet', 'image', 'raster', 'vector', 'data', 'other'] as const;
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number];

export interface AttachmentRecord {
  id: string;
  name: string;
  /** Absolute for files from outside the project, workspace-relative with "/" for project files. */
  path: string;
  kind: AttachmentKind;
  size?: number;
  sizeLabel: string;
  modifiedAt?: string;
}

export type ActivityStatus = 'waiting' | 'running' | 'completed' | 'failed';
/**
 * 'skill' can't come from a tool: `ToolResult.kind` excludes it. The other five kinds are open to
 * both.
 */
export type ActivityKind = 'read' | 'verify' | 'search' | 'compute' | 'write' | 'skill';

export interface TaskActivity {
  id: string;
  label: string;
  detail?: string;
  status: ActivityStatus;
  kind: ActivityKind;
  createdAt: string;
  runId?: string;
  /** The start of the command that this step runs. Its result tells only how it ended. */
  command?: string;
  research?: ActivitySearchProgress;
  academicPersonEvidence?: AcademicPersonEvidence;
}

export interface AcademicPersonEvidence {
  subject: string;
  journalArticles: number;
  theses: number;
  /**
   * The only value that the type admits, so a record can't present its two counts as exhaustive.
   */
  completeness: 'bounded-multi-channel';
}

export const APPROVAL_STATUSES = ['pending', 'approved', 'rejected', 'expired'] as const;
export const APPROVAL_KINDS = [
  'workspace-write',
  'command',
  'code-execution',
  'external-service',
  'automation',
  'destructive',
  'other',
] as const;
export const RISK_LEVELS = ['low', 'medium', 'high', 'critical'] as const;
export type ApprovalStatus = (typeof APPROVAL_STATUSES)[number];
export type ApprovalKind = (typeof APPROVAL_KINDS)[number];
export type RiskLevel = (typeof RISK_LEVELS)[number];
/**
 * The first two name a place where a decision was made, the other three an event that settled the
 * request without one.
 */
export type ApprovalDecisionSource =
  'task-card' | 'approval-center' | 'run-stopped' | 'system-timeout' | 'application-restart';

/**
 * Ten minutes: 10 × 60,000 = 600,000 ms. The records hold their times as texts, so add this to a
 * parsed time, never to `createdAt` itself.
 */
export const APPROVAL_TIMEOUT_MS = 10 * 60_000;

export interface ApprovalRequest {
  id: string;
  taskId: string;
  title: string;
  description: string;
  toolName: string;
  /**
   * Already parsed, unlike `ToolCall.arguments`, which is the JSON text that the model wrote.
   */
  arguments: JsonObject;
  status: ApprovalStatus;
  kind: ApprovalKind;
  riskLevel: RiskLevel;
  riskReasons: string[];
  workspacePath?: string;
  sourceLabel?: string;
  createdAt: string;
  expiresAt: string;
  /**
   * Required here, though optional on messages, activities, artifacts and question cards: an
   * approval can't exist without the run that asked for it.
   */
  runId: string;
  resolvedAt?: string;
  decisionSource?: ApprovalDecisionSource;
}

/**
 * Puts the task's own details beside the request, so a list across tasks can be drawn without the
 * whole `Task`. `taskStatus` is the state of the task, `approval.status` that of the request; the
 * two are independent.
 */
export interface ApprovalListItem {
  approval: ApprovalRequest;
  taskTitle: string;
  taskStatus: TaskStatus;
  professionalProfile: string;
  workspacePath: string;
  archived: boolean;
}

export interface UserInputQuestion {
  id: string;
  header: string;
  question: string;
  options: { label: string; description: string }[];
  allowCustom: boolean;
}

/** A question card. */
export interface UserInputRequest {
  id: string;
  taskId: string;
  title: string;
  questions: UserInputQuestion[];
  status: 'pending' | 'submitted' | 'dismissed' | 'expired';
  answers?: Record<string, string>;
  createdAt: string;
  resolvedAt?: string;
  /**
   * There is no 'system-timeout' as there is for approvals, and the record has no `expiresAt`: a
   * question card carries no deadline of its own.
   */
  decisionSource?: 'question-card' | 'run-stopped' | 'application-restart';
  runId?: string;
}

export type ArtifactType = 'map' | 'markdown' | 'document' | 'spreadsheet' | 'presentation' | 'figure';

/**
 * A tool delivers only `name`, `path` and `type`, as an `ArtifactDraft`. The remaining fields have
 * to be filled in when the artifact joins a task.
 */
export interface TaskArtifact {
  id: string;
  name: string;
  path: string;
  type: ArtifactType;
  status: 'ready' | 'draft';
  updatedAt: string;
  runId?: string;
}

export type ChangeOperation = 'added' | 'modified' | 'deleted';
export type ReviewStatus = 'pending' | 'accepted' | 'reverted' | 'conflict' | 'unavailable';

/** So many changes can be kept or taken back in one request. */
export const MAX_REVIEWED_CHANGES = 32;

/**
 * `FileChangeDraft` in tools.ts is this record without six named fields. A field added here
 * therefore becomes part of what tools deliver, and a required one must be set by each of them,
 * unless it is added to that `Omit` too.
 */
export interface FileChange {
  id: string;
  path: string;
  operation: ChangeOperation;
  kind: 'text' | 'binary';
  summary: string;
  additions?: number;
  deletions?: number;
  diff?: string;
  /**
   * Part of the draft together with `reviewStatus`, so whoever creates the change must state at
   * once whether it can be taken back.
   */
  reversible: boolean;
  reviewStatus: ReviewStatus;
  transactionId?: string;
  /**
   * An added file has no content before and a deleted one has none afterwards, so code that
   * compares hashes must cope with either one being absent.
   */
  beforeSha256?: string;
  afterSha256?: string;
  beforeBytes?: number;
  afterBytes?: number;
  createdAt: string;
  runId: string;
  reviewedAt?: string;
  revertedAt?: string;
  conflictMessage?: string;
}

export interface FollowUpMessage {
  id: string;
  prompt: string;
  attachments: AttachmentRecord[];
  createdAt: string;
  updatedAt: string;
  /** The running run to which the message was handed as steering. */
  steeringRunId?: string;
  steeringQueuedAt?: string;
  /** Why it still waits although its turn had come. */
  startError?: string;
}

/** The host's evidence that the agent really finished a goal or a step. */
export interface TaskControlVerification {
  runId: string;
  ledgerVersion: number;
  tools: string[];
  summary: string;
  recordedAt: string;
}

/**
 * `valueLabels.status` in tool-arguments.ts has a text for each goal and step status. One added
 * here without a text there is shown to the user as its bare code.
 */
export const GOAL_STATUSES = ['active', 'completed', 'blocked'] as const;
export const PLAN_STEP_STATUSES = ['pending', 'in_progress', 'completed'] as const;
export type GoalStatus = (typeof GOAL_STATUSES)[number];
export type PlanStepStatus = (typeof PLAN_STEP_STATUSES)[number];

export interface TaskGoal {
  objective: string;
  status: GoalStatus;
  source: 'user' | 'agent';
  createdAt: string;
  updatedAt: string;
  completedAt?: string;
  verification?: TaskControlVerification;
}

export interface TaskPlanStep {
  id: string;
  title: string;
  status: PlanStepStatus;
  updatedAt: string;
  verification?: TaskControlVerification;
}

export interface TaskPlan {
  explanation?: string;
  steps: TaskPlanStep[];
  updatedAt: string;
}

export interface TaskControl {
  goal?: TaskGoal;
  plan?: TaskPlan;
}

/**
 * Only `objective` is required. The times aren't part of the input, so the receiver has to set
 * them.
 */
export type TaskGoalInput = Pick<TaskGoal, 'objective'> & Partial<Pick<TaskGoal, 'status' | 'source' | 'verification'>>;
/**
 * A step may come with a title alone; whoever stores it must then supply the id, the status and
 * `updatedAt`.
 */
export type TaskPlanStepInput = Pick<TaskPlanStep, 'title'> &
  Partial<Pick<TaskPlanStep, 'id' | 'status' | 'verification'>>;

/** Absent leaves a part unchanged, null removes it. */
export interface TaskControlInput {
  /**
   * Compare with undefined instead of testing for truth: `{ goal: null }` removes the goal and
   * leaves the plan, while `{}` changes nothing.
   */
  goal?: TaskGoalInput | null;
  /**
   * Steps come as a whole list. An empty list is still a plan, only null removes it.
   */
  plan?: { explanation?: string; steps: TaskPlanStepInput[] } | null;
}

export type EnvironmentMode = 'local' | 'worktree';

export interface TaskEnvironment {
  mode: EnvironmentMode;
  /** The project folder: the user's own checkout. */
  sourceWorkspacePath: string;
  /**
   * This and the worktree fields below are optional because a task in 'local' mode may have none
   * of them. Test the field you need before using it.
   */
  repositoryRoot?: string;
  repositorySubpath?: string;
  status: 'ready' | 'local' | 'missing' | 'removed' | 'failed';
  /** The worktree belongs to the application; the copies that sub-tasks get never do. */
  managed: boolean;
  worktreePath?: string;
  baseRef?: string;
  baseCommit?: string;
  branch?: string;
  headCommit?: string;
  includeLocalChanges?: boolean;
  copiedFiles?: number;
  copiedBytes?: number;
  snapshotPath?: string;
  handoffCount?: number;
  lastHandoffAt?: string;
  localReturnBranch?: string;
  localReturnCommit?: string;
  createdAt?: string;
  updatedAt: string;
  error?: string;
}

export interface CompactionRecord {
  id: string;
  summary: string;
  trigger: 'manual' | 'automatic';
  throughMessageId: string;
  compactedMessageIds: string[];
  sourceMessageCount: number;
  sourceCharacters: number;
  /**
   * With the estimate after it, this gives the saving: 12,000 before and 3,000 after are 9,000
   * tokens, or 75%.
   */
  estimatedTokensBefore: number;
  estimatedTokensAfter: number;
  providerId: string;
  model: string;
  createdAt: string;
}

export interface TaskForkOrigin {
  sourceTaskId: string;
  sourceMessageId?: string;
  /**
   * Kept beside the id so that the origin can be named without loading the source task.
   */
  sourceTitle: string;
  forkedAt: string;
}

export interface DelegationRequest {
  role: string;
  objective: string;
  expectedOutput: string;
}

export interface TaskCollaboration extends DelegationRequest {
  parentTaskId: string;
  delegatedByRunId: string;
  access: 'read-only';
  /**
   * A literal type, like `access`: a sub-task of a sub-task, which would need 2, can't be
   * expressed, nor can one that writes.
   */
  depth: 1;
}

export interface CollaborationResult {
  taskId: string;
  role: string;
  /**
   * Any task status fits here, so check it before taking `summary` for the outcome of finished
   * work.
   */
  status: TaskStatus;
  summary: string;
  error?: string;
}

export interface TaskAutomationLink {
  automationId: string;
  runId: string;
  projectId: string;
  scheduledFor: string;
}

export interface TaskRunError {
  message: string;
  /**
   * `isRetryableStatus` doesn't read this flag. A task with status 'failed' passes that test even
   * where this is false.
   */
  retryable: boolean;
  createdAt: string;
}

/**
 * Describes a run that has ended, hence the required `completedAt` and `durationMs`. The
 * first-token fields are optional because a run can end before a token arrives; absent doesn't
 * mean 0.
 */
export interface RunStatistics {
  runId: string;
  providerId: string;
  providerName: string;
  model: string;
  startedAt: string;
  firstTokenAt?: string;
  completedAt: string;
  firstTokenMs?: number;
  durationMs: number;
  inputTokens?: number;
  outputTokens?: number;
}

export const TOOL_FAILURE_CATEGORIES = [
  'timeout',
  'approval',
  'missing-path',
  'attachment-authorization',
  'retrieval-plan',
  'execution-plan',
] as const;
export type ToolFailureCategory = (typeof TOOL_FAILURE_CATEGORIES)[number];

export interface VerifiedAgentLesson {
  id: string;
  fingerprint: string;
  category: ToolFailureCategory;
  failedTool: string;
  recoveryTool: string;
  lesson: string;
  evidence: string;
  /**
   * One record can stand for a lesson confirmed several times: three confirmations are a count of
   * 3 between the first and last times below, not three records.
   */
  occurrences: number;
  firstVerifiedAt: string;
  lastVerifiedAt: string;
}

export interface TaskSearchResult {
  taskId: string;
  title: string;
  updatedAt: string;
  matchKind: 'title' | 'branch' | 'message' | 'goal' | 'plan' | 'artifact' | 'activity';
  preview: string;
  archived: boolean;
  pinned: boolean;
  messageId?: string;
  branch?: string;
  score: number;
}

/** Marks the sample task of a first start, whose files don't exist. */
export const SAMPLE_PROJECT_ID = 'long-term-fertilization';
