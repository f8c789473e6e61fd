/*
 * Lets the user accept or revert the file changes recorded on a task. Both handlers check the size
 * of the selection and that the task is idle before anything is touched. Accepting only rewrites
 * review fields in the store. Reverting first has change control restore the files, then records
 * the outcome on the live task. A revert that fails on the way is answered with ok false and the
 * reason, while a refused selection rejects the request.
 */
import { errorMessage } from '../../../contracts/errors.ts';
import { type FileChange, isTaskBusy, MAX_REVIEWED_CHANGES, type Task } from '../../../contracts/task.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import { requireTask, taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

const isSelection = (ids: unknown) => Array.isArray(ids) && ids.length >= 1 && ids.length <= MAX_REVIEWED_CHANGES;
/**
 * The result follows the task's order, not that of the ids. Unknown ids drop out silently, so
 * callers have to check what they got.
 */
const selectedChanges = (task: Task, ids: string[]) => task.changes.filter(({ id }) => ids.includes(id));

function recordReview(changes: FileChange[], reviewStatus: 'accepted' | 'reverted'): void {
  const now = new Date().toISOString();
  for (const change of changes) {
    // Spreading in a false value adds nothing, so an accepted change gets no revertedAt.
    Object.assign(change, { reviewStatus, reviewedAt: now }, reviewStatus === 'reverted' && { revertedAt: now });
    delete change.conflictMessage;
  }
}

function revertReferences(task: Task, ids: string[]) {
  const changes = selectedChanges(task, ids);
  // The Set allows for repeated ids: a, a, b counts as 2 and matches two changes found, whereas an
  // unknown id leaves the count short.
  demand(changes.length === new Set(ids).size, '部分文件变更不存在或已被清理。');
  const references = changes.map(({ reversible, transactionId, path, operation, beforeSha256, afterSha256 }) => {
    // One unusable change refuses the whole selection, before any file is touched.
    demand(reversible && transactionId, '所选记录包含旧版或不可恢复的变更。');
    return { transactionId, path, operation, beforeSha256, afterSha256 };
  });
  demand(!changes.some(({ reviewStatus }) => reviewStatus === 'reverted'), '所选记录中包含已撤销的变更。');
  return references;
}

async function revertChanges({ store, changeControl }: Shell, taskId: string, ids: string[]) {
  const references = revertReferences(requireTask(store, taskId), ids);
  try {
    const { paths, alreadyReverted } = await changeControl.revert(taskWorkspace(store, taskId), references);
    // The changes are selected again from the live task, because it may have been updated while
    // the files were being restored.
    const task = await store.updateTask(taskId, (live) => recordReview(selectedChanges(live, ids), 'reverted'));
    const untouched = alreadyReverted.length > 0 ? `；${alreadyReverted.length} 个已处于原始状态` : '';
    return { ok: true, message: `已安全撤销 ${paths.length} 个文件${untouched}。`, task };
  } catch (error) {
    const message = errorMessage(error);
    const task = await store.updateTask(taskId, (live) => {
      for (const change of selectedChanges(live, ids)) {
        // Changes already recorded as reverted keep that status. The others show the conflict
        // until recordReview clears its message.
        if (change.reviewStatus !== 'reverted')
          Object.assign(change, { reviewStatus: 'conflict', conflictMessage: message });
      }
    });
    return { ok: false, message, task };
  }
}

export function changeReviewRequests(shell: Shell) {
  const { store, runs } = shell;
  const isIdle = (taskId: string) => !isTaskBusy(requireTask(store, taskId), runs.runningTasks);
  return {
    acceptChanges(_, { taskId, changeIds }) {
      demand(isSelection(changeIds), '请选择 1–32 项待保留变更。');
      demand(isIdle(taskId), '任务正在后台运行或排队，不能审核文件。');
      return store.updateTask(taskId, (task) => {
        // Changes that were already reviewed are skipped; the request is refused only when nothing
        // pending is left.
        const pending = selectedChanges(task, changeIds).filter(({ reviewStatus }) => reviewStatus === 'pending');
        demand(pending.length > 0, '所选文件没有待保留的变更。');
        recordReview(pending, 'accepted');
      });
    },
    revertChanges(_, { taskId, changeIds }) {
      demand(isSelection(changeIds), '请选择 1–32 项待撤销变更。');
      demand(isIdle(taskId), '任务正在后台运行或排队，不能撤销文件。');
      return revertChanges(shell, taskId, changeIds);
    },
  } satisfies SomeRequests;
}
