import type { Task } from '../../contracts/task.ts';
import type { VeskStore } from '../store/store.ts';

/** The live record: read it, and change it only through the store. */
export function requireTask(store: VeskStore, taskId: string): Task {
  const task = store.getTask(taskId);
  if (!task) throw new Error('任务不存在。');
  return task;
}

export function taskWorkspace(store: VeskStore, taskId: string): string {
  return requireTask(store, taskId).workspacePath || store.currentWorkspacePath();
}

/** Only an absent or empty task id falls back to the current project. */
export function optionalTaskWorkspace(store: VeskStore, taskId?: string): string {
  return taskId ? taskWorkspace(store, taskId) : store.currentWorkspacePath();
}

/** The content of the task's last answer that isn't blank. */
export function lastAnswer(task: Task): string | undefined {
  return task.messages.findLast(({ role, content }) => role === 'assistant' && content.trim())?.content;
}
