/*
 * Draws one recorded file change, with the buttons that its review state allows. It keeps no
 * state: the parent decides whether the diff is expanded and whether a request is running, and the
 * predicates of `change-review.ts` decide which buttons appear.
 */
import type { FileChange, ReviewStatus } from '../../../contracts/task.ts';
import { classNames, FileName, TextButton } from '../../kit/kit.ts';
import { DiffView } from '../pieces/pieces.ts';
import {
  changeOperationLabels,
  changeReviewStatusLabels,
  fileExistsNow,
  isPending,
  isRevertible,
} from './change-review.ts';

/**
 * `reverted` and `unavailable` have no tone, so their label gets the plain `sign` class.
 */
const statusTones: Partial<Record<ReviewStatus, string>> = { pending: 'caution', accepted: 'good', conflict: 'danger' };

interface ChangeEntryProps {
  change: FileChange;
  expanded: boolean;
  /**
   * Disables keeping and taking back only; the diff can still be read and the file opened
   * meanwhile.
   */
  busy: boolean;
  onToggle: () => void;
  /**
   * Offered only while the file exists: an added file loses the button once it is taken back, and
   * a deleted one gains it.
   */
  onOpen: () => void;
  onKeep: () => void;
  /**
   * In `TaskChangesPanel` this opens a confirmation, while `onKeep` sends its request at once.
   */
  onRevert: () => void;
}

export function ChangeEntry({ change, expanded, busy, onToggle, onOpen, onKeep, onRevert }: ChangeEntryProps) {
  const { path, operation, summary, reviewStatus, conflictMessage, diff } = change;
  return (
    <article className="change" aria-label={path}>
      <header>
        <strong className="clip" title={path}>
          <FileName name={path} />
        </strong>
        <span className={classNames('sign', statusTones[reviewStatus])}>{changeReviewStatusLabels[reviewStatus]}</span>
      </header>
      <p className="hint">
        {changeOperationLabels[operation]} · {summary}
      </p>
      {conflictMessage && <p className="hint problem">{conflictMessage}</p>}
      {expanded && diff && <DiffView diff={diff} />}
      <footer>
        {diff && (
          <TextButton className="quiet" onClick={onToggle}>
            {expanded ? '收起差异' : '查看差异'}
          </TextButton>
        )}
        {fileExistsNow(change) && (
          <TextButton className="quiet" onClick={onOpen}>
            打开
          </TextButton>
        )}
        <span className="spring" />
        {isRevertible(change) && (
          <TextButton className="quiet danger" disabled={busy} onClick={onRevert}>
            撤销
          </TextButton>
        )}
        {isPending(change) && (
          <TextButton disabled={busy} onClick={onKeep}>
            保留
          </TextButton>
        )}
      </footer>
    </article>
  );
}
