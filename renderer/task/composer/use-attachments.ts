/*
 * Brings pasted, dropped and chosen files into a task's attachment list. Paste and drop hand their
 * files to `window.quillfen`, the file chooser asks `requests`, and all three promises run through
 * `takeIn`, which merges the records, shows a notice or the failure, and on success returns the
 * focus to the prompt. Without the bridge, paste and drop add nothing. The last seen list of each
 * task is kept in a ref, so that a late answer is checked against the right task.
 */
import { type ClipboardEvent, type DragEvent, useEffect, useRef, useState } from 'react';
import type { ChosenAttachment } from '../../../contracts/bridge.ts';
import type { AttachmentRecord } from '../../../contracts/task.ts';
import { attachmentLimitNotice, failureText, mergeAttachments } from '../../kit/kit.ts';
import type { ComposerScope } from './composer-scope.ts';

export type AttachmentIntake = ReturnType<typeof useAttachments>;

/** The ways in which files reach the next turn. Each belongs to the task that was shown when it began. */
export function useAttachments({ task, attachments, requests, onAttachments, onToast, focusPrompt }: ComposerScope) {
  const [isDraggedOver, setDraggedOver] = useState(false);
  const lastSeenLists = useRef(new Map<string, AttachmentRecord[]>());
  useEffect(() => void lastSeenLists.current.set(task.id, attachments), [task.id, attachments]);

  const addAttachments = (chosen: readonly ChosenAttachment[], notice?: string) => {
    const records = chosen.map((record) => ({ ...record, id: crypto.randomUUID() }));
    // This merge only decides whether the limit notice is due. The one that counts runs inside the
    // updater, on the list as it is then.
    const { isOverLimit } = mergeAttachments(lastSeenLists.current.get(task.id) ?? [], records);
    onAttachments(task.id, (list) => mergeAttachments(list, records).merged);
    if (isOverLimit) onToast(attachmentLimitNotice, 'failure');
    else if (notice) onToast(notice);
  };

  const takeIn = (request: Promise<ChosenAttachment[]>, fallback: string, notice?: (count: number) => string) =>
    void request.then(
      (chosen) => {
        addAttachments(chosen, chosen.length > 0 ? notice?.(chosen.length) : undefined);
        focusPrompt();
      },
      (error: unknown) => onToast(failureText(error, fallback), 'failure'),
    );

  const paste = (event: ClipboardEvent) => {
    const files = [...event.clipboardData.files];
    // Returning before preventDefault leaves the paste to the browser, which puts any text into
    // the box.
    if (files.length === 0 || holdsPicturedText(event.clipboardData) || !window.quillfen) return;
    event.preventDefault();
    takeIn(window.quillfen.ingestPastedFiles(files), '粘贴附件失败', (count) => `已从剪贴板加入 ${count} 个附件`);
  };

  const onDrop = (event: DragEvent) => {
    setDraggedOver(false);
    const files = [...event.dataTransfer.files];
    // The claim comes first in the condition, since its preventDefault keeps the browser from
    // opening the file even when nothing can be taken in.
    if (!claimFileDrag(event) || files.length === 0 || !window.quillfen) return;
    takeIn(window.quillfen.authorizeDroppedFiles(files), '拖放附件失败', (count) => `已加入 ${count} 个拖放附件`);
  };
  const dropHandlers = {
    onDragEnter: (event: DragEvent) => setDraggedOver(claimFileDrag(event)),
    onDragOver: claimFileDrag,
    onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
      // The event also fires when the pointer passes onto a child of the element; the highlight
      // goes only when the new target lies outside.
      if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDraggedOver(false);
    },
    onDrop,
  };

  return {
    isDraggedOver,
    dropHandlers,
    paste,
    addAttachments,
    chooseFiles: () => takeIn(requests.chooseAttachments(), '添加文件失败'),
  };
}

/**
 * Spreadsheets and word processors add a picture of what was copied. Plain text alone proves nothing, since some systems
 * add the name of a copied file.
 */
function holdsPicturedText(clipboard: DataTransfer): boolean {
  const hasText = ['text/plain', 'text/html'].every((type) => clipboard.getData(type).trim() !== '');
  return hasText && [...clipboard.files].every(({ type }) => type.startsWith('image/'));
}

/** Answers whether the drag carries files. Dragged text is left to the prompt box. */
function claimFileDrag(event: DragEvent): boolean {
  if (!event.dataTransfer.types.includes('Files')) return false;
  // Without this during dragover the browser would refuse the drop.
  event.preventDefault();
  event.dataTransfer.dropEffect = 'copy';
  return true;
}
