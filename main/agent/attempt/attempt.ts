// One try of one provider. A reconnect or the next candidate starts a new attempt, and nothing of this carries over.

import type { CollaborationEvidenceAudit } from '../../../contracts/collaboration.ts';
import type { ExecutionPlan, ExecutionPlanAction, RetrievalPlan } from '../../../contracts/plans.ts';
import type { ProviderConfig } from '../../../contracts/settings.ts';
import type { AgentToolDefinition } from '../../../contracts/tools.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import type { AdaptiveCognitiveState } from '../../guards/adaptive-cognitive-control.ts';
import type { CognitiveControlSelection } from '../../guards/cognitive-control.ts';
import type { ExecutionEvidenceLedger } from '../../guards/execution-control.ts';
import type { ExecutionPlanFreshness } from '../../guards/execution-plan-freshness.ts';
import type { ModelBehaviorControlState } from '../../guards/model-behavior-control.ts';
import type { ScientificClaimEvidenceLedger } from '../../guards/scientific-claim-audit.ts';
import type { TaskExecutionContract } from '../../guards/task-contract.ts';
import type { UntrustedContentState } from '../../guards/untrusted-content-boundary.ts';
import type { VerifiedTaskTransitionState } from '../../guards/verified-task-state.ts';
import type { MultimodalContent } from '../../providers/multimodal.ts';
import type { ProviderConversationState } from '../../providers/provider-conversation.ts';
import type { ProviderStreamResult } from '../../providers/providers.ts';
import type { ToolRecovery } from '../recovery/tool-recovery.ts';
import type { RetrievalEvidence } from '../retrieval/retrieval-evidence.ts';
import type { Run } from '../run.ts';
import type { OfferedTools } from './offered-tools.ts';
import type { ShownClock } from './shown-clock.ts';
import type { TurnIntent } from './turn-intent.ts';

export interface Attempt extends AttemptSetup, ProviderAttemptState {}

/** What changes from round to round; a retry or another provider begins it anew. */
interface ProviderAttemptState extends AttemptConversation, AttemptControl, AttemptPlans, AttemptEvidence {}

/** Computed once, before the first request. */
export interface AttemptSetup {
  readonly run: Run;
  readonly provider: ProviderConfig;
  readonly apiKey: string;
  /** A later candidate can take the visual input that this one may refuse. */
  readonly visionFailoverAvailable: boolean;
  readonly intent: TurnIntent;
  readonly cognitiveControl: CognitiveControlSelection;
  readonly executionContract: TaskExecutionContract;
  readonly recovery: ToolRecovery;
  readonly visual: MultimodalContent;
  readonly tools: OfferedTools;
  readonly additionalInstructions: string;
  /** Marks the actions that the model writes as text. */
  readonly textToolNonce: string;
}

export interface AttemptConversation {
  conversation: ProviderConversationState;
  /** The provider's own items of this turn, which the next turn replays. */
  responseTurnItems: JsonObject[];
  multimodalEnabled: boolean;
  /** The turn has visual attachments that the model does not get to see. */
  visionFallback: boolean;
  usage?: ProviderStreamResult['usage'];
  providerCapabilityDowngrade?: string;
  /** What the model was last told of the time. */
  shownClock?: ShownClock;
}

/** What steers the model and keeps it from going in circles. */
export interface AttemptControl {
  adaptiveCognitiveControl: AdaptiveCognitiveState;
  modelBehaviorControl: ModelBehaviorControlState;
  repeatedLoopDetected: boolean;
  /** By call signature. A call that observes may be repeated once the thing observed has changed. */
  readonly toolExecutionCounts: Map<string, { count: number; observes: boolean }>;
  /** The writes, commands and analyses that were completed or replayed: each one's repeat number, and the last of them. */
  readonly workspaceActions: { repeats: Map<string, number>; last?: string };
  /** By audit name: how often it has sent the model back, and at which version of its evidence the last time. */
  readonly firedAudits: Map<string, { count: number; version: number }>;
}

/** The plans that the model declared, each with the revision of untrusted content at which it did. */
export interface AttemptPlans {
  executionPlan?: ExecutionPlan;
  /** By action, also of replaced plans: an action counts from the first plan that allowed it. */
  executionActionRevisions?: ReadonlyMap<ExecutionPlanAction, number>;
  executionPlanFreshness: ExecutionPlanFreshness;
  readonly consumedExecutionActionIds: Set<string>;
  retrievalPlan?: RetrievalPlan;
  retrievalPlanContentRevision?: number;
  readonly taskTransitionState: VerifiedTaskTransitionState;
}

/** What the tools have really shown. */
export interface AttemptEvidence {
  readonly executionEvidence: ExecutionEvidenceLedger;
  readonly scientificEvidence: ScientificClaimEvidenceLedger;
  readonly retrievalEvidence: RetrievalEvidence;
  collaborationEvidenceAudit?: CollaborationEvidenceAudit;
  /** Addresses that the user wrote or a search returned; links inside a page never enter. */
  readonly authorizedWebPageUrls: Set<string>;
  readonly readWebPageUrls: Set<string>;
  /** When a read page was published, where it says so. */
  readonly readWebPageMetadata: Map<string, string>;
  /** A search of the open web was run, whatever came of it. */
  searchedWeb: boolean;
  untrustedContentState: UntrustedContentState;
  /** The first observation that was more than an empty list. */
  firstContentfulUntrustedRevision?: number;
  /** More than the names of local files was observed. */
  hasReadContent: boolean;
}

export interface Round {
  /** From 0. */
  readonly number: number;
  /** The model gets no tools, and its text goes out without audits. */
  readonly forceFinalAnswer: boolean;
  readonly instructions: string;
  /** Absent in a forced round. */
  readonly tools?: AgentToolDefinition[];
}

export interface RoundReply extends ProviderStreamResult {
  /** The reply's text; where it has none, what was streamed. */
  draft: string;
}

export interface ProviderAttemptResult {
  text: string;
  usage?: ProviderStreamResult['usage'];
  nativeContinuation?: JsonObject[];
  capabilityDowngrade?: string;
  visionFallback?: boolean;
  directConversation?: boolean;
  visualCache?: { hits: number; misses: number };
}
