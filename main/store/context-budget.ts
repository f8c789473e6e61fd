import { MAX_CONTEXT_BUDGET_TOKENS, MIN_CONTEXT_BUDGET_TOKENS } from '../../contracts/settings.ts';
import { clamp, isFiniteNumber } from '../../contracts/values.ts';

/** A stored budget is brought into range. */
export function readContextBudget(value: unknown): number | undefined {
  if (!isFiniteNumber(value)) return undefined;
  return clamp(Math.round(value), MIN_CONTEXT_BUDGET_TOKENS, MAX_CONTEXT_BUDGET_TOKENS);
}

/** A budget that the user asks for is refused when it is out of range. */
export function checkedContextBudget(value: number | undefined, refusal: string): number | undefined {
  if (value === undefined) return undefined;
  if (!isFiniteNumber(value) || value < MIN_CONTEXT_BUDGET_TOKENS || value > MAX_CONTEXT_BUDGET_TOKENS) {
    throw new Error(refusal);
  }
  return Math.round(value);
}
