/*
 * Tracks files dragged over an element and hands the dropped ones to the shell. The caller spreads
 * `handlers` on the element and uses `folderOver` to show that a drop is possible.
 */
import { type DragEvent, useState } from 'react';
import { useShell } from '../shell-context.ts';

const carriesFiles = (event: DragEvent) => event.dataTransfer.types.includes('Files');

/** Folders dragged in from the operating system become projects. */
export function useFolderDrop() {
  const shell = useShell();
  // Every nested element raises its own enter and leave.
  const [depth, setDepth] = useState(0);
  const handlers = {
    onDragEnter: (event: DragEvent) => {
      if (carriesFiles(event)) setDepth((entered) => entered + 1);
    },
    onDragLeave: (event: DragEvent) => {
      if (carriesFiles(event)) setDepth((entered) => Math.max(0, entered - 1));
    },
    onDragOver: (event: DragEvent) => {
      if (!carriesFiles(event)) return;
      // Without this the browser refuses the drop, and `onDrop` never fires.
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
    },
    onDrop: (event: DragEvent) => {
      if (!carriesFiles(event)) return;
      event.preventDefault();
      // A drop raises no leave events, so the count has to be cleared here.
      setDepth(0);
      void shell.dropProjectFolders([...event.dataTransfer.files]);
    },
  };
  return { folderOver: depth > 0, handlers };
}
