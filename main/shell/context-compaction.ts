/*
 * Compacts a task's context with its project's instructions. The controller kept in
 * `contextCompactions` both marks the task as busy and lets others stop the work.
 */
import type { ContextMetrics } from '../../contracts/run.ts';
import type { CompactionRecord, Task } from '../../contracts/task.ts';
import { compactTaskContext } from '../agent/agent.ts';
import { demand } from './demand.ts';
import { projectContext } from './run-host/run-context.ts';
import type { Shell } from './shell.ts';
import { taskWorkspace } from './task-lookup.ts';

/** One at a time for each task, and one that the user can stop, whatever started it. */
export async function compactContext(
  shell: Shell,
  taskId: string,
  trigger: CompactionRecord['trigger'],
): Promise<{ task: Task; metrics: ContextMetrics }> {
  const { store, contextCompactions } = shell;
  // Nothing waits between this check and the `set` below, so two calls can't both pass.
  demand(!contextCompactions.has(taskId), '该任务正在压缩上下文。');
  const controller = new AbortController();
  contextCompactions.set(taskId, controller);
  try {
    // Inside the `try`, so that a failure here also frees the task for another attempt.
    const { projectInstructions } = await projectContext(shell, taskWorkspace(store, taskId));
    return await compactTaskContext(store, taskId, projectInstructions, controller.signal, trigger);
  } finally {
    contextCompactions.delete(taskId);
  }
}
