// A feature that an operation can't use either stops it or is recorded and passed over, as the caller chose.

export type InvalidGeometryPolicy = 'error' | 'skip';

/** Its message is the reason, worded to follow the feature's name. */
export class UnusableFeature extends Error {}

export function invalidGeometryPolicyOf(value: unknown): InvalidGeometryPolicy {
  return value === 'skip' ? 'skip' : 'error';
}

export function featureName(index: number, id: string | undefined): string {
  return `第 ${index + 1} 个要素${id ? `（${id}）` : ''}`;
}

/** The reason under which a failed feature is skipped. Raises every failure that must stop the operation. */
export function skipReason(error: unknown, policy: InvalidGeometryPolicy, name: string): string {
  if (!(error instanceof UnusableFeature)) throw error;
  if (policy === 'error') throw new Error(`${name}${error.message}`);
  return error.message;
}
