import type { ToolResult } from '../../../contracts/tools.ts';
import { recordExecutionFailure, recordExecutionOutcome } from '../../guards/execution-control.ts';
import {
  auditExecutionResultContract,
  mergeExecutionResultAssertions,
} from '../../guards/execution-result-contract.ts';
import type { Attempt } from '../attempt/attempt.ts';
import type { Call } from './call.ts';

const MAX_OBSERVED_OUTPUT_LENGTH = 4_000;

/** Enters a result in the execution ledger. One that breaks the host's or the plan's assertions comes back failed. */
export function holdToContract({ executionEvidence }: Attempt, call: Call, result: ToolResult): ToolResult {
  recordExecutionOutcome(executionEvidence, call, result, { replayed: !call.invoked });
  const plannedAssertions = call.matchedAction?.resultAssertions ?? [];
  const assertions = mergeExecutionResultAssertions(call.hostAssertions, plannedAssertions);
  if (assertions.length === 0) return result;
  const { passed, findings, summary } = auditExecutionResultContract(assertions, result);
  if (passed) return result;

  recordExecutionFailure(executionEvidence, call, `结果契约失败：${summary}`);
  const output = JSON.stringify({
    ok: false,
    tool: call.name,
    outcomeContract: {
      passed,
      hostAssertionCount: call.hostAssertions.length,
      plannedAssertionCount: plannedAssertions.length,
      findings,
    },
    observedOutput: result.output.slice(0, MAX_OBSERVED_OUTPUT_LENGTH),
  });
  return { ...result, failed: true, label: '动作结果未通过宿主契约', detail: summary, output };
}
