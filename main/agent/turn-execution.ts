// Carries one admitted run to its end: one final update of the task, one terminal event.

import type { AgentEventSink, PreparedTurn } from '../../contracts/run.ts';
import type { AttachmentRecord, Task } from '../../contracts/task.ts';
import { isSelfIdentityQuestion } from '../guards/grounding.ts';
import { ProviderRequestError } from '../providers/providers.ts';
import type { VeskStore } from '../store/store.ts';
import { type AgentToolServices, rememberAttachments } from '../tools/agent-tools.ts';
import { NO_GUIDANCE, type TurnGuidance } from './admission/turn-preparation.ts';
import { demoAnswer, giveFixedAnswer, selfIdentityAnswer } from './answer/fixed-answers.ts';
import type { Run } from './run.ts';
import { defaultRunBudget, RunBudget } from './run-budget.ts';
import { AnswerStream } from './turn/answer-stream.ts';
import { answerWithFailover } from './turn/provider-failover.ts';
import { announceRoute, routeTurn } from './turn/provider-route.ts';
import type { Turn, TurnAnswer } from './turn/turn.ts';
import { completeTurn, failTurn } from './turn/turn-outcome.ts';
import { prepareAgentTurn } from './turn-admission.ts';

const LOCAL_VISION_MISSING =
  '已启用“完全本地”视觉模式，但尚未选择可用的本地视觉模型。请在设置 > 本地视觉中选择已配置的 Ollama 或 LM Studio 模型。';

/** Never throws: a failure of the run is reported through the task and the terminal event. */
export async function executeAgentTurn(
  store: VeskStore,
  prepared: PreparedTurn,
  signal: AbortSignal,
  emit: AgentEventSink,
  services: AgentToolServices = {},
): Promise<Task> {
  const { runId, taskId, assistantMessageId: messageId } = prepared;
  const answer = new AnswerStream(prepared.startedAtMs, (delta) =>
    emit({ type: 'message-delta', runId, taskId, messageId, delta }),
  );
  // One mutable record for the whole run: every provider tried draws on the same budget, counted
  // from the turn's own start, and sees the same steering and `toolExecuted`.
  const run: Run = {
    store,
    prepared,
    signal,
    emit,
    services,
    budget: new RunBudget(defaultRunBudget(prepared.contextBudgetTokens), prepared.startedAt),
    onDelta: (text) => answer.append(text),
    toolExecuted: false,
    steeringPrompts: [],
  };
  const turn: Turn = { run, answer, failedProviders: [] };
  // Both handlers belong to one `then`, so an error inside `completeTurn` does not reach
  // `failTurn` and the run can't be given two endings. `answerTurn` is async, which turns even a
  // throw from `routeTurn` into a rejection handled here.
  return answerTurn(turn).then(
    (result) => completeTurn(turn, result),
    (error: unknown) => failTurn(turn, error),
  );
}

async function answerTurn(turn: Turn): Promise<TurnAnswer> {
  const { run } = turn;
  const { prompt, professionalProfile } = run.prepared;
  const route = routeTurn(run);
  // Set before anything below can throw, since the outcome texts read the route and the provider
  // from the turn. If `routeTurn` itself throws, both stay unset.
  turn.route = route;
  turn.provider = route.ownProvider;

  // Comes before the checks of the route, so the question is answered even without a usable
  // provider or local vision model.
  if (isSelfIdentityQuestion(prompt)) {
    return { ...(await giveFixedAnswer(run, selfIdentityAnswer(professionalProfile))), selfIdentity: true };
  }
  // `false` marks the error as not retryable: the same run would fail again until the settings
  // change.
  if (route.localVisionMissing) throw new ProviderRequestError(LOCAL_VISION_MISSING, false);
  if (route.ranked.length === 0) return giveFixedAnswer(run, demoAnswer(prompt));
  if (route.hasBackups) await announceRoute(run, route);
  // Placed after the fixed answers, which return without using the attachments.
  await rememberAttachments(run.prepared, run.services);
  return answerWithFailover(turn, route);
}

/** Runs a turn at once, outside the queue: it can't be stopped, and its events reach only the journal. */
export async function runAgentTurn(
  store: VeskStore,
  taskId: string,
  prompt: string,
  attachments: AttachmentRecord[] = [],
  services: AgentToolServices = {},
  context: Partial<Pick<TurnGuidance, 'projectInstructions' | 'projectInstructionSources'>> = {},
): Promise<Task> {
  // Tested before `prepareAgentTurn`, so a refused prompt leaves no message and no running status
  // in the task.
  if (store.getTask(taskId)?.interactionMode === 'plan') {
    throw new Error('计划模式必须通过可暂停、可恢复的后台运行通道执行。');
  }
  const prepared = await prepareAgentTurn(store, taskId, prompt, attachments, false, { ...NO_GUIDANCE, ...context });
  // The sink is called from within the run and from the flush timer of `AnswerStream`. A throw
  // there would be uncaught, so a failed append is logged and the run goes on.
  const journalEvent: AgentEventSink = (event) => {
    try {
      services.runJournal?.appendEvent(event);
    } catch (error) {
      console.error('Quillfen run journal append failed', error);
    }
  };
  return executeAgentTurn(store, prepared, new AbortController().signal, journalEvent, services);
}
