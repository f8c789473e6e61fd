/*
 * Draws one changed file as a row: a button that selects it, showing status, path and line counts,
 * and next to it the quick actions of the scope. The row passes its own path to onSelect and
 * onAction, so the same two callbacks serve the whole list. They have to stay the same between
 * renders, or the memo has no effect.
 */
import { ArrowCounterClockwiseIcon, type Icon, MinusIcon, PlusIcon } from '@phosphor-icons/react';
import { memo } from 'react';
import type { GitFileStatus, GitReviewFile, GitReviewScope } from '../../../contracts/git.ts';
import { classNames, FileName, IconButton } from '../../kit/kit.ts';
import type { FileAction } from './use-git-actions.ts';

/**
 * A full Record, so a status added to the contract fails the type check until it has a letter
 * here.
 */
const gitStatusLetters: Record<GitFileStatus, string> = {
  added: 'A',
  modified: 'M',
  deleted: 'D',
  renamed: 'R',
  copied: 'C',
  untracked: 'U',
  conflicted: '!',
  'type-changed': 'T',
};

/**
 * Statuses left out, such as modified or renamed, look up as undefined and get no tone.
 */
const statusTones: Partial<Record<GitFileStatus, string>> = {
  added: 'good',
  untracked: 'good',
  deleted: 'danger',
  conflicted: 'danger',
};

/**
 * Branch and commit have no entry, so their rows carry no action buttons.
 */
const quickActions: Partial<Record<GitReviewScope, { action: FileAction; label: string; icon: Icon }[]>> = {
  unstaged: [
    { action: 'stage', label: '暂存文件', icon: PlusIcon },
    { action: 'discard', label: '丢弃未暂存更改', icon: ArrowCounterClockwiseIcon },
  ],
  staged: [{ action: 'unstage', label: '取消暂存', icon: MinusIcon }],
};

interface FileRowProps {
  file: GitReviewFile;
  scope: GitReviewScope;
  selected: boolean;
  disabled: boolean;
  onSelect: (path: string) => void;
  onAction: (action: FileAction, paths: string[]) => void;
}

export const FileRow = memo(({ file, scope, selected, disabled, onSelect, onAction }: FileRowProps) => {
  // Missing line counts are shown as 0, and a binary file shows a label in place of them.
  const { path, oldPath, status, binary, additions = 0, deletions = 0 } = file;
  // For a row that isn't selected, undefined leaves aria-current out, where React would write
  // false as text.
  return (
    <li className="row tall" aria-current={selected || undefined}>
      <button type="button" className="git-file" title={path} onClick={() => onSelect(path)}>
        <code className={classNames('git-status', statusTones[status])}>{gitStatusLetters[status]}</code>
        <span className="clip">
          <FileName name={path} />
        </span>
        <small className="aside clip">
          {oldPath && `${oldPath} → `}
          {binary ? '二进制文件' : `+${additions} −${deletions}`}
        </small>
      </button>
      {quickActions[scope]?.map(({ action, label, icon: Sign }) => (
        <IconButton key={action} label={label} disabled={disabled} onClick={() => onAction(action, [path])}>
          <Sign />
        </IconButton>
      ))}
    </li>
  );
});
