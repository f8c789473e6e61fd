// Parameter schemas that several of the tools share.

import type { JsonObject } from '../../../../contracts/values.ts';
import { choice, integer } from '../../schema.ts';

export function anyCoordinateUnit(description?: string): JsonObject {
  return choice(['degrees', 'metres'], description);
}

export function metresOnly(description?: string): JsonObject {
  return choice(['metres'], description);
}

/**
 * Bands count from 1, so the schema rules out 0.
 */
export function bandNumber(description?: string): JsonObject {
  return integer(description, { minimum: 1 });
}

/**
 * For sets with gaps: a minimum and maximum around 2, 4 and 8 would also admit 3 or 6.
 */
export function integerChoice(values: number[], description: string): JsonObject {
  return { ...integer(description), enum: values };
}
