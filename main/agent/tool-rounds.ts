// One provider attempt: rounds between the model and its tools until an audited answer stands.

import type { ProviderCandidate } from '../../contracts/settings.ts';
import { asList } from '../../contracts/values.ts';
import { combinedUsage, ProviderRequestError, parsedToolArguments } from '../providers/providers.ts';
import { reuseVerifiedCount } from './answer/reused-count.ts';
import type { Attempt, ProviderAttemptResult, Round, RoundReply } from './attempt/attempt.ts';
import { type AttemptRouting, setUpAttempt } from './attempt/attempt-setup.ts';
import { requestReply } from './attempt/model-request.ts';
import { showNamedTools } from './attempt/offered-tools.ts';
import { withReconnects } from './attempt/reconnects.ts';
import { announceAnalysis, announceDecision, announceStrategy } from './attempt/round-activities.ts';
import { MAX_TOOL_ROUNDS } from './attempt/round-limit.ts';
import { planRound } from './attempt/round-plan.ts';
import { readTurnIntent } from './attempt/turn-intent.ts';
import { reviewDraft } from './final-answer.ts';
import { writeCheckpoint } from './journal-entries.ts';
import { addActivity, type Run } from './run.ts';
import { RunBudgetExceededError } from './run-budget.ts';
import { runToolCalls } from './tool-calls.ts';

export async function fetchProviderWithTools(
  run: Run,
  candidate: ProviderCandidate,
  routing: AttemptRouting = {},
): Promise<ProviderAttemptResult> {
  const intent = readTurnIntent(run.prepared);
  const reused = await reuseVerifiedCount(run, intent);
  if (reused) return reused;

  const attempt = await setUpAttempt(run, candidate, intent, routing);
  await announceStrategy(attempt);
  for (let number = 0; number <= MAX_TOOL_ROUNDS; number++) {
    const answer = await playRound(attempt, planRound(attempt, number));
    if (answer) return answer;
  }
  throw new ProviderRequestError('工具调用未形成最终答复。', true);
}

/** Gives the answer, or nothing when the conversation has grown and the model is to be asked again. */
async function playRound(attempt: Attempt, round: Round): Promise<ProviderAttemptResult | undefined> {
  const activityId = await announceAnalysis(attempt, round);
  const reply = await askModel(attempt, round);
  delete attempt.run.showDraftUnderReview;
  const overBudget = chargeReply(attempt, reply);
  await noteReply(attempt, round, reply);
  showNamedTools(attempt.tools, reply);
  await announceDecision(attempt, activityId, reply.toolCalls);

  if (reply.toolCalls.length > 0) return runToolCalls(attempt, round, reply);
  if (!overBudget) return reviewDraft(attempt, round, reply);
  // The reply is paid for: the user gets it before the run ends.
  await reviewDraft(attempt, { ...round, forceFinalAnswer: true }, reply);
  throw overBudget;
}

/** A new attempt would repeat the work of the tools that have run. The failed request alone can be repeated. */
function askModel(attempt: Attempt, round: Round): Promise<RoundReply> {
  const request = () => requestReply(attempt, round);
  return attempt.run.toolExecuted ? withReconnects(attempt.run, attempt.provider.name, request) : request();
}

/** A limit that a reply with tool calls breaks is thrown; one that a draft answer breaks is handed back. */
function chargeReply({ run: { budget } }: Attempt, { usage, toolCalls }: RoundReply): Error | undefined {
  try {
    budget.recordModelUsage(usage);
  } catch (error) {
    if (error instanceof RunBudgetExceededError && toolCalls.length === 0) return error;
    throw error;
  }
  if (toolCalls.length > 0) budget.consumeToolCall(toolCalls.length);
  for (const call of toolCalls.filter(({ name }) => name === 'delegate_parallel_tasks')) {
    budget.consumeSubtasks(asList(parsedToolArguments(call.arguments).tasks).length);
  }
  return undefined;
}

async function noteReply(attempt: Attempt, round: Round, reply: RoundReply): Promise<void> {
  const { run, provider } = attempt;
  if (reply.capabilityDowngrade && !attempt.providerCapabilityDowngrade) {
    attempt.providerCapabilityDowngrade = reply.capabilityDowngrade;
    await addActivity(run, { label: '调整模型原生能力参数', detail: reply.capabilityDowngrade });
  }
  attempt.usage = combinedUsage(attempt.usage, reply.usage);
  writeCheckpoint(run, 'model-response', {
    round: round.number,
    provider: provider.name,
    protocol: provider.protocol,
    model: provider.model,
    usage: reply.usage,
    toolCalls: reply.toolCalls.map(({ id, name }) => ({ id, name })),
    hasText: reply.text.trim() !== '',
  });
}
