// The queue lives in the main process: each action asks for a change and shows the stored result.

import type { Task } from '../../../contracts/task.ts';
import { isSameList } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';
import { mergeFollowUpOrder, visiblePending } from './follow-up-order.ts';

const UPDATE_FAILED = '待发送队列更新失败';

/**
 * A task without the field counts as enabled; only an explicit false turns the queue off.
 */
export function isQueueEnabled(task: Task): boolean {
  return task.followUpQueueEnabled !== false;
}

export type FollowUpActions = ReturnType<typeof followUpActions>;

export function followUpActions({ task, requests, send, isBusy, onTask, onToast }: ComposerScope) {
  const taskId = task.id;
  // The stored task is shown before the notice appears, and a failed request skips both. The
  // fallback text goes to send together with the work.
  const applyFollowUpAction = (request: () => Promise<Task>, notice?: string, fallback = UPDATE_FAILED) =>
    send(fallback, async () => {
      onTask(await request());
      if (notice) onToast(notice);
    });

  return {
    steerFollowUp: (messageId: string) =>
      applyFollowUpAction(
        () => requests.steerRun({ taskId, messageId }),
        '已发送到当前运行；将在下一个模型/工具边界调整方向',
        '调整方向失败',
      ),

    start: (messageId: string) =>
      applyFollowUpAction(() => requests.startNextFollowUp(taskId, messageId), '已继续发送调整方向'),

    remove: (messageId: string) =>
      applyFollowUpAction(() => requests.deleteFollowUp({ taskId, messageId }), '待发送消息已撤回'),

    update: (messageId: string, prompt: string, onSaved: () => void) =>
      applyFollowUpAction(async () => {
        // onSaved runs only once the update has succeeded, and before the new task is shown. After
        // a failure it is not called, so the caller can keep the edited text.
        const updated = await requests.updateFollowUp({ taskId, messageId, prompt });
        onSaved();
        return updated;
      }, '待发送消息已更新'),

    toggleQueue: () => {
      // The request and its notice both use this one value, so they cannot disagree.
      const enabled = !isQueueEnabled(task);
      const notice = enabled ? '已启用队列模式' : '已关闭自动发送，待发送消息仍然保留';
      applyFollowUpAction(() => requests.setFollowUpQueueEnabled({ taskId, enabled }), notice);
    },

    // Swaps the message with its visible neighbour: for a, b, c, moving b by -1 gives b, a, c. At
    // either end the neighbour is undefined and nothing is sent. An unknown id needs its own
    // check, since -1 + 1 would point at the first message.
    move: (messageId: string, delta: -1 | 1) => {
      const order = visiblePending(task).map(({ id }) => id);
      const from = order.indexOf(messageId);
      const neighbour = order[from + delta];
      if (from < 0 || !neighbour) return;
      const messageIds = mergeFollowUpOrder(task, order.with(from, neighbour).with(from + delta, messageId));
      applyFollowUpAction(() => requests.reorderFollowUps({ taskId, messageIds }));
    },

    /** `onSettled` comes when the stored order is the one to show again. */
    reorder: (order: readonly string[], onSettled: () => void) => {
      // The caller's order covers visible messages only; the merge puts the steering messages back
      // in their places.
      const messageIds = mergeFollowUpOrder(task, order);
      // Nothing is sent while busy or for an unchanged order, but onSettled must still be called,
      // or the caller would go on showing its temporary order.
      if (isBusy || isSameList(messageIds, task.pendingMessages?.map(({ id }) => id) ?? [])) return onSettled();
      send('待发送消息排序失败', () =>
        requests.reorderFollowUps({ taskId, messageIds }).then(onTask).finally(onSettled),
      );
    },
  };
}
