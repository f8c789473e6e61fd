// Joins the run queue to the rest of the shell.

import type { AgentEvent } from '../../../contracts/run.ts';
import { ensureTaskEnvironmentReady } from '../environment-guards.ts';
import type { Services } from '../services.ts';
import type { Shell } from '../shell.ts';
import { gatherRunContext } from './run-context.ts';
import { startNextFollowUp } from './run-launch.ts';
import { RunQueue } from './run-queue.ts';
import { agentToolServices } from './tool-services.ts';

function emitAgentEvent(shell: Shell, event: AgentEvent): void {
  shell.windows.broadcast('agentEvent', event);
}

/** The shell holds the queue, so the queue gets it as a function. */
export function createRunQueue({ store, runJournal }: Services, shell: () => Shell): RunQueue {
  return new RunQueue({
    store,
    runJournal,
    emit: (event) => emitAgentEvent(shell(), event),
    ensureEnvironmentReady: (taskId) => ensureTaskEnvironmentReady(shell(), taskId),
    gatherContext: (run) => gatherRunContext(shell(), run),
    toolServices: (turn, sink, signal) => agentToolServices(shell(), { turn, sink, signal }),
    startNextFollowUp: (taskId) => startNextFollowUp(shell(), taskId),
  });
}
