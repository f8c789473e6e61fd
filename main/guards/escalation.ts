// What the strategy control and the behaviour control share: a ladder that is only climbed, and its reasons.

const MAX_TRANSITION_REASONS = 8;

export function higherRung<Rung>(ladder: readonly Rung[], current: Rung, least: Rung): Rung {
  return ladder.indexOf(least) > ladder.indexOf(current) ? least : current;
}

export function reasonWithSource(reason: string, source: string | undefined, maxSourceLength: number): string {
  const shown = source?.trim().slice(0, maxSourceLength);
  return shown ? `${reason}（${shown}）` : reason;
}

/** The state's revision and reasons after one more transition. */
export function nextRevision(state: { revision: number; transitionReasons: string[] }, reason: string) {
  return {
    revision: state.revision + 1,
    transitionReasons: [...state.transitionReasons, reason].slice(-MAX_TRANSITION_REASONS),
  };
}
