import type { ToolResult } from '../../../contracts/tools.ts';
import { parseJson } from '../../../contracts/values.ts';
import { recordBrokenContract, recordExecutionOutcome } from '../../guards/execution-control.ts';
import {
  auditExecutionResultContract,
  mergeExecutionResultAssertions,
} from '../../guards/execution-result-contract.ts';
import type { Attempt } from '../attempt/attempt.ts';
import type { Call } from './call.ts';

/** Enters a result in the execution ledger. One that breaks the host's or the plan's assertions comes back failed. */
export function holdToContract({ run, executionEvidence }: Attempt, call: Call, result: ToolResult): ToolResult {
  const underChangeControl = run.services.finalizeChangeSet !== undefined;
  recordExecutionOutcome(executionEvidence, call, result, { replayed: !call.invoked, underChangeControl });
  const plannedAssertions = call.matchedAction?.resultAssertions ?? [];
  const assertions = mergeExecutionResultAssertions(call.hostAssertions, plannedAssertions);
  if (assertions.length === 0) return result;
  const { passed, findings, summary } = auditExecutionResultContract(assertions, result);
  if (passed) return result;

  const output = JSON.stringify({
    ok: false,
    tool: call.name,
    outcomeContract: {
      passed,
      hostAssertionCount: call.hostAssertions.length,
      plannedAssertionCount: plannedAssertions.length,
      findings,
    },
    // As a value, not as one long line of text: the content boundary judges it line by line.
    observedOutput: parseJson(result.output) ?? result.output,
  });
  // A tool that failed by itself has told the user more than a broken assertion can.
  if (result.failed) return { ...result, output };
  recordBrokenContract(executionEvidence, call, summary);
  return { ...result, failed: true, label: '动作结果未通过宿主契约', detail: summary, output };
}
