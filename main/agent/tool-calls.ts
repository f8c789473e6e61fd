// The tool calls of one reply, one after the other. Every call gets a result, also one that never runs: services
// refuse a conversation that holds a call without one.

import { abortError } from '../../contracts/errors.ts';
import type { ToolCall } from '../../contracts/tools.ts';
import { appendActiveSteeringTurn, beginToolTurn } from '../providers/provider-conversation.ts';
import { deliverAnswer } from './answer/answer-delivery.ts';
import type { Attempt, ProviderAttemptResult, Round, RoundReply } from './attempt/attempt.ts';
import { claimSteering } from './attempt/steering.ts';
import { readCall } from './calls/call.ts';
import { runCall } from './calls/run-call.ts';
import { assertToolAllowed } from './gates/gates.ts';
import { addActivity } from './run.ts';

const FORCED_STOP =
  '本轮已完成可安全执行的工具步骤，但模型在收敛请求后仍尝试继续调用工具。为避免无限循环，Quillfen 已保留全部过程；请发送“继续”以从当前任务上下文接续剩余工作。';
const SKIPPED_FOR_STEERING = '用户已在运行中调整方向；该旧方向工具动作尚未启动，已取消。';
const MAX_PROCESS_NOTE_LENGTH = 420;

/** Gives an answer when no more calls may run, and nothing when the model is to see their results. */
export async function runToolCalls(
  attempt: Attempt,
  round: Round,
  reply: RoundReply,
): Promise<ProviderAttemptResult | undefined> {
  const { run, provider, conversation, responseTurnItems } = attempt;
  if (round.forceFinalAnswer) return deliverAnswer(attempt, FORCED_STOP);
  run.toolExecuted = true;
  await showProcessNote(attempt, reply.text);
  const toolTurn = beginToolTurn(provider.protocol, conversation, reply, responseTurnItems);

  const waiting = [...reply.toolCalls];
  let steering = await claimSteering(attempt, round, 'model-to-tool');
  for (const call of reply.toolCalls) {
    if (steering) break;
    if (run.signal.aborted) throw abortError();
    assertToolAllowed(run, call.name);
    const outcome = await runCall(attempt, readCall(attempt, round.number, call, reply));
    toolTurn.appendToolResult(call, outcome.output, outcome.failed);
    waiting.shift();
    steering = await claimSteering(attempt, round, 'tool-stage');
  }
  steering ??= await claimSteering(attempt, round, 'tool-results');

  for (const call of waiting) toolTurn.appendToolResult(call, skippedResult(call), true);
  toolTurn.appendResultsTurn();

  if (steering) {
    if (waiting.length > 0) await showCancelledCalls(attempt, waiting.length, steering.receivedAt);
    appendActiveSteeringTurn(provider.protocol, conversation, steering.prompt, responseTurnItems);
  }
  return undefined;
}

function skippedResult({ name: tool }: ToolCall): string {
  return JSON.stringify({ ok: false, skipped: true, tool, reason: SKIPPED_FOR_STEERING });
}

/** What the model says beside its calls belongs to the work process, not to the answer. */
async function showProcessNote({ run }: Attempt, text: string): Promise<void> {
  const note = text.replace(/[`*_#>\s]+/g, ' ').trim();
  if (note) await addActivity(run, { label: '整理执行步骤', detail: note.slice(0, MAX_PROCESS_NOTE_LENGTH) });
}

function showCancelledCalls({ run }: Attempt, count: number, createdAt: string): Promise<void> {
  return addActivity(run, {
    kind: 'read',
    label: '已取消旧方向的未开始动作',
    detail: `小阶段结束后已读取新的调整方向；取消 ${count} 项尚未启动的旧方向动作。`,
    createdAt,
  });
}
