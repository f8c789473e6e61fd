import type { ProviderConfig } from '../../../contracts/settings.ts';
import type { ProviderAttemptResult } from '../attempt/attempt.ts';
import type { Run } from '../run.ts';
import type { AnswerStream } from './answer-stream.ts';
import type { ProviderRoute } from './provider-route.ts';

/** What the execution of a run knows beyond the attempts, and reports when the run ends. */
export interface Turn {
  readonly run: Run;
  readonly answer: AnswerStream;
  /** Absent when the run failed before it had one. */
  route?: ProviderRoute;
  /** The last candidate reached; before any, the run's own provider. */
  provider?: ProviderConfig;
  /** The candidates that were given up, as the user is told of them. */
  readonly failedProviders: string[];
}

export interface TurnAnswer extends ProviderAttemptResult {
  selfIdentity?: boolean;
}
