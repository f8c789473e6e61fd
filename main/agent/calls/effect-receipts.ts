// A side effect is claimed in the journal before it happens, so that neither a repeated call nor a run that recovers
// from a crash acts twice.

import { randomUUID } from 'node:crypto';
import { isNothingDone } from '../../../contracts/errors.ts';
import type { ToolResult } from '../../../contracts/tools.ts';
import type { Attempt } from '../attempt/attempt.ts';
import { journalDuringFailure } from '../journal-entries.ts';
import { type Call, runsCode, toolCallSignature } from './call.ts';

/** A call may have acted, and the host can't tell. It ends the run, which is never retried by itself. */
export class AmbiguousEffectError extends Error {
  override readonly name = 'AmbiguousEffectError';
}

export const CHECK_BEFORE_REPEATING = '请检查文件或结果，没有做完再点“重新运行”。';

/** Gives the result of `act`, or the recorded one when the run has already made this request. */
export async function actOnce(attempt: Attempt, call: Call, act: () => Promise<ToolResult>): Promise<ToolResult> {
  const { services, prepared } = attempt.run;
  const journal = services.runJournal;
  if (!journal || !call.hasSideEffect) return act();

  const repeat = workspaceRepeat(attempt, call);
  const receipt = journal.beginEffect({
    runId: prepared.runId,
    taskId: prepared.taskId,
    stepIndex: call.round,
    // A model's own ids recur in every round; the journal finds equal requests by tool and arguments.
    toolCallId: randomUUID(),
    toolName: call.name,
    arguments: repeat?.number ? { ...call.args, __quillfen_repeat: repeat.number } : call.args,
    sideEffect: true,
  });
  call.receipt = { key: receipt.idempotencyKey, state: receipt.reused ? 'reused' : 'open' };

  if (receipt.reused) {
    if (receipt.status !== 'completed' || !receipt.execution) {
      throw new AmbiguousEffectError(`上次做到这一步时程序关闭了，不确定是否做完。${CHECK_BEFORE_REPEATING}`);
    }
    repeat?.use();
    return receipt.execution;
  }
  const result = await act();
  journal.completeEffect(receipt.idempotencyKey, result);
  call.receipt.state = 'completed';
  repeat?.use();
  return result;
}

/**
 * A write, command or analysis is a new request once another of them has come between: write X, write Y, write X must
 * leave X, and tests must run again after a fix. The number makes it new to the journal, and a recovered run that
 * makes the same calls arrives at the same numbers.
 */
function workspaceRepeat({ workspaceActions: actions }: Attempt, call: Call) {
  if (call.access !== 'workspace-write' && !runsCode(call)) return undefined;
  const signature = toolCallSignature(call);
  const previous = actions.repeats.get(signature);
  const number = previous === undefined ? 0 : previous + (actions.last === signature ? 0 : 1);
  return {
    number,
    use() {
      actions.repeats.set(signature, number);
      actions.last = signature;
    },
  };
}

/** Settles the receipt of a call that threw, and tells whether the call may have acted. */
export function settleFailedEffect({ run }: Attempt, { receipt }: Call, error: unknown): boolean {
  if (error instanceof AmbiguousEffectError) return true;
  if (receipt?.state !== 'open') return false;
  const mayHaveActed = !isNothingDone(error);
  journalDuringFailure(run, () => {
    if (mayHaveActed) run.services.runJournal?.markEffectUncertain(receipt.key, error);
    else run.services.runJournal?.dropEffect(receipt.key);
  });
  return mayHaveActed;
}
