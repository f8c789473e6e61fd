// Joins the run queue to the rest of the shell.

import type { AgentEvent } from '../../../contracts/run.ts';
import { noteAutomationRunStarted, settleAutomationRun } from '../automations/automation-outcomes.ts';
import type { Services } from '../services.ts';
import type { Shell } from '../shell.ts';
import { unwaited } from '../unwaited.ts';
import { gatherRunContext } from './run-context.ts';
import { ensureTaskFolderReady, startNextFollowUp } from './run-launch.ts';
import { RunQueue } from './run-queue.ts';
import { agentToolServices } from './tool-services.ts';

function emitAgentEvent(shell: Shell, event: AgentEvent): void {
  // Text deltas carry no revision. The other events form one series per run, and anything but a
  // snapshot closes it: a `completed` event goes out with `isLast` true.
  const revision =
    event.type === 'message-delta' ? undefined : { series: event.runId, isLast: event.type !== 'snapshot' };
  shell.windows.broadcast('agentEvent', event, revision);
  // Not awaited, because the queue's event sink returns nothing that a run could wait for.
  unwaited('Failed to settle automation run', settleAutomationRun(shell, event));
}

/** The shell holds the queue, so the queue gets it as a function. */
export function createRunQueue({ store, runJournal }: Services, shell: () => Shell): RunQueue {
  // `store` and `runJournal` are handed over directly, since the queue's constructor already uses
  // the store for its waiters. Calls to `shell()` must stay inside the arrows, so that the shell
  // is asked for only once the queue has work.
  return new RunQueue({
    store,
    runJournal,
    emit: (event) => emitAgentEvent(shell(), event),
    ensureEnvironmentReady: (taskId) => ensureTaskFolderReady(shell(), taskId),
    gatherContext: (run) => gatherRunContext(shell(), run),
    noteStarted: (taskId, run) => noteAutomationRunStarted(shell(), taskId, run),
    toolServices: (turn, sink, signal) => agentToolServices(shell(), { turn, sink, signal }),
    startNextFollowUp: (taskId) => startNextFollowUp(shell(), taskId),
  });
}
