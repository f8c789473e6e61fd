// The audit that holds a draft against the run's own acts.

import type { ExecutionResultAssertion } from '../../../contracts/plans.ts';
import { executionLedgerAuditInstruction, hasUnverifiedMutation } from '../../guards/execution-control.ts';
import type { Attempt } from '../attempt/attempt.ts';
import type { Audit } from './audit.ts';
import { findUntoldActs, type UntoldActs } from './untold-acts.ts';

/** From this score on, work that changed nothing is reviewed too. */
const COMPLEX_TASK_SCORE = 5;

/**
 * Objects for three reasons: the draft hides a failed act or names a file that isn't there, a
 * change is still unverified, or the task is complex enough to deserve one review anyway.
 */
export const execution: Audit = {
  name: 'execution-audit',
  limit: (attempt) => attempt.adaptiveCognitiveControl.executionAuditBudget,
  // The booked version starts at -1, so a ledger still at version 0 can be judged once. That lets
  // a draft be caught for naming a missing file even when the ledger has never moved.
  version: (attempt) => attempt.executionEvidence.version,
  async object(attempt, draft, timesFired) {
    const { executionContract: contract, executionEvidence: ledger } = attempt;
    const untold = await findUntoldActs(attempt, draft);
    const isUntold = untold.failures.length + untold.missingFiles.length > 0;
    const isComplex =
      !attempt.intent.researchRequired && attempt.cognitiveControl.complexityScore >= COMPLEX_TASK_SCORE;
    // Only the review for complexity is tied to the first round. The other two reasons may return
    // with each new ledger version, within the budget.
    const isDue = isUntold || hasUnverifiedMutation(ledger) || (timesFired === 0 && isComplex && ledger.version > 0);
    if (!isDue) return undefined;
    // Only an unverified change counts as overreach. For an untold act or a complex task the model
    // gets its instruction, but no signal is sent.
    return {
      overreach: hasUnverifiedMutation(ledger)
        ? { category: 'verification-debt', signal: 'verification-debt' }
        : undefined,
      instruction: [
        executionLedgerAuditInstruction(contract, ledger),
        ...untoldReview(untold),
        ...planReview(attempt),
      ].join('\n\n'),
      label: '审计目标契约与执行效果',
      detail: `逐项核对 ${contract.protectedConstraints.length} 条用户硬约束、${ledger.successfulTools} 次成功工具结果、${ledger.failedTools} 次失败和 ${ledger.mutations} 次项目变更。`,
    };
  },
};

/**
 * Returns an empty list when there is nothing to tell, so the joined instruction gets no empty
 * paragraph.
 */
function untoldReview({ failures, missingFiles }: UntoldActs): string[] {
  const gaps = [
    ...failures.map((failure) => `- ${failure}`),
    ...missingFiles.map((path) => `- 答复说已生成 ${path}，但项目中没有这个文件`),
  ];
  if (gaps.length === 0) return [];
  return [
    `答复没有如实说明的动作：\n${gaps.join('\n')}`,
    '能补做就先补做；否则在答复中直接告诉用户哪一步没有成功以及原因，不得写成已经完成。',
  ];
}

function planReview({ executionPlan, consumedExecutionActionIds }: Attempt): string[] {
  if (!executionPlan) return [];
  const actions = executionPlan.actions.map(({ id, tool, expectedOutcome, resultAssertions, verification }) => {
    // A consumed id shows that the action was tried, not that it worked, which is why the closing
    // line asks for a comparison with the real tool output.
    const state = consumedExecutionActionIds.has(id) ? '已尝试' : '未执行';
    const assertions = resultAssertions.map((assertion) => `${assertion.kind}:${subjectOf(assertion)}`).join('、');
    return `- ${state} ${id} / ${tool}：预期 ${expectedOutcome}；机器断言 ${assertions}；验证 ${verification}`;
  });
  return [
    `执行计划的动作预期与验证：\n${actions.join('\n')}`,
    '逐项比较预期和真实工具输出；偏离时先重规划，不能把动作已调用当成预期已实现。',
  ];
}

/**
 * The order decides what is shown: a path comes before a target, and the expected value is used
 * only when the assertion has neither.
 */
function subjectOf(assertion: ExecutionResultAssertion): string {
  if ('path' in assertion) return assertion.path;
  return 'target' in assertion ? assertion.target : assertion.expected;
}
