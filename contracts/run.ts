import type { LocalVisionSettings } from './settings.ts';
import type {
  AttachmentRecord,
  AutonomyMode,
  InteractionMode,
  ReasoningEffort,
  SpeedMode,
  Task,
  Verbosity,
} from './task.ts';
import type { JsonObject } from './values.ts';

export type RunMode = 'standard' | 'git-review' | 'scheduled';
export type AutomationPermission = 'workspace-write' | 'read-only';

export interface QueueRunOptions {
  mode?: RunMode;
  allowedToolNames?: string[];
  runInstructions?: string;
  automationId?: string;
  automationRunId?: string;
  permission?: AutomationPermission;
}

/** Kept on the user message of a git review or a scheduled run, so that a retry repeats its mode. */
export interface MessageRunPolicy extends QueueRunOptions {
  mode: 'git-review' | 'scheduled';
  allowedToolNames: string[];
  runInstructions: string;
}

/** What a run takes over from the task and the settings when it is admitted. */
interface RunRequest {
  runId: string;
  prompt: string;
  attachments: AttachmentRecord[];
  assistantMessageId: string;
  activityId: string;
  providerId: string;
  professionalProfile: string;
  workspacePath: string;
  /** Absent: the tools are routed for each turn. */
  allowedToolNames?: string[];
  reasoningEffort: ReasoningEffort;
  verbosity: Verbosity;
  speedMode: SpeedMode;
  contextBudgetTokens: number;
  autonomyMode: AutonomyMode;
  interactionMode: InteractionMode;
}

/** Stays on the task until the run ends, so that a run which a crash interrupted can be queued again. */
export interface QueuedRun extends RunRequest, QueueRunOptions {
  mode: RunMode;
  retry: boolean;
  /** Strictly increasing over all requests; the queue starts the earliest first. */
  requestedAt: string;
  recoveryAttempts: number;
}

export interface HistoryMessage {
  role: 'user' | 'assistant';
  content: string;
}

export interface ProviderNativeInput {
  providerId: string;
  model: string;
  protocol: 'openai-responses' | 'anthropic' | 'google' | 'bedrock';
  items: JsonObject[];
}

/** One admitted run, as the engine executes it. Never stored. */
export interface PreparedTurn extends RunRequest {
  taskId: string;
  authorizedAttachments: AttachmentRecord[];
  skillNames: string[];
  projectInstructions: string;
  projectInstructionSources: string[];
  history: HistoryMessage[];
  providerNativeInput?: ProviderNativeInput;
  localVision: LocalVisionSettings;
  startedAt: string;
  /** A reading of the monotonic clock. */
  startedAtMs: number;
  task: Task;
}

export type AgentEvent = { runId: string; taskId: string } & (
  | { type: 'snapshot' | 'completed' | 'cancelled'; task: Task }
  | { type: 'message-delta'; messageId: string; delta: string }
  | { type: 'failed'; message: string; retryable: boolean; task: Task }
);

export type AgentEventSink = (event: AgentEvent) => void;

export interface RunInput {
  taskId: string;
  prompt: string;
  attachments?: AttachmentRecord[];
}

export interface StartedRun {
  runId: string;
  task: Task;
}

export interface ContextMetrics {
  estimated: true;
  estimatedTokens: number;
  fullHistoryTokens: number;
  summaryTokens: number;
  budgetTokens: number;
  ratio: number;
  status: 'ok' | 'warning' | 'critical' | 'overflow';
  includedMessages: number;
  totalMessages: number;
  compactedMessages: number;
  canCompact: boolean;
  hasSummary: boolean;
}
