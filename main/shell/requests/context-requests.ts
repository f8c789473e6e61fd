import { compactTaskContext, inspectTaskContext } from '../../agent/agent.ts';
import { projectContext } from '../run-host/run-context.ts';
import type { Shell } from '../shell.ts';
import { taskWorkspace } from '../task-lookup.ts';
import { demand, type SomeRequests } from './handlers.ts';

export function contextRequests(shell: Shell) {
  const { store, contextCompactions } = shell;
  const instructionsOf = async (taskId: string) =>
    (await projectContext(shell, taskWorkspace(store, taskId))).projectInstructions;
  return {
    inspectTaskContext: async (_, taskId) => inspectTaskContext(store, taskId, await instructionsOf(taskId)),
    restoreFullTaskContext: (_, taskId) => store.setTaskContextSummary(taskId, undefined),

    async compactTaskContext(_, taskId) {
      demand(!contextCompactions.has(taskId), '该任务正在压缩上下文。');
      const controller = new AbortController();
      contextCompactions.set(taskId, controller);
      try {
        const { task, metrics } = await compactTaskContext(
          store,
          taskId,
          await instructionsOf(taskId),
          controller.signal,
          'manual',
        );
        return { task, metrics };
      } finally {
        contextCompactions.delete(taskId);
      }
    },
    cancelContextCompaction(_, taskId) {
      contextCompactions.get(taskId)?.abort();
      return contextCompactions.has(taskId);
    },
  } satisfies SomeRequests;
}
