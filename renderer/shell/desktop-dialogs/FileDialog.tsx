/*
 * Lets the user browse folders and pick files, a folder or a save location, then sends the chosen
 * paths back over the bridge. Listings come from the desktop through open, which fills the folder,
 * the path field and the entries together. Clicks on entries go through choose, and the current
 * state is reduced on each render to one list of paths. The request's id goes with both listing
 * and answering, and its kind decides what a click and the main button mean.
 */
import { ArrowUpIcon, FileIcon, FolderIcon } from '@phosphor-icons/react';
import { useCallback, useEffect, useState } from 'react';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import { errorMessage } from '../../../contracts/errors.ts';
import type { DialogFolder, PageFileDialog } from '../../../contracts/window.ts';
import { Dialog, IconButton, isComposing, TextButton } from '../../kit/kit.ts';
import './file-dialog.css';

/**
 * Used when the request brings no title of its own.
 */
const DEFAULT_TITLES = { files: '选择文件', file: '选择文件', folder: '选择文件夹', save: '保存文件' };

interface FileDialogProps {
  desktop: DesktopBridge;
  dialog: PageFileDialog;
  onClose: () => void;
}

/** Stands in for the system's file dialog on a desktop that has none. */
export function FileDialog({ desktop, dialog, onClose }: FileDialogProps) {
  const { id, kind } = dialog;
  const [folder, setFolder] = useState<DialogFolder>();
  // Kept apart from the listed folder, so that typing a path changes nothing until Enter opens it.
  const [typedPath, setTypedPath] = useState(dialog.folder);
  const [fileName, setFileName] = useState(dialog.fileName);
  const [selected, setSelected] = useState<string[]>([]);
  const [failure, setFailure] = useState('');

  // Memoized because the effect below depends on it: a new function on each render would list the
  // starting folder again and undo the user's navigation.
  const open = useCallback(
    (path: string) => {
      // The path field takes the path that the desktop reports, not the one that was asked for.
      // The selection is cleared, since its paths belong to the folder being left. A failed
      // listing skips all this, so the previous entries stay usable under the error text.
      const show = (listed: DialogFolder) => {
        setFolder(listed);
        setTypedPath(listed.path);
        setSelected([]);
        setFailure('');
      };
      desktop.listDialogFolder(id, path).then(show, (error: unknown) => setFailure(errorMessage(error)));
    },
    [desktop, id],
  );
  useEffect(() => open(dialog.folder), [open, dialog.folder]);

  // An empty list is the answer for a cancelled dialog. The dialog closes whether or not the
  // answer gets through.
  const answer = (paths: string[]) => void desktop.answerFileDialog(id, paths).then(onClose, onClose);
  // A folder is entered, never selected. When saving, a file lends its name to the name field.
  // Otherwise a second click deselects: in files mode, clicking a, b, then a leaves [b], while in
  // file mode clicking a and then b leaves [b].
  const choose = ({ name, path, isFolder }: DialogFolder['entries'][number]) => {
    if (isFolder) open(path);
    else if (kind === 'save') setFileName(name);
    else if (selected.includes(path)) setSelected(selected.filter((other) => other !== path));
    else setSelected(kind === 'files' ? [...selected, path] : [path]);
  };

  const savedName = fileName.trim();
  // Before the first listing arrives or with a blank name there is no path, which keeps the main
  // button disabled. Folder /home/data with the name " plan.md " gives /home/data/plan.md.
  const savedPaths = folder && savedName ? [`${folder.path}/${savedName}`] : [];
  // Folder mode answers with the folder being shown, so the user picks one by opening it.
  const result = { files: selected, file: selected, folder: folder ? [folder.path] : [], save: savedPaths }[kind];
  // Changes the main button's label to warn about overwriting; there is no second question after
  // the click.
  const willReplace = kind === 'save' && folder?.entries.some(({ name }) => name === savedName);
  const footer = (
    <>
      <TextButton className="large" onClick={() => answer([])}>
        取消
      </TextButton>
      <TextButton className="large primary" disabled={result.length === 0} onClick={() => answer(result)}>
        {willReplace ? '替换' : kind === 'save' ? '保存' : '选择'}
      </TextButton>
    </>
  );
  return (
    <Dialog
      className="file-dialog"
      title={dialog.title ?? DEFAULT_TITLES[kind]}
      footer={footer}
      onClose={() => answer([])}
    >
      <div className="place">
        <IconButton label="上一级文件夹" disabled={!folder?.parent} onClick={() => open(folder?.parent ?? '')}>
          <ArrowUpIcon />
        </IconButton>
        <input
          className="input"
          aria-label="文件夹位置"
          aria-invalid={Boolean(failure)}
          value={typedPath}
          onChange={(event) => setTypedPath(event.target.value)}
          onKeyDown={(event) => event.key === 'Enter' && !isComposing(event) && open(typedPath)}
        />
      </div>
      {failure && <p className="hint">{failure}</p>}
      <div className="entries" role="listbox" aria-label="文件夹内容" aria-multiselectable={kind === 'files'}>
        {folder?.entries.map((entry) => (
          <button
            key={entry.path}
            type="button"
            className="row"
            role="option"
            aria-selected={selected.includes(entry.path)}
            onClick={() => choose(entry)}
          >
            {entry.isFolder ? <FolderIcon /> : <FileIcon />}
            <span className="label">{entry.name}</span>
          </button>
        ))}
      </div>
      {kind === 'save' && (
        <label className="field">
          文件名
          <input
            className="input"
            data-autofocus
            value={fileName}
            onChange={(event) => setFileName(event.target.value)}
          />
        </label>
      )}
    </Dialog>
  );
}
