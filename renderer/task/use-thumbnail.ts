import { useEffect, useState } from 'react';
import type { AttachmentRecord } from '../../contracts/task.ts';

export function isVisualAttachment({ kind }: Pick<AttachmentRecord, 'kind'>): boolean {
  return kind === 'image' || kind === 'raster' || kind === 'vector';
}

/** The data address of a visual attachment's small picture, once there is one. */
export function useThumbnail(attachment: Pick<AttachmentRecord, 'path' | 'kind'>, taskId: string): string | undefined {
  const [picture, setPicture] = useState<string>();
  const { path } = attachment;
  const isVisual = isVisualAttachment(attachment);
  useEffect(() => {
    if (!isVisual) return;
    let isCurrent = true;
    window.quillfen?.attachmentThumbnail(path, taskId).then(
      (address) => isCurrent && setPicture(address),
      () => {
        // The icon of the file's kind stands in.
      },
    );
    return () => {
      isCurrent = false;
      setPicture(undefined);
    };
  }, [path, taskId, isVisual]);
  return picture;
}
