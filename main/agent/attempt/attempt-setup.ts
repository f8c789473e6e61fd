import { randomUUID } from 'node:crypto';
import type { ProviderCandidate } from '../../../contracts/settings.ts';
import { createAdaptiveCognitiveState } from '../../guards/adaptive-cognitive-control.ts';
import { selectCognitiveControl } from '../../guards/cognitive-control.ts';
import { createExecutionEvidenceLedger } from '../../guards/execution-control.ts';
import { createExecutionPlanFreshness } from '../../guards/execution-plan-freshness.ts';
import { createModelBehaviorControlState } from '../../guards/model-behavior-control.ts';
import { createScientificClaimEvidenceLedger } from '../../guards/scientific-claim-audit.ts';
import { deriveTaskExecutionContract } from '../../guards/task-contract.ts';
import { createUntrustedContentState } from '../../guards/untrusted-content-boundary.ts';
import { createVerifiedTaskTransitionState } from '../../guards/verified-task-state.ts';
import { additionalInstructions } from '../instructions/additional-instructions.ts';
import { beginToolRecovery } from '../recovery/tool-recovery.ts';
import { collectWebUrls } from '../retrieval/page-addresses.ts';
import { createRetrievalEvidence } from '../retrieval/retrieval-evidence.ts';
import type { Run } from '../run.ts';
import type { Attempt, AttemptControl, AttemptEvidence, AttemptSetup } from './attempt.ts';
import { offerTools } from './offered-tools.ts';
import { openConversation } from './opening-conversation.ts';
import type { TurnIntent } from './turn-intent.ts';
import { prepareVisualContent, withheldVisionNotice } from './visual-input.ts';

export interface AttemptRouting {
  visionFailoverAvailable?: boolean;
}

export async function setUpAttempt(
  run: Run,
  { provider, apiKey }: ProviderCandidate,
  intent: TurnIntent,
  { visionFailoverAvailable = false }: AttemptRouting,
): Promise<Attempt> {
  const { prepared } = run;
  const cognitiveControl = selectCognitiveControl({
    prompt: prepared.prompt,
    history: prepared.history,
    researchRequired: intent.researchRequired,
    reasoningEffort: prepared.reasoningEffort,
    interactionMode: prepared.interactionMode,
    hasAttachments: prepared.attachments.length > 0,
  });
  const executionContract = deriveTaskExecutionContract(prepared.task, prepared.prompt);
  const recovery = await beginToolRecovery(run.store, {
    task: prepared.task,
    runId: prepared.runId,
    prompt: prepared.prompt,
    provider,
    researchRequired: intent.researchRequired,
    executionPlanRequired: cognitiveControl.requiresExecutionPlan,
    attachmentCount: prepared.attachments.length,
    autonomyMode: prepared.autonomyMode,
  });
  const visual = await prepareVisualContent(run, provider);
  const tools = await offerTools({ run, provider, intent });
  const decided = { intent, cognitiveControl, executionContract, recovery, tools };
  const setup: AttemptSetup = {
    run,
    provider,
    apiKey,
    visionFailoverAvailable,
    visual,
    ...decided,
    additionalInstructions: additionalInstructions(prepared, decided),
    textToolNonce: randomUUID(),
  };
  return {
    ...setup,
    ...openConversation(setup, withheldVisionNotice(setup)),
    ...initialControl(setup),
    ...initialEvidence(run),
    executionPlanFreshness: createExecutionPlanFreshness(),
    consumedExecutionActionIds: new Set(),
    taskTransitionState: createVerifiedTaskTransitionState(prepared.task.plan),
  };
}

function initialControl({ cognitiveControl }: AttemptSetup): AttemptControl {
  return {
    adaptiveCognitiveControl: createAdaptiveCognitiveState(cognitiveControl),
    modelBehaviorControl: createModelBehaviorControlState(),
    repeatedLoopDetected: false,
    toolExecutionCounts: new Map(),
    workspaceActions: { repeats: new Map() },
    firedAudits: new Map(),
  };
}

function initialEvidence({ prepared, steeringPrompts }: Run): AttemptEvidence {
  const userMessages = prepared.history.filter(({ role }) => role === 'user').map(({ content }) => content);
  const earlierAnswers = prepared.history.filter(({ role }) => role === 'assistant').map(({ content }) => content);
  const authorizedWebPageUrls = new Set<string>();
  collectWebUrls([prepared.prompt, ...steeringPrompts, ...userMessages], authorizedWebPageUrls);
  return {
    executionEvidence: createExecutionEvidenceLedger(),
    scientificEvidence: createScientificClaimEvidenceLedger(earlierAnswers),
    retrievalEvidence: createRetrievalEvidence(),
    authorizedWebPageUrls,
    readWebPageUrls: new Set(),
    readWebPageMetadata: new Map(),
    searchedWeb: false,
    hasReadContent: false,
    untrustedContentState: createUntrustedContentState(),
  };
}
