/** Refuses what was asked for when it can't be done as things stand. */
export function demand(condition: unknown, refusal: string): asserts condition {
  if (!condition) throw new Error(refusal);
}
