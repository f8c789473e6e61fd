// The services as the built-in tools get them: bound to what the attempt has seen at the moment of each call.

import { resolve } from 'node:path';
import { markNothingDone, nothingDoneError } from '../../../contracts/errors.ts';
import type { TaskControl, TaskControlInput } from '../../../contracts/task.ts';
import { type ApprovalDraft, classifyBuiltInTool } from '../../../contracts/tools.ts';
import { distinct } from '../../../contracts/values.ts';
import { contentDerivedApprovalRequest } from '../../guards/untrusted-content-boundary.ts';
import {
  prepareVerifiedTaskControlUpdate,
  synchronizeVerifiedTaskTransitionState,
} from '../../guards/verified-task-state.ts';
import type { AgentToolServices } from '../../tools/agent-tools.ts';
import type { Attempt } from './attempt.ts';

export function runServices(attempt: Attempt): AgentToolServices {
  const { services, prepared, budget } = attempt.run;
  const { updateTaskControl, requestUserInput } = services;
  return {
    ...services,
    authorizedAttachments: prepared.authorizedAttachments,
    authorizedAttachmentPaths: prepared.authorizedAttachments.map(({ path }) => resolve(prepared.workspacePath, path)),
    requestApproval: (draft, signal) => requestApprovalWithContentBoundary(attempt, draft, signal),
    updateTaskControl:
      updateTaskControl &&
      (async (input) => {
        const written = await updateTaskControl(verifiedTaskControl(attempt, input));
        rememberStartedSteps(attempt, written);
        return written;
      }),
    // A question card has no time limit, so the run's clock stands while it is open.
    requestUserInput:
      requestUserInput && ((draft, signal) => budget.withClockStopped(() => requestUserInput(draft, signal))),
  };
}

/** Full access spares the user the question only until the run has read something that could have prompted it. */
async function requestApprovalWithContentBoundary(
  attempt: Attempt,
  draft: ApprovalDraft,
  signal?: AbortSignal,
): Promise<boolean> {
  const { prepared, services } = attempt.run;
  const sawUntrustedContent = attempt.untrustedContentState.observations > 0;
  const hasFullAccess = prepared.autonomyMode === 'full-access' && prepared.interactionMode !== 'plan';
  if (hasFullAccess && !sawUntrustedContent) return true;
  if (!services.requestApproval) return false;
  return services.requestApproval(sawUntrustedContent ? withContentWarning(attempt, draft) : draft, signal);
}

function withContentWarning({ tools, untrustedContentState }: Attempt, draft: ApprovalDraft): ApprovalDraft {
  const access = tools.builtInNames.has(draft.toolName) ? classifyBuiltInTool(draft.toolName) : 'external';
  const warning = contentDerivedApprovalRequest({
    call: { id: 'content-boundary-approval', name: draft.toolName, arguments: JSON.stringify(draft.arguments) },
    arguments: draft.arguments,
    state: untrustedContentState,
    access: access === 'internal-write' ? 'collaboration' : access,
  });
  return {
    ...draft,
    description: `${draft.description}\n\n${warning.description}`,
    riskLevel: warning.riskLevel,
    riskReasons: distinct([...(draft.riskReasons ?? []), ...(warning.riskReasons ?? [])]),
    sourceLabel: warning.sourceLabel,
  };
}

function verifiedTaskControl(attempt: Attempt, input: TaskControlInput): TaskControlInput {
  const { store, prepared } = attempt.run;
  const task = store.getTask(prepared.taskId);
  if (!task) throw nothingDoneError('任务不存在。');
  const { executionEvidence, taskTransitionState } = attempt;
  const current = { goal: task.goal, plan: task.plan };
  try {
    return prepareVerifiedTaskControlUpdate(current, input, executionEvidence, prepared.runId, taskTransitionState);
  } catch (refusal) {
    throw markNothingDone(refusal);
  }
}

function rememberStartedSteps({ taskTransitionState, executionEvidence }: Attempt, written: TaskControl): void {
  synchronizeVerifiedTaskTransitionState(taskTransitionState, written.plan, executionEvidence.version);
}
