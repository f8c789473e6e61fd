import { clamp, isFiniteNumber } from '../../contracts/values.ts';

/** A caller's count, or else the default, as a whole number within its bounds. */
export function boundedCount(value: unknown, fallback: number, minimum: number, maximum: number): number {
  return clamp(Math.round(isFiniteNumber(value) ? value : fallback), minimum, maximum);
}
