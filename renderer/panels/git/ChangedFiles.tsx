/*
 * Lays out the files of a snapshot beside the diff of one of them, under a toolbar whose buttons
 * depend on the scope. Rows and toolbar both go through requestFileAction with a list of paths.
 * The action buttons are disabled while the task runs or another action is busy, but a file can
 * still be selected then.
 */
import { useState } from 'react';
import type { GitReviewSnapshot } from '../../../contracts/git.ts';
import type { Task } from '../../../contracts/task.ts';
import { isRunning, TextButton, useStableCallback } from '../../kit/kit.ts';
import { useDrawnSlices } from '../pieces/pieces.ts';
import { FileDiff } from './FileDiff.tsx';
import { FileRow } from './FileRow.tsx';
import { PushButton } from './PushButton.tsx';
import { scopeLabel } from './ScopeChoice.tsx';
import type { FileAction, GitActions } from './use-git-actions.ts';

/**
 * Long lists are drawn in steps of this many rows. For 250 files there are 3 slices; once all are
 * drawn the bound is 300, and slice() just ends at the last file.
 */
const ROWS_A_SLICE = 100;

interface ChangedFilesProps {
  task: Task;
  snapshot: GitReviewSnapshot;
  actions: GitActions;
}

function FilesToolbar({ snapshot, actions, disabled }: Omit<ChangedFilesProps, 'task'> & { disabled: boolean }) {
  const { scope, files } = snapshot;
  // Takes the paths from the snapshot and not from the rows, so files whose rows aren't drawn yet
  // are included.
  const onAll = (action: FileAction) => () =>
    actions.requestFileAction(
      action,
      files.map(({ path }) => path),
    );
  // Entries for another scope are false and get filtered out. For branch and commit none is left,
  // and only PushButton may show.
  const buttons = [
    scope === 'unstaged' && { label: '全部暂存', run: onAll('stage') },
    scope === 'unstaged' && { label: '全部丢弃', className: 'quiet danger', run: onAll('discard') },
    scope === 'staged' && { label: '全部取消暂存', className: 'quiet', run: onAll('unstage') },
    scope === 'staged' && { label: '提交', run: () => actions.openDialog({ kind: 'commit' }) },
  ].filter((button) => button !== false);
  return (
    <header className="git-heading">
      <p>
        <strong>变更文件</strong> <span className="aside">{scopeLabel(scope)}</span>
      </p>
      <div className="git-actions">
        {buttons.map(({ label, className, run }) => (
          <TextButton key={label} className={className} disabled={disabled} onClick={run}>
            {label}
          </TextButton>
        ))}
        <PushButton snapshot={snapshot} actions={actions} disabled={disabled} />
      </div>
    </header>
  );
}

/** The files of a scope that has some, and the diff of the selected one. */
export function ChangedFiles({ task, snapshot, actions }: ChangedFilesProps) {
  const { files, scope } = snapshot;
  const [chosenPath, choosePath] = useState('');
  // The choice is kept as a path, so it survives a new snapshot. Once that path has left the list,
  // as after staging it, the first file is selected; the same holds before any choice.
  const selectedPath = (files.find(({ path }) => path === chosenPath) ?? files[0])?.path ?? '';
  const disabled = isRunning(task) || actions.busy !== undefined;
  // FileRow is memoized, and a callback that changed with each render would have every row drawn
  // again.
  const onAction = useStableCallback(actions.requestFileAction);
  const drawnRows = useDrawnSlices(Math.ceil(files.length / ROWS_A_SLICE)) * ROWS_A_SLICE;
  return (
    <>
      <FilesToolbar snapshot={snapshot} actions={actions} disabled={disabled} />
      <div className="git-changes">
        <ul className="git-files" aria-label="变更文件">
          {files.slice(0, drawnRows).map((file) => (
            <FileRow
              key={file.path}
              file={file}
              scope={scope}
              selected={file.path === selectedPath}
              disabled={disabled}
              onSelect={choosePath}
              onAction={onAction}
            />
          ))}
        </ul>
        <FileDiff taskId={task.id} snapshot={snapshot} path={selectedPath} />
      </div>
    </>
  );
}
