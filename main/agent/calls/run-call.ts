// One tool call from its running row to the text that the model gets back.

import { errorMessage, isAbortError, isHostRefusal } from '../../../contracts/errors.ts';
import type { ToolResult } from '../../../contracts/tools.ts';
import { asText } from '../../../contracts/values.ts';
import { recordExecutionFailure } from '../../guards/execution-control.ts';
import { invalidateExecutionPlan } from '../../guards/execution-plan-freshness.ts';
import { classifyModelActionRejection } from '../../guards/model-behavior-control.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { applyModelBehaviorSignal, applyRuntimeCognitiveSignal } from '../attempt/signals.ts';
import { passGates } from '../gates/gates.ts';
import { allowLookingAgain } from '../gates/loop-gates.ts';
import { journalDuringFailure, type Span, startSpan, writeCheckpoint } from '../journal-entries.ts';
import { type CallFailure, deterministicToolFailureCategory } from '../recovery/tool-recovery.ts';
import { recordRetrievalEvidence } from '../retrieval/retrieval-evidence.ts';
import { type Call, isBuiltIn } from './call.ts';
import { showCallError, showCallResult, showRunningCall } from './call-activity.ts';
import { executeCall } from './call-execution.ts';
import { cleanResult, markAsData, observeContent } from './content-boundary.ts';
import { adoptDeclaredPlan } from './declared-plans.ts';
import { AmbiguousEffectError, CHECK_BEFORE_REPEATING, settleFailedEffect } from './effect-receipts.ts';
import { holdToContract } from './result-contract.ts';
import { recordResultEvidence } from './result-evidence.ts';

const STOPPED = '工具执行已随任务停止。';
/** Their output repeats what a program printed or another model wrote, as that of every outside tool does. */
const QUOTING_TOOLS = ['run_workspace_command', 'run_statistical_analysis', 'delegate_parallel_tasks'];

/**
 * Both a result that reports failure and an error that does not end the run come back with failed
 * set, so the caller needs no catch for an ordinary tool failure.
 */
export interface CallOutcome {
  /**
   * Text for the model, already passed through markAsData. On failure it is what
   * recovery.bookFailure returned, not the bare error or tool output.
   */
  output: string;
  failed: boolean;
}

/** Throws only what ends the run: a stop, an effect in doubt, a store that fails. */
export async function runCall(attempt: Attempt, call: Call): Promise<CallOutcome> {
  const span = startSpan(attempt.run, `tool.${call.name}`, 'internal', {
    'gen_ai.tool.name': call.name,
    'gen_ai.tool.call.id': call.id,
    'quillfen.round': call.round,
  });
  // Outside the try, so an error here goes straight to the caller. No gate has been passed and no
  // tool started, and handleError has no effect to settle.
  await showRunningCall(attempt.run, call);
  try {
    // A gate stops a call by throwing. handleError then finds call.invoked unset and treats the
    // message as a refusal.
    await passGates(attempt, call);
    const result = await executeCall(attempt, call);
    // The await matters: returning the bare promise would let a rejection from acceptResult skip
    // the catch below, and the failed effect would never be settled.
    return await acceptResult(attempt, call, result, span);
  } catch (error) {
    return handleError(attempt, call, error, span);
  }
}

/**
 * Takes a returned result through a fixed order: contract, evidence, cleaning, booking, display.
 * Evidence is recorded from the checked result before cleaning, while everything after works on
 * the cleaned one. An error in any of these steps lands in handleError, although the tool itself
 * has already returned.
 */
async function acceptResult(attempt: Attempt, call: Call, returned: ToolResult, span: Span): Promise<CallOutcome> {
  const { run, retrievalEvidence, intent } = attempt;
  allowLookingAgain(attempt, call, returned);
  const checked = holdToContract(attempt, call, returned);
  await recordResultEvidence(attempt, call, checked);
  const { result, observed } = await cleanResult(attempt, call, checked);
  const failed = result.failed === true;
  const query = asText(call.args.query);
  recordRetrievalEvidence(retrievalEvidence, call.name, result.output, failed, query, intent.academicPersonSubject);
  // Booking sees the unmarked output, and marking comes last, so the text that bookFailure returns
  // is marked together with the tool's own words.
  const output = markAsData(await (failed ? bookFailedResult : bookSuccess)(attempt, call, result), observed);

  await showCallResult(run, call, result);
  // A replayed effect is one whose call holds a receipt but was not invoked: the result came
  // without running the tool again. The output is attached to the span only on failure.
  span.end(
    failed ? 'error' : 'ok',
    {
      ...spanAttributes(call),
      'quillfen.tool.failed': failed,
      'quillfen.effect.replayed': call.receipt !== undefined && !call.invoked,
    },
    failed ? output : undefined,
  );
  writeCheckpoint(run, 'tool-result', {
    round: call.round,
    toolCallId: call.id,
    toolName: call.name,
    failed,
    effectReceiptKey: call.receipt?.key,
  });
  return { output, failed };
}

/**
 * Returns the output unchanged; the work is in the side effects. The playbooks that suggested this
 * call are credited before recoveries for the tool are verified.
 */
async function bookSuccess(attempt: Attempt, call: Call, { output }: ToolResult): Promise<string> {
  adoptDeclaredPlan(attempt, call.name, output);
  await attempt.recovery.recordPlaybookApplications(call.playbookApplications, call.name, { kind: 'succeeded' });
  await attempt.recovery.verifyRecoveries(call.name);
  await applyModelBehaviorSignal(attempt, { type: 'grounded-success', source: call.name });
  return output;
}

/**
 * The strategy reacts first, then recovery books the failure and supplies the text that replaces
 * the tool's output.
 */
async function bookFailedResult(attempt: Attempt, call: Call, result: ToolResult): Promise<string> {
  const failure: CallFailure = { kind: 'returned', text: result.output, hostWords: hostWordsOf(call, result) };
  await reactToFailure(attempt, call, failure);
  return attempt.recovery.bookFailure(call.name, failure);
}

/** A traceback with "timeout=5" in it is no time-out. */
function hostWordsOf(call: Call, { output, failureReason = '' }: ToolResult): string {
  // A built-in tool's whole output counts as the host's words. Outside and quoting tools
  // contribute only failureReason, or an empty string without one. So a failed
  // run_workspace_command that printed "timeout=5" has that text kept out of the classification.
  return isBuiltIn(call) && !QUOTING_TOOLS.includes(call.name) ? output : failureReason;
}

async function handleError(attempt: Attempt, call: Call, error: unknown, span: Span): Promise<CallOutcome> {
  const { run } = attempt;
  // Settled before anything else, because both the stop path and the failure path below must know
  // whether the effect may have happened.
  const mayHaveActed = settleFailedEffect(attempt, call, error);
  // An aborted run counts as stopped whatever the error says, since a tool may answer the abort
  // with an error of its own.
  const isStopped = run.signal.aborted || isAbortError(error);
  const attributes = { ...spanAttributes(call), 'quillfen.effect.uncertain': mayHaveActed };
  journalDuringFailure(run, () => span.end(isStopped ? 'cancelled' : 'error', attributes, error));
  // A stop is no failure of the tool: it is shown as waiting, and neither plan, strategy nor
  // recovery hears of it. The error is thrown on so that the run ends.
  if (isStopped) {
    await showCallError(run, call, 'waiting', STOPPED);
    throw mayHaveActed ? effectInDoubt(error, STOPPED) : error;
  }

  // The message of a tool that reads outside content may quote that content. A refusal is the host's own word.
  const wasRefused = !call.invoked || isHostRefusal(error);
  // Only a call that was invoked and not refused can carry outside text. For it the sanitized
  // message replaces the raw one in all that follows, from the plan's observation to the model's
  // text.
  const observed = wasRefused ? undefined : await observeContent(attempt, call, errorMessage(error));
  const failure: CallFailure = { kind: 'threw', text: observed?.audit.sanitized ?? errorMessage(error) };
  // A call that never arrived whole says nothing about the run's strategy.
  if (!call.isCutOff) await reactToFailure(attempt, call, failure);
  await showCallError(run, call, 'failed', failure.text);
  // Thrown only after the failure has been shown and reacted to. The model gets no outcome here,
  // as it might simply repeat a step that was perhaps already done.
  if (mayHaveActed) throw effectInDoubt(error, failure.text);

  recordExecutionFailure(attempt.executionEvidence, call, failure.text, { refused: wasRefused });
  return { output: markAsData(await attempt.recovery.bookFailure(call.name, failure), observed), failed: true };
}

/** A failure makes the plan stale, tightens the run's strategy, and counts against the lesson that suggested the call. */
async function reactToFailure(attempt: Attempt, call: Call, failure: CallFailure): Promise<void> {
  const { matchedAction, name: source } = call;
  if (matchedAction) {
    // The new freshness replaces the attempt's old one. The category is judged by hostWords when
    // they are present, even if empty, because ?? falls back to the full text only for undefined.
    // A thrown failure has none and is judged by its text.
    attempt.executionPlanFreshness = invalidateExecutionPlan(attempt.executionPlanFreshness, {
      actionId: matchedAction.id,
      tool: matchedAction.tool,
      reason: failure.kind === 'returned' ? 'tool-returned-failure' : 'tool-threw-or-was-rejected',
      observation: failure.text,
      isRepeatable: deterministicToolFailureCategory(failure.hostWords ?? failure.text) !== 'approval',
    });
  }
  const rejection = classifyModelActionRejection(failure.text);
  // A repeated action raises no second signal while the attempt already has its loop flag set;
  // other rejections are signalled regardless of that flag.
  const wasSignalledByGate = rejection === 'repeated-action' && attempt.repeatedLoopDetected;
  if (rejection && !wasSignalledByGate) await applyModelBehaviorSignal(attempt, { type: rejection, source });
  // One signal per failure: losing a planned action counts as an invalidated plan, and an
  // unplanned call as a plain tool failure.
  await applyRuntimeCognitiveSignal(attempt, { type: matchedAction ? 'plan-invalidated' : 'tool-failure', source });
  await attempt.recovery.recordPlaybookApplications(call.playbookApplications, call.name, failure);
}

function effectInDoubt(error: unknown, message: string): AmbiguousEffectError {
  // An error that already states the doubt passes through as it is, which keeps its message from
  // being wrapped in a second one.
  if (error instanceof AmbiguousEffectError) return error;
  return new AmbiguousEffectError(`这一步中途出错（${message}），不确定是否做完。${CHECK_BEFORE_REPEATING}`);
}

/**
 * Shared by both ways a span can end, so that successes and failures carry the same keys; a call
 * without a receipt reads 'none'.
 */
function spanAttributes({ name, receipt }: Call) {
  return { 'gen_ai.tool.name': name, 'quillfen.effect.receipt': receipt?.key ?? 'none' };
}
