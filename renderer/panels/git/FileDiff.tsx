/*
 * Loads and shows the diff of one file of a snapshot. The answer is stored with the snapshot and
 * path it was read for, and counts only while both match the props; until then the busy notice
 * shows. This keeps the diff of the previous file from appearing under the new name.
 */
import { useEffect, useMemo, useState } from 'react';
import type { GitDiffResult, GitReviewSnapshot } from '../../../contracts/git.ts';
import { FileName, failureText } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { DiffView, Notice } from '../pieces/pieces.ts';
import { gitRequests } from './git-requests.ts';

const MAX_SHOWN_LINES = 2_500;

interface FileDiffProps {
  taskId: string;
  snapshot: GitReviewSnapshot;
  path: string;
}

function DiffLines({ result: { path, diff } }: { result: GitDiffResult }) {
  // Split stops at the limit. The hint below tolerates a difference of one character: 2500 lines
  // with a final newline lose only that newline, and no line is hidden.
  const shown = useMemo(() => diff.split('\n', MAX_SHOWN_LINES).join('\n'), [diff]);
  return (
    <>
      <div role="region" aria-label={`${path} 差异`}>
        <DiffView diff={shown} />
      </div>
      {diff.length > shown.length + 1 && (
        <p className="hint">{`为保持界面流畅，仅显示前 ${MAX_SHOWN_LINES} 行；AI 审查仍通过工具读取受控差异。`}</p>
      )}
    </>
  );
}

/** Reads anew with each snapshot, since the file may have changed with it. */
export function FileDiff({ taskId, snapshot, path }: FileDiffProps) {
  const { showToast } = useShell();
  const [answer, setAnswer] = useState<Omit<FileDiffProps, 'taskId'> & { result?: GitDiffResult }>();

  useEffect(() => {
    let isWanted = true;
    const { scope, baseRef, commit } = snapshot;
    // Resolves to undefined, so that then() still stores an answer, one without a result, and the
    // busy notice ends after a failure.
    const failed = (error: unknown) => {
      if (isWanted) showToast(failureText(error, '差异读取失败'), 'failure');
      return undefined;
    };
    void gitRequests()
      .readGitDiff({ taskId, scope, path, baseRef, commit })
      .catch(failed)
      .then((result) => isWanted && setAnswer({ snapshot, path, result }));
    return () => {
      // Runs before the next read and on unmount, so a late answer or failure of this read is
      // dropped.
      isWanted = false;
    };
  }, [taskId, snapshot, path, showToast]);

  // Snapshots are compared by identity: a refreshed one counts as new even if its content is
  // equal.
  const current = answer?.snapshot === snapshot && answer.path === path ? answer : undefined;
  return (
    <section className="git-diff">
      <header className="git-heading">
        <strong className="clip" title={path}>
          <FileName name={path} />
        </strong>
        {current?.result?.binary && <span className="sign">Binary</span>}
      </header>
      {!current && <Notice tone="busy">读取差异…</Notice>}
      {current?.result && <DiffLines result={current.result} />}
      {current && !current.result && <p className="hint">选择文件查看 unified diff</p>}
    </section>
  );
}
