import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { ChangeOperation, FileChange, ReviewStatus, Task } from '../../../contracts/task.ts';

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
