/*
 * Joins the Git state of a task with the actions on it, and draws summary, scope choice, body and
 * dialogs from the two. The inspection from useGitSnapshot is also handed to useGitActions, which
 * replaces or reloads the snapshot after its work, so the hooks have to be called in this order.
 * The body then shows one of four states: reading, no usable repository, an empty scope, or the
 * changed files.
 */
import { ArrowsClockwiseIcon, CheckCircleIcon, GitBranchIcon } from '@phosphor-icons/react';
import type { GitReviewSnapshot } from '../../../contracts/git.ts';
import type { Task } from '../../../contracts/task.ts';
import { EmptyState, IconButton, isRunning, Spinner, TextButton } from '../../kit/kit.ts';
import { Notice } from '../pieces/pieces.ts';
import { ChangedFiles } from './ChangedFiles.tsx';
import { GitDialogs } from './GitDialogs.tsx';
import { PushButton } from './PushButton.tsx';
import { ScopeChoice, scopeLabel } from './ScopeChoice.tsx';
import { type GitActions, useGitActions } from './use-git-actions.ts';
import { useGitSnapshot } from './use-git-snapshot.ts';

const SHORT_COMMIT_LENGTH = 9;

function repositoryLine(snapshot: GitReviewSnapshot | undefined): string {
  if (!snapshot?.isRepository) return '绑定任务所在的完整 Git 仓库';
  // An empty hash or upstream gets its fallback as well, hence || and not ??. A hash that starts
  // with 7c1e4b9a52d8 and the upstream origin/main give "7c1e4b9a5 · origin/main".
  return `${snapshot.headCommit?.slice(0, SHORT_COMMIT_LENGTH) || 'HEAD'} · ${snapshot.upstream || '未关联远程分支'}`;
}

interface GitReviewProps {
  task: Task;
  /** Turns to the changes that the agent's tools have recorded. */
  onShowRecords: () => void;
}

function ScopeBody({
  task,
  snapshot,
  actions,
  onShowRecords,
}: GitReviewProps & { snapshot?: GitReviewSnapshot; actions: GitActions }) {
  // The order of the checks matters: a failed reading without files must not get as far as the
  // clean state.
  if (!snapshot) return <Notice tone="busy">正在读取真实 Git 状态</Notice>;
  if (!snapshot.isRepository || snapshot.error) {
    // The default covers a folder that isn't a repository and reported no error; the title then
    // comes from the last fallback.
    const { error = '' } = snapshot;
    // Of several lines, some are a command to copy.
    const isLongError = error.includes('\n');
    // A one-line error is itself the title. A longer one gets a general title and is shown in full
    // in the block below.
    const title = isLongError ? '无法读取 Git 仓库' : error || '当前任务工作区不是 Git 仓库';
    return (
      <EmptyState icon={GitBranchIcon} title={title} text="仍可在“Quillfen 记录”中审核智能体产生的文件事务。">
        {isLongError && <pre className="code">{error}</pre>}
        <TextButton onClick={onShowRecords}>查看 Quillfen 记录</TextButton>
      </EmptyState>
    );
  }
  // ChangedFiles expects at least one file; with none it would ask for the diff of an empty path.
  if (snapshot.files.length === 0) {
    const title = `${scopeLabel(snapshot.scope)}范围干净`;
    return (
      <EmptyState icon={CheckCircleIcon} title={title} text="此范围没有需要查看的文件差异。">
        <PushButton snapshot={snapshot} actions={actions} disabled={isRunning(task) || actions.busy !== undefined} />
      </EmptyState>
    );
  }
  return <ChangedFiles task={task} snapshot={snapshot} actions={actions} />;
}

/** The real state of the repository that holds the task's workspace. */
export function GitReviewPanel({ task, onShowRecords }: GitReviewProps) {
  const inspection = useGitSnapshot(task);
  const actions = useGitActions(task, inspection);
  // The summary and the dialogs draw on answer, the body on snapshot, which shows as still reading
  // while undefined.
  const { answer, snapshot, loading } = inspection;
  const isBusy = actions.busy !== undefined;
  // A review needs files in the snapshot and a task that isn't running. A refresh waits only for
  // loading and for actions, so it can be used during a run.
  return (
    <>
      <header className="summary git-summary">
        <p>
          <strong className="clip">{answer?.branch || 'Git 变更审查'}</strong>
          <span className="aside clip">{repositoryLine(answer)}</span>
        </p>
        <TextButton
          disabled={loading || isBusy || isRunning(task) || !snapshot?.files.length}
          onClick={actions.startReview}
        >
          {actions.busy === 'review' && <Spinner />}
          AI 只读审查
        </TextButton>
        <IconButton label="刷新 Git 状态" disabled={loading || isBusy} onClick={() => inspection.load()}>
          {loading ? <Spinner /> : <ArrowsClockwiseIcon />}
        </IconButton>
      </header>
      <ScopeChoice inspection={inspection} disabled={isBusy} />
      <ScopeBody task={task} snapshot={snapshot} actions={actions} onShowRecords={onShowRecords} />
      <GitDialogs snapshot={answer} actions={actions} />
    </>
  );
}
