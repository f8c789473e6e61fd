// The one record through which a run reaches the rest of the application. The run host builds it for each turn, with
// the task and its workspace closed over. An absent member is a capability that this turn is not offered.

import type { AnalysisLanguage, AnalysisRuntimeInfo, AnalysisRuntimeSnapshot } from '../../contracts/analysis.ts';
import type { AutomationInput, AutomationRecord } from '../../contracts/automations.ts';
import type { ActivitySearchProgress, RetrievalProgress } from '../../contracts/retrieval.ts';
import type {
  AttachmentRecord,
  CollaborationResult,
  DelegationRequest,
  TaskControl,
  TaskControlInput,
  UserInputQuestion,
} from '../../contracts/task.ts';
import type { GitDiffRequest, GitDiffResult, GitReviewSnapshot, GitSelection } from '../../contracts/git.ts';
import type { CommandResult, TerminalSnapshot } from '../../contracts/terminal.ts';
import type { AgentToolDefinition, ApprovalDraft, ToolCall, ToolResult } from '../../contracts/tools.ts';
import type { OcrRuntimeSnapshot } from '../../contracts/workspace.ts';
import type { RunJournal } from '../agent/run-journal.ts';
import type { AnalysisRunInput, AnalysisRunResult } from '../outputs/analysis-runtime.ts';
import type { AgentReachQueryInput, AgentReachResult, AgentReachStatus } from '../research/agent-reach.ts';
import type { BrowserActionResult, BrowserCloseResult } from '../research/research-browser.ts';
import type { WebPage, WebResearchEngine } from '../research/web-research.ts';
import type { ResearchEngine } from '../research/research.ts';
import type { TerminologyEngine } from '../research/terminology.ts';
import type { ChangeCapture, TrackedChange } from '../workspace/change-control.ts';
import type { OcrRequest, OcrResult } from '../workspace/ocr.ts';
import type { KnownVersions } from './known-versions.ts';

export interface UserInputDraft {
  title: string;
  questions: UserInputQuestion[];
}

export interface UserInputResponse {
  /** By question id; empty unless the user submitted the card. */
  answers: Record<string, string>;
  dismissed: boolean;
}

export interface SteeringMessage {
  id: string;
  prompt: string;
  receivedAt: string;
}

export interface SkillReferenceRequest {
  skill: string;
  path: string;
  query?: string;
  maxChars?: number;
}

export interface SkillReferenceResult {
  skill: string;
  /** Begins with "references/". */
  path: string;
  bytes: number;
  totalChars: number;
  content: string;
  /** Present when a query was given. */
  matches?: number;
  truncated: boolean;
}

export interface McpToolMetadata {
  /** The name that the user gave the server. */
  server?: string;
  readOnly: boolean;
  destructive: boolean;
  inputSchemaValid: boolean;
  outputSchema: 'none' | 'valid' | 'invalid';
}

export interface ExternalToolSet {
  tools: AgentToolDefinition[];
  instructions: string;
  /** By the name under which the model sees a tool. */
  metadata: Record<string, McpToolMetadata>;
}

/** What the engine adds to a call of an outside tool once the run has read untrusted content. */
export interface ExternalContentPolicy {
  forceApproval?: boolean;
  untrustedContent?: { sources: readonly string[]; observations: number; suspiciousObservations: number };
}

/** Where an automation that the agent creates runs, unless the call says otherwise. */
export interface AutomationContext {
  taskId: string;
  workspacePath: string;
  timezone: string;
}

export interface ChangeSetServices {
  beginChangeSet: (paths: string[]) => Promise<ChangeCapture>;
  finalizeChangeSet: (capture: ChangeCapture) => Promise<TrackedChange[]>;
  rollbackChangeSet: (capture: ChangeCapture) => Promise<void>;
  abortChangeSet: (capture: ChangeCapture) => Promise<void>;
}

export interface AgentToolServices extends Partial<ChangeSetServices> {
  runJournal?: RunJournal;
  /** Of the files that the model has read or written. A write goes over no other version of them. */
  knownVersions?: KnownVersions;
  multimodalCacheRoot?: string;

  // The open web
  webSearch?: WebResearchEngine['search'];
  readWebPage?: (url: string, signal?: AbortSignal) => Promise<WebPage>;
  inspectAgentReach?: (signal?: AbortSignal) => Promise<AgentReachStatus>;
  queryAgentReach?: (input: AgentReachQueryInput, signal?: AbortSignal) => Promise<AgentReachResult>;
  browserOpenPage?: (url: string, signal?: AbortSignal) => Promise<BrowserActionResult>;
  browserInspectPage?: () => Promise<BrowserActionResult>;
  browserClick?: (targetId: string) => Promise<BrowserActionResult>;
  browserType?: (targetId: string, text: string) => Promise<BrowserActionResult>;
  browserClose?: () => BrowserCloseResult;

  // Literature and terms
  researchSearch?: ResearchEngine['search'];
  researchBatchSearch?: ResearchEngine['searchBatch'];
  terminologySearch?: TerminologyEngine['search'];

  // Extensions
  readSkillReference?: (request: SkillReferenceRequest) => Promise<SkillReferenceResult>;
  listExternalTools?: () => Promise<ExternalToolSet>;
  executeExternalTool?: (call: ToolCall, signal?: AbortSignal, policy?: ExternalContentPolicy) => Promise<ToolResult>;

  // The task's terminal and repository
  readTerminal?: () => Promise<TerminalSnapshot>;
  inspectGitReview?: (selection: GitSelection) => Promise<GitReviewSnapshot>;
  readGitDiff?: (request: GitDiffRequest) => Promise<GitDiffResult>;
  runCommand?: (command: string, timeoutMs: number, signal?: AbortSignal) => Promise<CommandResult>;

  // Statistics and OCR
  inspectAnalysisRuntime?: () => Promise<AnalysisRuntimeSnapshot>;
  inspectAnalysisLanguage?: (language: AnalysisLanguage) => Promise<AnalysisRuntimeInfo>;
  runStatisticalAnalysis?: (input: AnalysisRunInput, signal?: AbortSignal) => Promise<AnalysisRunResult>;
  inspectOcrRuntime?: () => Promise<OcrRuntimeSnapshot>;
  ocrDocument?: (request: OcrRequest, signal?: AbortSignal) => Promise<OcrResult>;

  // The task and its user
  inspectTaskControl?: () => Promise<TaskControl>;
  updateTaskControl?: (input: TaskControlInput) => Promise<TaskControl>;
  requestApproval?: (draft: ApprovalDraft, signal?: AbortSignal) => Promise<boolean>;
  /** Plan mode only. */
  requestUserInput?: (draft: UserInputDraft, signal?: AbortSignal) => Promise<UserInputResponse>;
  consumeSteering?: () => Promise<SteeringMessage | undefined>;

  // Automations
  automationContext?: AutomationContext;
  listAutomations?: () => Promise<AutomationRecord[]>;
  saveAutomation?: (input: AutomationInput) => Promise<AutomationRecord>;
  setAutomationStatus?: (id: string, status: 'active' | 'paused') => Promise<AutomationRecord>;
  runAutomationNow?: (id: string) => Promise<AutomationRecord[]>;
  deleteAutomation?: (id: string) => Promise<void>;

  // Main tasks only: a sub-task can't delegate again
  inspectCollaborationTasks?: () => Promise<CollaborationResult[]>;
  delegateParallelTasks?: (requests: DelegationRequest[], signal?: AbortSignal) => Promise<CollaborationResult[]>;

  // Added by the engine
  /** Every attachment that the user gave in any turn of the task. */
  authorizedAttachments?: AttachmentRecord[];
  authorizedAttachmentPaths?: string[];
  /** Set for each call: a search tool passes its engine's reports here, and they appear on the call's activity row. */
  reportRetrievalProgress?: (progress: RetrievalProgress, mode: ActivitySearchProgress['mode']) => void;
}
