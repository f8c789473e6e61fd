/*
 * Shows the one confirmation that the actions' dialog names, or nothing. Discard and push return
 * early, so what falls through is the commit dialog with its message field. Confirming starts the
 * matching action but closes nothing here: useGitActions clears the dialog once the work has
 * succeeded.
 */
import { ArrowCounterClockwiseIcon, CloudArrowUpIcon, GitCommitIcon } from '@phosphor-icons/react';
import { type GitReviewSnapshot, MAX_COMMIT_SUBJECT_CHARS } from '../../../contracts/git.ts';
import { isComposing } from '../../kit/kit.ts';
import { ConfirmDialog } from '../pieces/pieces.ts';
import type { GitActions } from './use-git-actions.ts';

export function GitDialogs({ snapshot, actions }: { snapshot?: GitReviewSnapshot; actions: GitActions }) {
  const { dialog, message } = actions;
  if (!dialog) return null;
  // Busy stands for whichever action is under way, not just the one this dialog confirms.
  const frame = { busy: actions.busy !== undefined, onClose: () => actions.openDialog(undefined) };

  // The paths were fixed when the dialog opened, so the count in the title and the files discarded
  // agree even if the snapshot changes meanwhile.
  if (dialog.kind === 'discard') {
    return (
      <ConfirmDialog
        {...frame}
        title={`丢弃 ${dialog.paths.length} 个文件的未暂存更改？`}
        icon={<ArrowCounterClockwiseIcon className="icon large danger" />}
        action="确认丢弃"
        onConfirm={() => actions.actOnFiles('discard', dialog.paths)}
      >
        已跟踪文件会恢复为暂存区版本；未跟踪的普通文件会被删除。操作前会再次核验整个选择，无法通过 Git
        恢复的未跟踪文件请先备份。
      </ConfirmDialog>
    );
  }
  // The names shown are for reading only: the push request carries just the task id.
  if (dialog.kind === 'push') {
    return (
      <ConfirmDialog
        {...frame}
        title="推送到远程仓库？"
        icon={<CloudArrowUpIcon className="icon large" />}
        className="git-dialog"
        tone="primary"
        action="确认推送"
        onConfirm={actions.push}
      >
        <code>{`${snapshot?.branch} → ${snapshot?.upstream}`}</code>
        <p>这会改变远程仓库状态。Quillfen 仅推送当前分支到已关联的远程分支，不自动创建远程分支或覆盖历史。</p>
      </ConfirmDialog>
    );
  }
  // The message lives in useGitActions, so closing and reopening keeps the draft. Enter commits
  // too, unless an input method is still composing; it bypasses the disabled button, so commit
  // checks for a blank message itself.
  return (
    <ConfirmDialog
      {...frame}
      title="提交已暂存更改"
      icon={<GitCommitIcon className="icon large" />}
      className="git-dialog"
      tone="primary"
      action="创建提交"
      disabled={!message.trim()}
      onConfirm={actions.commit}
    >
      <p>
        Quillfen 将创建单行提交。为避免不可见脚本获得权限，本次提交不会运行仓库
        hooks；如需运行，请先在可见终端中执行并核验。
      </p>
      <input
        className="input"
        data-autofocus
        aria-label="提交说明"
        placeholder="提交说明，例如 feat: add soil analysis workflow"
        maxLength={MAX_COMMIT_SUBJECT_CHARS}
        value={message}
        onChange={(event) => actions.setMessage(event.target.value)}
        onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && actions.commit()}
      />
    </ConfirmDialog>
  );
}
