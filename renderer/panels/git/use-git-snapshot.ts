/*
 * Loads the Git review snapshot of one task for a chosen scope and holds the selection, the last
 * answer and the loading flag together. It inspects once on mount and again on each `load`. An
 * inspection first takes a ticket from `beginRequest`, and its answer or failure counts only while
 * that ticket is the latest. Whatever counts goes through `show`, which updates all three states
 * at once.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { emptyReviewSnapshot, type GitReviewSnapshot, type GitSelection } from '../../../contracts/git.ts';
import type { Task } from '../../../contracts/task.ts';
import { failureText } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { useLatestRequest } from '../pieces/pieces.ts';
import { gitRequests } from './git-requests.ts';

export type Selection = GitSelection & Pick<GitReviewSnapshot, 'scope'>;
export type GitInspection = ReturnType<typeof useGitSnapshot>;

/** The chosen scope of a task's repository. Only the latest inspection may change what is shown. */
export function useGitSnapshot(task: Task) {
  const shell = useShell();
  const beginRequest = useLatestRequest();
  const [selection, setSelection] = useState<Selection>({ scope: 'unstaged' });
  const [answer, setAnswer] = useState<GitReviewSnapshot>();
  const [loading, setLoading] = useState(true);

  function show(snapshot: GitReviewSnapshot): void {
    setAnswer(snapshot);
    setLoading(false);
    // The scope stays the user's choice; a ref or commit the answer names replaces the chosen one,
    // and one it leaves out is kept.
    setSelection(({ scope, baseRef, commit }) => ({
      scope,
      baseRef: snapshot.baseRef ?? baseRef,
      commit: snapshot.commit ?? commit,
    }));
  }

  function inspect(wanted: Selection): void {
    const isLatest = beginRequest();
    const answered = (snapshot: GitReviewSnapshot) => {
      if (!isLatest()) return;
      show(snapshot);
      if (snapshot.error) shell.showToast(snapshot.error, 'failure');
    };
    const failed = (failure: unknown) => {
      const error = failureText(failure, 'Git 状态读取失败');
      if (isLatest()) show({ ...emptyReviewSnapshot(task.workspacePath, wanted.scope), available: false, error });
    };
    gitRequests()
      .inspectGitReview({ taskId: task.id, ...wanted })
      .then(answered, failed);
  }

  const inspectOnOpening = useEffectEvent(() => inspect(selection));
  useEffect(() => inspectOnOpening(), []);

  return {
    selection,
    loading,
    /** The last answer, which is of another scope while the chosen one loads. */
    answer,
    snapshot: answer?.scope === selection.scope ? answer : undefined,
    load: (changes: Partial<Selection> = {}) => {
      // The merged selection goes to `inspect` directly, because the state set here is readable
      // only after the next render.
      const wanted = { ...selection, ...changes };
      setSelection(wanted);
      setLoading(true);
      inspect(wanted);
    },
    /** For what an action has answered. An inspection that is still on its way is dropped. */
    replace(snapshot: GitReviewSnapshot): void {
      beginRequest();
      show(snapshot);
    },
  };
}
