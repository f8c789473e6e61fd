/*
 * Shows an exported reference file as a card with its name and size, and offers to open it or to
 * locate it in the file manager. Both actions go through the paths of the given task.
 */
import { FileTextIcon, FolderOpenIcon } from '@phosphor-icons/react';
import type { ReferenceExport } from '../../../contracts/research.ts';
import { baseName, FileName, fileManagerLabel, IconButton, TextButton } from '../../kit/kit.ts';
import { useWorkspacePaths } from '../pieces/pieces.ts';

export function ExportCard({
  exported: { relativePath, bytes },
  taskId,
}: {
  /**
   * relativePath serves both actions in full, while the card shows only its last part.
   */
  exported: ReferenceExport;
  taskId: string;
}) {
  const paths = useWorkspacePaths(taskId);
  // The size is always in KB with one decimal: 1,536 bytes read 1.5 KB.
  return (
    <div className="deliverable research-export">
      <FileTextIcon className="icon file" weight="duotone" />
      <p>
        <FileName name={baseName(relativePath)} />
        <small>文献题录 · {(bytes / 1024).toFixed(1)} KB · 已加入任务成果</small>
      </p>
      <TextButton onClick={() => paths.open(relativePath)}>打开</TextButton>
      <IconButton label={`在${fileManagerLabel}中定位`} onClick={() => paths.reveal(relativePath)}>
        <FolderOpenIcon />
      </IconButton>
    </div>
  );
}
