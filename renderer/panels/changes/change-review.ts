import type { DesktopBridge } from '../../../contracts/bridge.ts';
import {
  type ChangeOperation,
  type FileChange,
  MAX_REVIEWED_CHANGES,
  type ReviewStatus,
  type Task,
} from '../../../contracts/task.ts';
import { failureText } from '../../kit/kit.ts';
import { inSlices } from '../pieces/pieces.ts';

export const changeReviewStatusLabels: Record<ReviewStatus, string> = {
  pending: '待审核',
  accepted: '已保留',
  reverted: '已撤销',
  conflict: '存在冲突',
  unavailable: '仅记录',
};

export const changeOperationLabels: Record<ChangeOperation, string> = {
  added: '新增',
  modified: '修改',
  deleted: '删除',
};

export function isPending({ reviewStatus }: FileChange): boolean {
  return reviewStatus === 'pending';
}

/** A change that was kept, or that met a conflict, can still be taken back. */
export function isRevertible({ reversible, reviewStatus }: FileChange): boolean {
  return reversible && reviewStatus !== 'reverted' && reviewStatus !== 'unavailable';
}

/** Taking back a modification leaves the earlier file in its place. */
export function fileExistsNow({ operation, reviewStatus }: FileChange): boolean {
  return operation === 'modified' || (operation === 'deleted') === (reviewStatus === 'reverted');
}

/**
 * Reviews any number of changes, given oldest first. The newest go first, since a file's older changes can be taken back
 * only after its newer ones. `review` answers why a group is refused; nothing follows a refusal. Without one, `leftIds`
 * is empty.
 */
export async function reviewInGroups(
  changeIds: readonly string[],
  fallback: string,
  review: (group: string[]) => Promise<string | undefined>,
): Promise<{ leftIds: string[]; refusal: string }> {
  const groups = inSlices(changeIds.toReversed(), MAX_REVIEWED_CHANGES);
  for (const [index, group] of groups.entries()) {
    const refusal = await review(group).catch((error: unknown) => failureText(error, fallback));
    if (refusal) return { leftIds: groups.slice(index).flat().toReversed(), refusal };
  }
  return { leftIds: [], refusal: '' };
}

/** Without the desktop, a review only changes the page's copy of the task. */
export function reviewRequests(task: Task): Pick<DesktopBridge, 'acceptChanges' | 'revertChanges'> {
  const marked = (ids: string[], reviewStatus: ReviewStatus): Task => ({
    ...task,
    changes: task.changes.map((change) => (ids.includes(change.id) ? { ...change, reviewStatus } : change)),
  });
  return (
    window.quillfen ?? {
      acceptChanges: async ({ changeIds }) => marked(changeIds, 'accepted'),
      revertChanges: async ({ changeIds }) => ({
        ok: true,
        message: `已撤销 ${changeIds.length} 项变更。`,
        task: marked(changeIds, 'reverted'),
      }),
    }
  );
}
