import { clamp } from '../../../contracts/values.ts';

const DEFAULT_MAX_TOOL_ROUNDS = 48;
const MIN_TOOL_ROUNDS = 16;
const MAX_CONFIGURED_TOOL_ROUNDS = 96;

/** From this many rounds before the last, the model is asked to come to an end. */
export const TOOL_CONVERGENCE_WINDOW = 8;

export function configuredToolRounds(setting = process.env.QUILLFEN_MAX_TOOL_ROUNDS): number {
  const rounds = Number(setting);
  if (!Number.isFinite(rounds)) return DEFAULT_MAX_TOOL_ROUNDS;
  return clamp(Math.round(rounds), MIN_TOOL_ROUNDS, MAX_CONFIGURED_TOOL_ROUNDS);
}

/** The number of the last round; the first is 0. */
export const MAX_TOOL_ROUNDS = configuredToolRounds();
