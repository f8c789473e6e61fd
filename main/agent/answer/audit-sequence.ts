/*
 * Decides whether a draft answer may stand or must go back to the model. The audits are asked in a
 * fixed order, and the first objection ends the pass, so the model gets one instruction at a time.
 * How often each has objected, and to which version of the evidence, is kept on the attempt under
 * the audit's name; names must therefore be unique. An objection is booked there first, then
 * reported as signals, then returned.
 */
import type { Attempt } from '../attempt/attempt.ts';
import { applyModelBehaviorSignal, applyRuntimeCognitiveSignal, recordReliability } from '../attempt/signals.ts';
import type { Audit, Objection } from './audit.ts';
import { collaboration, confidence, evidenceCompletion, falsification, scientificClaims } from './claim-audits.ts';
import { execution } from './execution-audit.ts';
import { currentWebReadiness, personCoverage, personReadiness, researchReadiness } from './readiness-audits.ts';

/** Each audit has a limit, so the sequence always ends. */
function auditsOf({ tools }: Attempt): Audit[] {
  const searchAudits = tools.canSearch ? [personReadiness, personCoverage, currentWebReadiness, researchReadiness] : [];
  return [...searchAudits, evidenceCompletion, falsification, execution, collaboration, confidence, scientificClaims];
}

/** Runs the audits in order, and books the first that objects. */
export async function firstObjection(attempt: Attempt, draft: string): Promise<Objection | undefined> {
  for (const audit of auditsOf(attempt)) {
    const fired = attempt.firedAudits.get(audit.name) ?? { count: 0, version: -1 };
    // An audit without a version gets its own count, which stays one ahead of the booked version
    // (0 against -1, then 1 against 0), so only the limit stops it. An audit with a version stays
    // silent until its evidence has moved on.
    const version = audit.version?.(attempt) ?? fired.count;
    if (fired.count >= (audit.limit?.(attempt) ?? 1) || version <= fired.version) continue;
    const objection = await audit.object(attempt, draft, fired.count);
    if (!objection) continue;
    attempt.firedAudits.set(audit.name, { count: fired.count + 1, version });
    await sendSignals(attempt, objection, audit.name);
    return objection;
  }
  return undefined;
}

async function sendSignals(attempt: Attempt, { premature, overreach }: Objection, source: string): Promise<void> {
  if (premature) await applyModelBehaviorSignal(attempt, { type: 'premature-final', source });
  if (!overreach) return;
  await recordReliability(attempt, { stage: 'audit', category: overreach.category, outcome: 'blocked' });
  await applyRuntimeCognitiveSignal(attempt, { type: overreach.signal, source });
}
