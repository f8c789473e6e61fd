/*
 * Draws two kinds of dialog from two sources: file requests pushed over the desktop bridge and
 * kept in local state, and an error box held in the shell's state. Without a bridge no file dialog
 * can appear, but the error box still can.
 */
import { useEffect, useState } from 'react';
import type { PageFileDialog } from '../../../contracts/window.ts';
import { Dialog, TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { FileDialog } from './FileDialog.tsx';

/** The dialogs that main asks the page to draw. */
export function DesktopDialogs() {
  const desktop = window.quillfen;
  // A newer request replaces the current one. Its id is the key of FileDialog, so the path, name
  // and selection of the earlier request are dropped.
  const [fileDialog, setFileDialog] = useState<PageFileDialog>();
  const errorBox = useShellState((state) => state.errorBox);
  const { closeErrorBox } = useShell();
  useEffect(() => desktop?.onFileDialog(setFileDialog), [desktop]);

  return (
    <>
      {desktop && fileDialog && (
        <FileDialog
          key={fileDialog.id}
          desktop={desktop}
          dialog={fileDialog}
          onClose={() => setFileDialog(undefined)}
        />
      )}
      {errorBox && (
        <Dialog
          role="alertdialog"
          title={errorBox.title}
          onClose={closeErrorBox}
          footer={
            <TextButton className="large primary" data-autofocus onClick={closeErrorBox}>
              确定
            </TextButton>
          }
        >
          <p className="plain-text">{errorBox.message}</p>
        </Dialog>
      )}
    </>
  );
}
