/*
 * Runs what the Git panel can do: file actions, commit, push and the start of a review. Each goes
 * through perform, which hands the work to send, notes which action it is and, on success, shows
 * the notice and clears the dialog. File actions put the snapshot they get back into the
 * inspection, while commit and push have it loaded again. Work that throws skips both the notice
 * and the closing.
 */
import { useState } from 'react';
import { MAX_ACTION_FILES } from '../../../contracts/git.ts';
import type { Task } from '../../../contracts/task.ts';
import { distinct } from '../../../contracts/values.ts';
import { failureText, useRequests } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { inSlices } from '../pieces/pieces.ts';
import { gitRequests } from './git-requests.ts';
import type { GitInspection } from './use-git-snapshot.ts';

/**
 * Ties each action to its request and its notice. The names stay literal through as const, which
 * lets requests be indexed by them, and FileAction follows the keys.
 */
const fileActions = {
  stage: { request: 'stageGitFiles', done: (count: number) => `已暂存 ${count} 个文件` },
  unstage: { request: 'unstageGitFiles', done: (count: number) => `已取消暂存 ${count} 个文件` },
  discard: { request: 'discardGitFiles', done: (count: number) => `已丢弃 ${count} 个未暂存文件` },
} as const;

export type FileAction = keyof typeof fileActions;
export type GitActions = ReturnType<typeof useGitActions>;
type GitAction = FileAction | 'commit' | 'push' | 'review';
type OpenDialog = { kind: 'commit' | 'push' } | { kind: 'discard'; paths: string[] };

/** One action at a time. A dialog closes when its action has succeeded, and stays after a failure. */
export function useGitActions({ id: taskId }: Task, inspection: GitInspection) {
  const shell = useShell();
  const { isBusy, send } = useRequests(shell.showToast);
  const [lastAction, setLastAction] = useState<GitAction>();
  const [dialog, setDialog] = useState<OpenDialog>();
  const [message, setMessage] = useState('');
  const requests = gitRequests(inspection.snapshot);

  /** `work` gives the notice of its success. */
  const perform = (action: GitAction, fallback: string, work: () => Promise<string>) =>
    send(fallback, async () => {
      // Set within the work, so a call that send doesn't run leaves the name of the action under
      // way alone.
      setLastAction(action);
      shell.showToast(await work());
      setDialog(undefined);
    });

  const actOnFiles = (action: FileAction, paths: string[]) =>
    perform(action, 'Git 操作失败', async () => {
      // A group that fails doesn't stop those after it; the errors are gathered and thrown
      // together at the end. Were the limit 100, staging 250 paths would take 3 requests, but
      // discarding them a single one.
      const failures: string[] = [];
      // What is discarded is checked as a whole before the first file goes, so it is never split.
      for (const group of action === 'discard' ? [paths] : inSlices(paths, MAX_ACTION_FILES)) {
        try {
          // Groups go one after another, and each answer replaces the snapshot, so the last
          // successful one stands.
          inspection.replace(await requests[fileActions[action].request]({ taskId, paths: group }));
        } catch (error) {
          failures.push(failureText(error, 'Git 操作失败'));
        }
      }
      // Equal messages are merged: three groups that fail for the same reason give one line.
      if (failures.length > 0) {
        // Part of the choice may have gone through.
        inspection.load();
        throw new Error(distinct(failures).join('\n'));
      }
      return fileActions[action].done(paths.length);
    });

  const commit = () => {
    if (!message.trim()) return;
    perform('commit', '提交失败', async () => {
      const { shortHash } = await requests.commitGitChanges({ taskId, message: message.trim() });
      // Cleared only after the commit has succeeded, so a failed one keeps its text for another
      // try.
      setMessage('');
      inspection.load();
      return `已创建提交 ${shortHash}`;
    });
  };

  const push = () =>
    perform('push', '推送失败', async () => {
      const { branch, upstream } = await requests.pushGitBranch({ taskId });
      inspection.load();
      return `已推送 ${branch} → ${upstream}`;
    });

  const startReview = () =>
    perform('review', '启动审查失败', async () => {
      // Without the bridge nothing is started, and the notice says where a review would run.
      if (!window.quillfen) return '桌面版会以只读工具启动 Git 审查';
      // The review gets the scope and references of the snapshot in view, or those of the
      // selection while there is none.
      const { scope, baseRef, commit } = inspection.snapshot ?? inspection.selection;
      shell.applyTaskUpdate((await window.quillfen.startGitReview({ taskId, scope, baseRef, commit })).task);
      return 'Git 只读审查已加入后台队列';
    });

  // The last action is remembered after it ends, so it counts as busy only while a request is
  // running.
  return {
    busy: isBusy ? lastAction : undefined,
    dialog,
    openDialog: setDialog,
    message,
    setMessage,
    actOnFiles,
    /** A discard asks first. */
    requestFileAction: (action: FileAction, paths: string[]) =>
      action === 'discard' ? setDialog({ kind: 'discard', paths }) : actOnFiles(action, paths),
    commit,
    push,
    startReview,
  };
}
