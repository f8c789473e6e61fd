// Services reuse a request up to its first difference from the last one. So the clock near its beginning stands still
// for as long as that misleads no model.

import { runtimeGroundingContext } from '../../guards/grounding.ts';

export interface ShownClock {
  text: string;
  readAt: Date;
}

const MAX_AGE_MS = 15 * 60_000;

export function currentClock(shown: ShownClock | undefined, now = new Date()): ShownClock {
  const ageMs = shown ? now.getTime() - shown.readAt.getTime() : Number.NaN;
  const isFresh = ageMs >= 0 && ageMs < MAX_AGE_MS && shown?.readAt.toDateString() === now.toDateString();
  return shown && isFresh ? shown : { text: runtimeGroundingContext(now), readAt: now };
}
