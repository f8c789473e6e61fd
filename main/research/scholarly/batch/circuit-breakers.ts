import type { ResearchSourceStatus } from '../../../../contracts/research.ts';
import type { ResearchSource } from '../../../../contracts/research-sources.ts';
import type { RetrievalErrorCategory } from '../../../../contracts/retrieval.ts';
import { isOneOf } from '../../../../contracts/values.ts';

const FAILURES_TO_OPEN = 2;
/** Asking again within the same batch would only meet the same refusal. */
const FINAL_CATEGORIES: RetrievalErrorCategory[] = ['access', 'unconfigured', 'rate-limit'];

/** Spares a batch the waiting for a source that keeps failing. */
export class CircuitBreakers {
  private readonly failures = new Map<ResearchSource, number>();

  record(statuses: ResearchSourceStatus[]): void {
    for (const { source, ok, errorCategory } of statuses) {
      if (ok) continue;
      const isFinal = isOneOf(FINAL_CATEGORIES, errorCategory);
      this.failures.set(source, isFinal ? FAILURES_TO_OPEN : (this.failures.get(source) ?? 0) + 1);
    }
  }

  isOpen(source: ResearchSource): boolean {
    return (this.failures.get(source) ?? 0) >= FAILURES_TO_OPEN;
  }
}
