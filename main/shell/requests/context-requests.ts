/*
 * Serves the requests to inspect, compact and restore a task's context. Inspection first loads the
 * project instructions of the task's workspace; restoring clears the stored summary.
 */
import { inspectTaskContext } from '../../agent/agent.ts';
import { compactContext } from '../context-compaction.ts';
import { projectContext } from '../run-host/run-context.ts';
import type { Shell } from '../shell.ts';
import { taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

export function contextRequests(shell: Shell) {
  const { store, contextCompactions } = shell;
  return {
    async inspectTaskContext(_, taskId) {
      const { projectInstructions } = await projectContext(shell, taskWorkspace(store, taskId));
      return inspectTaskContext(store, taskId, projectInstructions);
    },
    restoreFullTaskContext: (_, taskId) => store.setTaskContextSummary(taskId, undefined),

    compactTaskContext: (_, taskId) => compactContext(shell, taskId, 'manual'),
    cancelContextCompaction(_, taskId) {
      contextCompactions.get(taskId)?.abort();
      // Looked up again after the abort, so true means that a compaction is still registered.
      // Without one, nothing is aborted and the answer is false.
      return contextCompactions.has(taskId);
    },
  } satisfies SomeRequests;
}
