import type { CognitiveSignal } from '../../guards/adaptive-cognitive-control.ts';
import type { AgentReliabilityEvent } from '../../store/store.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { isWebOnlyTurn } from '../attempt/turn-intent.ts';

/** One check of a draft answer. */
export interface Audit {
  name: string;
  /** How often it may send the model back in one attempt; once when absent. */
  limit?: (attempt: Attempt) => number;
  /** The version of the evidence that it judges: it objects at most once to each. */
  version?: (attempt: Attempt) => number;
  object(attempt: Attempt, draft: string, timesFired: number): Objection | undefined | Promise<Objection | undefined>;
}

export interface Objection {
  /** What the model is told. */
  instruction: string;
  /** What the user is told. */
  label: string;
  detail: string;
  /** The model answered before it did the work. */
  premature?: boolean;
  /** The draft claims more than the run has shown: the counter that this goes into, and the signal it sends. */
  overreach?: { category: AgentReliabilityEvent['category']; signal: CognitiveSignal['type'] };
}

/** An answer is held to the standard of literature research only when the run could have done any. */
export function claimContext({ intent, tools }: Attempt): { prompt: string; researchRequired: boolean } {
  return { prompt: intent.userTaskContext, researchRequired: intent.researchRequired && tools.canSearch };
}

/** The question needs the open web, and no search found anything and no page was read. */
export function lacksWebEvidence({ intent, retrievalEvidence, readWebPageUrls }: Attempt): boolean {
  const { foundRecords, browserKeys } = retrievalEvidence;
  return isWebOnlyTurn(intent) && !foundRecords && readWebPageUrls.size === 0 && browserKeys.size === 0;
}

export function targetCount({ retrievalPlan, intent }: Attempt): number | undefined {
  return retrievalPlan?.targetCount ?? intent.requestedTarget;
}
