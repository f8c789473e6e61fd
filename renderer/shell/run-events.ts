import type { AgentEvent } from '../../contracts/run.ts';
import type { Task } from '../../contracts/task.ts';
import type { Basics } from './operations/basics.ts';
import { reopenApprovals } from './state/approval-prompt.ts';

const FLUSH_MS = 12;
/** Notices that promise something of the running turn, and so turn false when it is stopped. */
const RUN_PROMISES = ['当前轮结束后自动发送', '当前模型继续运行'];

/** Streamed text by run and message. */
type TaskDeltas = Map<string, string>;

const deltaKey = (runId: string, messageId: string) => `${runId}:${messageId}`;

/** Every other message keeps its identity, so only the streaming turn is drawn again. */
function appendDeltas(task: Task, deltas: TaskDeltas | undefined): Task {
  const runId = task.activeRunId;
  if (!deltas || !runId) return task;
  const messages = task.messages.map((message) => {
    const text = message.status === 'streaming' && deltas.get(deltaKey(runId, message.id));
    return text ? { ...message, content: message.content + text } : message;
  });
  return messages.some((message, index) => message !== task.messages[index]) ? { ...task, messages } : task;
}

/**
 * Folds run events into the page's tasks. Deltas are applied in batches, and a snapshot waits behind the deltas of its
 * task, so that it never overtakes the text that came before it.
 */
export function createRunEventSync(shell: Basics) {
  const { get, set } = shell.store;
  const pendingDeltas = new Map<string, TaskDeltas>();
  const heldSnapshots = new Map<string, Task>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function applyTask(task: Task): void {
    shell.applyTaskUpdate(task);
    set((state) => reopenApprovals(state, task.id));
  }

  function flushDeltas(): void {
    timer = undefined;
    if (pendingDeltas.size > 0) {
      set(({ tasks }) => ({ tasks: tasks.map((task) => appendDeltas(task, pendingDeltas.get(task.id))) }));
    }
    pendingDeltas.clear();
    for (const task of heldSnapshots.values()) applyTask(task);
    heldSnapshots.clear();
  }

  function bufferDelta({ taskId, runId, messageId, delta }: AgentEvent & { type: 'message-delta' }): void {
    // A held snapshot lacks the text that follows it, and would wipe that text at the flush.
    const held = heldSnapshots.get(taskId);
    const key = deltaKey(runId, messageId);
    if (held) heldSnapshots.set(taskId, appendDeltas(held, new Map([[key, delta]])));
    const deltas = pendingDeltas.get(taskId) ?? new Map<string, string>();
    pendingDeltas.set(taskId, deltas.set(key, (deltas.get(key) ?? '') + delta));
    timer ??= setTimeout(flushDeltas, FLUSH_MS);
  }

  return {
    fold: (event: AgentEvent): void => {
      if (event.type === 'message-delta') return bufferDelta(event);
      if (event.type !== 'snapshot') {
        pendingDeltas.delete(event.taskId);
        heldSnapshots.delete(event.taskId);
      }
      if (pendingDeltas.has(event.taskId)) heldSnapshots.set(event.taskId, event.task);
      else applyTask(event.task);

      if (event.type === 'failed') shell.showToast(event.message, 'failure');
      if (event.type === 'cancelled' && RUN_PROMISES.some((words) => get().toast?.text.includes(words)))
        shell.clearToast();
    },
    stop: (): void => {
      clearTimeout(timer);
      timer = undefined;
      pendingDeltas.clear();
      heldSnapshots.clear();
    },
  };
}
