import { lenientNumber } from '../frame/arguments.ts';

/** Takes numbers and numeric text only: a blank soil supply must not become 0 and raise the dose. */
export function finite(value: unknown, label: string, minimum: number, maximum: number): number {
  const number = lenientNumber(value);
  if (number >= minimum && number <= maximum) return number;
  throw new Error(`${label} 必须是 ${minimum}–${maximum} 范围内的有限数值。`);
}

/** Halves go towards positive infinity. */
export function round(value: number, digits = 3): number {
  return Math.round((value + Number.EPSILON) * 10 ** digits) / 10 ** digits;
}
