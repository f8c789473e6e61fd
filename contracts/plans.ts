// The two plans that a model declares through its tools and that the host then holds it to.
// Members stand in the order in which the tools write them.

export const RESULT_ASSERTION_KINDS = [
  'json-equals',
  'json-present',
  'output-contains',
  'change-path',
  'artifact-path',
  'execution-kind',
] as const;
export const ASSERTABLE_EXECUTION_KINDS = ['read', 'write', 'compute', 'verify'] as const;

/** A statement about a tool result that the host can decide without a model. */
export type ExecutionResultAssertion =
  | { kind: 'json-equals'; path: string; expected: string }
  | { kind: 'json-present'; path: string }
  | { kind: 'output-contains'; expected: string }
  | { kind: 'change-path' | 'artifact-path'; target: string }
  | { kind: 'execution-kind'; expected: (typeof ASSERTABLE_EXECUTION_KINDS)[number] };

export interface ExecutionPlanAction {
  /** Unique within the plan. */
  id: string;
  /** Not compared with the catalog: an outside tool's name is allowed. */
  tool: string;
  purpose: string;
  expectedOutcome: string;
  resultAssertions: ExecutionResultAssertion[];
  verification: string;
}

/** The output of `plan_execution`: it gates every later call with a side effect. */
export interface ExecutionPlan {
  objective: string;
  contextResolution: string;
  constraints: string[];
  actions: ExecutionPlanAction[];
  successCriteria: string[];
  uncertainties: string[];
}

export const RETRIEVAL_MODES = ['fact-check', 'literature', 'systematic', 'exploratory'] as const;
export const RETRIEVAL_CHANNELS = ['research', 'web', 'either'] as const;
export const RETRIEVAL_STANCES = ['neutral', 'support', 'challenge'] as const;
export const DEDUPLICATION_KEYS = ['doi', 'pmid', 'title-author-year', 'url'] as const;
export type RetrievalMode = (typeof RETRIEVAL_MODES)[number];
export type RetrievalChannel = (typeof RETRIEVAL_CHANNELS)[number];
export type RetrievalStance = (typeof RETRIEVAL_STANCES)[number];
export type DeduplicationKey = (typeof DEDUPLICATION_KEYS)[number];

export interface RetrievalPlanQuery {
  /** In NFKC form with single blanks; unique within the plan whatever its letter case. */
  query: string;
  channel: RetrievalChannel;
  stance: RetrievalStance;
  purpose: string;
}

/** The output of `plan_retrieval`: it gates every search and feeds the audits of the final answer. */
export interface RetrievalPlan {
  objective: string;
  contextResolution: string;
  mode: RetrievalMode;
  queries: RetrievalPlanQuery[];
  targetCount?: number;
  deduplicateBy: DeduplicationKey[];
  completionCriteria: string[];
  uncertainties: string[];
}
