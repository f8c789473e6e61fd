/*
 * Shows a task's file changes with their totals, and lets the user keep or take back one or all of
 * them. Both actions pass their ids to `reviewInGroups` and apply the answered task to the shell
 * after each group, so finished groups show even when a later one is refused. Taking back first
 * goes through a dialog, which is open as long as `idsToRevert` is set.
 */
import './changes.css';

import { ArrowCounterClockwiseIcon, GitDiffIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import { type FileChange, MAX_REVIEWED_CHANGES, type Task } from '../../../contracts/task.ts';
import { EmptyState, TextButton, useRequests } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { ConfirmDialog, useWorkspacePaths } from '../pieces/pieces.ts';
import { ChangeEntry } from './ChangeEntry.tsx';
import { isPending, isRevertible, reviewInGroups, reviewRequests } from './change-review.ts';

/** `done` says how many went well before the refusal. */
function refusalText(done: string, count: number, refusal: string): string {
  // When nothing went well, the refusal stands alone instead of following a count of 0.
  return count > 0 ? `${done}，其余未处理：${refusal}` : refusal;
}

const idsOf = (changes: FileChange[]) => changes.map(({ id }) => id);

/** The changes that the agent's tools have recorded on a task, to keep or to take back. */
export function TaskChangesPanel({ task }: { task: Task }) {
  const shell = useShell();
  const paths = useWorkspacePaths(task.id);
  const { isBusy, send } = useRequests(shell.showToast);
  // Holds a single id, so expanding one diff folds the one that was open.
  const [expandedId, setExpandedId] = useState<string>();
  const [idsToRevert, setIdsToRevert] = useState<string[]>();

  const keep = (changeIds: string[]) =>
    send('保留变更失败', async () => {
      // `task` stays as it was at this render. Each group must start from the last answer, because
      // the fallback of `reviewRequests` marks the copy it is given, and starting from `task`
      // would lose the marks of earlier groups.
      let reviewed = task;
      const { leftIds, refusal } = await reviewInGroups(changeIds, '保留变更失败', async (group) => {
        reviewed = await reviewRequests(reviewed).acceptChanges({ taskId: task.id, changeIds: group });
        shell.applyTaskUpdate(reviewed);
        // An acceptance has no refusal to answer. It fails by throwing, which `reviewInGroups`
        // turns into a refusal text.
        return undefined;
      });
      // Of 40 ids with 8 left, 32 were kept.
      const count = changeIds.length - leftIds.length;
      const kept = `已保留 ${count} 项文件变更`;
      // Thrown inside `send`, so that a partial success is reported as a failure, with the count
      // in its text.
      if (refusal) throw new Error(refusalText(kept, count, refusal));
      shell.showToast(kept);
    });
  const revert = (changeIds: string[]) =>
    send('撤销变更失败', async () => {
      let reviewed = task;
      let message = '';
      const { leftIds, refusal } = await reviewInGroups(changeIds, '撤销变更失败', async (group) => {
        const outcome = await reviewRequests(reviewed).revertChanges({ taskId: task.id, changeIds: group });
        reviewed = outcome.task;
        message = outcome.message;
        // Applied even when the group is refused, since the answered task can carry the conflict
        // marks to show.
        shell.applyTaskUpdate(reviewed);
        return outcome.ok ? undefined : message;
      });
      // After a refusal the dialog keeps only the ids not yet taken back, so confirming again does
      // not resend the finished ones. Success closes it.
      setIdsToRevert(refusal ? leftIds : undefined);
      const count = changeIds.length - leftIds.length;
      const reverted = `已撤销 ${count} 项文件变更`;
      if (refusal) throw new Error(refusalText(reverted, count, refusal));
      // `message` comes from the last group alone. For 40 changes it would speak of 8, so the
      // total is shown instead; a single group's message covers everything.
      shell.showToast(changeIds.length > MAX_REVIEWED_CHANGES ? reverted : message);
    });

  const { changes } = task;
  if (changes.length === 0) {
    return (
      <EmptyState
        icon={GitDiffIcon}
        title="还没有记录到文件变更"
        text="通过智能体工具生成或更新成果后，这里会显示可校验、可撤销的文件事务。"
      />
    );
  }
  // Filtering keeps the order of `task.changes`, and `reviewInGroups` relies on getting the oldest
  // first.
  const pendingIds = idsOf(changes.filter(isPending));
  const revertibleIds = idsOf(changes.filter(isRevertible));
  // A change without line counts adds 0.
  const total = (lines: 'additions' | 'deletions') => changes.reduce((sum, change) => sum + (change[lines] ?? 0), 0);
  return (
    <>
      <header className="summary change-summary">
        <p>
          <strong>{changes.length} 项真实文件变更</strong>
          <span className="aside">
            {pendingIds.length} 项待审核 · 文本 <span className="good">+{total('additions')}</span> /{' '}
            <span className="danger">-{total('deletions')}</span>
          </span>
        </p>
        <TextButton disabled={isBusy || pendingIds.length === 0} onClick={() => keep(pendingIds)}>
          全部保留
        </TextButton>
        <TextButton
          className="quiet danger"
          disabled={isBusy || revertibleIds.length === 0}
          onClick={() => setIdsToRevert(revertibleIds)}
        >
          全部撤销
        </TextButton>
      </header>
      <p className="note">撤销前会校验当前 SHA-256。文件若被再次修改，Quillfen 会停止并报告冲突，不会覆盖新内容。</p>
      {changes.map((change) => (
        <ChangeEntry
          key={change.id}
          change={change}
          expanded={change.id === expandedId}
          busy={isBusy}
          onToggle={() => setExpandedId(change.id === expandedId ? undefined : change.id)}
          onOpen={() => paths.open(change.path)}
          onKeep={() => keep([change.id])}
          onRevert={() => setIdsToRevert([change.id])}
        />
      ))}
      {idsToRevert && (
        <ConfirmDialog
          title={`撤销 ${idsToRevert.length} 项文件变更？`}
          icon={<ArrowCounterClockwiseIcon className="icon large danger" />}
          action="校验并撤销"
          busy={isBusy}
          onConfirm={() => revert(idsToRevert)}
          onClose={() => setIdsToRevert(undefined)}
        >
          Quillfen 将恢复生成前的精确文件快照。
          {idsToRevert.length > MAX_REVIEWED_CHANGES
            ? `变更从最新的开始，每 ${MAX_REVIEWED_CHANGES} 项为一组。若某组中有文件在生成后又被修改，该组和更早的变更都不会写入。`
            : '若任何文件在生成后又被修改，本次操作会在写入前整体停止。'}
        </ConfirmDialog>
      )}
    </>
  );
}
