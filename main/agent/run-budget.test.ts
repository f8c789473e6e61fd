/*
 * Checks how limits are derived from a context size and environment variables, and how a budget
 * counts against them. Time comes from a clock that the tests move by hand, so half an hour passes
 * at once and to the millisecond. The limit cases consume the same amount twice: the first time
 * must pass, the second must throw and leave the expected counts.
 */
import { expect, test } from 'vitest';
import { defaultRunBudget, RunBudget, type RunBudgetLimit, type RunBudgetLimits } from './run-budget.ts';

const MINUTE_MS = 60_000;

/**
 * Passes an empty environment, so variables set on the machine can't alter the defaults. The
 * budget reads `clock.ms` anew on each look at the time.
 */
function budgetWith(limits: Partial<RunBudgetLimits> = {}) {
  const clock = { ms: 0 };
  return { clock, budget: new RunBudget({ ...defaultRunBudget(0, {}), ...limits }, undefined, () => clock.ms) };
}

// A context of 1,000,000 would give 6,000,000 input tokens and is held at 2,000,000. A context of
// 4,000 is raised to 8,000, which is also the least that the variable '1' can set. ' 12.5 ' rounds
// to 13, '1e4' is cut to 512, '0x10' isn't decimal and leaves the default, and a blank value is 0.
test.each<[number | undefined, NodeJS.ProcessEnv, Partial<RunBudgetLimits>]>([
  [undefined, {}, { maxWallClockMs: 30 * MINUTE_MS, maxInputTokens: 768_000, maxCostUsd: undefined }],
  [1_000_000, {}, { maxInputTokens: 2_000_000 }],
  [4_000, { QUILLFEN_MAX_RUN_INPUT_TOKENS: '1' }, { maxInputTokens: 8_000 }],
  [
    0,
    { QUILLFEN_MAX_RUN_MODEL_REQUESTS: ' 12.5 ', QUILLFEN_MAX_RUN_TOOL_CALLS: '1e4' },
    { maxModelRequests: 13, maxToolCalls: 512 },
  ],
  [
    0,
    { QUILLFEN_MAX_RUN_MODEL_REQUESTS: '0x10', QUILLFEN_MAX_RUN_SUBTASKS: '' },
    { maxModelRequests: 32, maxSubtasks: 0 },
  ],
  [0, { QUILLFEN_MAX_RUN_COST_USD: '0.005' }, { maxCostUsd: undefined }],
])('the limits for a context of %s with %j', (context, env, limits) => {
  expect(defaultRunBudget(context, env)).toMatchObject(limits);
});

// The counts show two ways of charging. A second batch of 5 tool calls would make 10 of 9, is
// refused whole and leaves 5; the bytes are added first and stand at 18 of 9. 57,600 output tokens
// are exactly 90 % of the default 64,000, so convergence begins there. Subtasks and bytes never
// ask for it.
test.each<[RunBudgetLimit, Partial<RunBudgetLimits>, (budget: RunBudget) => void, object, boolean]>([
  ['model-requests', { maxModelRequests: 1 }, (budget) => budget.beginModelRequest(), { modelRequests: 1 }, true],
  ['tool-calls', { maxToolCalls: 9 }, (budget) => budget.consumeToolCall(5), { toolCalls: 5 }, false],
  ['subtasks', {}, (budget) => budget.consumeSubtasks(6), { subtasks: 6 }, false],
  ['input-tokens', {}, (budget) => budget.recordModelUsage({ inputTokens: 768_000 }), { inputTokens: 1_536_000 }, true],
  ['output-tokens', {}, (budget) => budget.recordModelUsage({ outputTokens: 57_600 }), { outputTokens: 115_200 }, true],
  ['network-bytes', { maxNetworkBytes: 9 }, (budget) => budget.consumeNetworkBytes(9), { networkBytes: 18 }, false],
  [
    'cost',
    { maxCostUsd: 1, inputUsdPerMillionTokens: 10 },
    (budget) => budget.recordModelUsage({ inputTokens: 100_000 }),
    { estimatedCostUsd: 2, costBudgetActive: true },
    true,
  ],
])('%s may be reached but not passed', (limit, limits, consume, counted, converges) => {
  const { budget } = budgetWith(limits);
  consume(budget);
  expect(budget.shouldConverge()).toBe(converges);
  expect(() => consume(budget)).toThrow(expect.objectContaining({ name: 'RunBudgetExceededError', limit }));
  expect(budget.snapshot()).toMatchObject({ ...counted, exhausted: limit });
});

// 600,000 tokens at 1 USD per million cost 0.60 USD; the second reply makes 1.20 and passes the
// limit of 1, while the token counter stays at 0.
test('a reply whose service reports nothing is charged by estimate, for the cost alone', () => {
  const usage = { estimate: { inputTokens: 600_000, outputTokens: 0 } };
  const { budget } = budgetWith({ maxCostUsd: 1, inputUsdPerMillionTokens: 1 });
  budget.recordModelUsage(usage);
  expect(budget.snapshot()).toMatchObject({ inputTokens: 0, estimatedCostUsd: 0.6 });
  expect(() => budget.recordModelUsage(usage)).toThrow(expect.objectContaining({ limit: 'cost' }));
});

test('the clock stands while the user is asked, even when the question fails', async () => {
  const { budget, clock } = budgetWith();
  const question = budget.withClockStopped(async () => {
    clock.ms += 600 * MINUTE_MS;
    // Looks at the budget while the question is still open, not only after the pause has been
    // subtracted.
    expect(budget.snapshot().elapsedMs).toBe(0);
    throw new Error('dismissed');
  });
  await expect(question).rejects.toThrow('dismissed');
  // The limit is 30 minutes and convergence begins 30 seconds before it: 29:00 is too early, 29:40
  // is inside, and at 30:00 even a charge of zero bytes throws.
  clock.ms += 29 * MINUTE_MS;
  expect(budget.shouldConverge()).toBe(false);
  clock.ms += 40_000;
  expect(budget.shouldConverge()).toBe(true);
  clock.ms += 20_000;
  expect(() => budget.consumeNetworkBytes(0)).toThrow('本轮已达到总运行时间预算');
});
