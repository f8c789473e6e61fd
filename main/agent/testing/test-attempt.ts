/*
 * Joins the real turn preparation and attempt set-up to the test engine, without executing the
 * turn. The overrides go in at two points: those for the turn before the intent is read and the
 * attempt set up, those for the tools only afterwards.
 */
import type { PreparedTurn } from '../../../contracts/run.ts';
import { prepareAgentTurn } from '../agent.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { setUpAttempt } from '../attempt/attempt-setup.ts';
import type { OfferedTools } from '../attempt/offered-tools.ts';
import { readTurnIntent } from '../attempt/turn-intent.ts';
import type { Run } from '../run.ts';
import { defaultRunBudget, RunBudget } from '../run-budget.ts';
import { openEngine } from './test-engine.ts';

interface AttemptOptions {
  turn?: Partial<PreparedTurn>;
  tools?: Partial<OfferedTools>;
}

/** An attempt before its first round, for tests that set its state by hand. */
export async function openAttempt(prompt: string, { turn, tools }: AttemptOptions = {}) {
  const { store, taskId, model, services, stop, user } = await openEngine();
  // Given fields win over the prepared ones, and the turn intent below is read from the merged
  // result.
  const prepared = { ...(await prepareAgentTurn(store, taskId, prompt)), ...turn };
  const run: Run = {
    store,
    prepared,
    services,
    signal: stop.signal,
    budget: new RunBudget(defaultRunBudget()),
    // Events and text go nowhere, so a test has to look at the attempt or the store.
    emit: () => {},
    onDelta: () => {},
    toolExecuted: false,
    steeringPrompts: [],
  };
  const setUp = await setUpAttempt(run, { provider: model.provider(), apiKey: '' }, readTurnIntent(prepared), {});
  // The merge is one level deep: a given field replaces the whole value from the set-up, which ran
  // without knowing of it.
  const attempt: Attempt = { ...setUp, tools: { ...setUp.tools, ...tools } };
  return { attempt, user };
}
