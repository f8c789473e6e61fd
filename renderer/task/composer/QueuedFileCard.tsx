/*
 * Draws one attachment waiting in the composer, with a button to remove it. If a thumbnail is
 * available it fills the card; otherwise the card shows an icon, the file name and a type badge.
 * Removal is left to the caller.
 */
import { FilePdfIcon, FileTextIcon, type Icon, TableIcon, XIcon } from '@phosphor-icons/react';
import type { AttachmentRecord } from '../../../contracts/task.ts';
import { classNames, fileExtension, FileKindIcon, FileName, fileTypeBadge, IconButton } from '../../kit/kit.ts';
import { isVisualAttachment, useThumbnail } from '../use-thumbnail.ts';

/**
 * Searched in order, the first list containing the extension wins.
 */
const iconsByExtension: [extensions: string[], icon: Icon][] = [
  [['pdf'], FilePdfIcon],
  [['xls', 'xlsx', 'csv', 'tsv'], TableIcon],
  [['doc', 'docx', 'txt', 'md', 'rtf'], FileTextIcon],
];

interface QueuedFileCardProps {
  attachment: AttachmentRecord;
  taskId: string;
  onRemove: () => void;
}

export function QueuedFileCard({ attachment, taskId, onRemove }: QueuedFileCardProps) {
  const { name, kind } = attachment;
  const picture = useThumbnail(attachment, taskId);
  // Undefined for extensions not listed, in which case the icon follows the attachment's kind
  // instead.
  const TypeIcon = iconsByExtension.find(([extensions]) => extensions.includes(fileExtension(name)))?.[1];
  const icon = TypeIcon ? <TypeIcon className="icon file" weight="duotone" /> : <FileKindIcon kind={kind} />;
  // The visual class depends on the attachment, not on the picture, so it applies even while there
  // is no thumbnail to show.
  return (
    <li className={classNames('attachment', isVisualAttachment(attachment) && 'visual')} title={name}>
      {picture ? <img src={picture} alt={name} draggable={false} /> : icon}
      {!picture && (
        <span>
          <b>
            <FileName name={name} />
          </b>
          <small>{fileTypeBadge(attachment)}</small>
        </span>
      )}
      <IconButton className="small" label={`移除附件 ${name}`} showTooltip={false} onClick={onRemove}>
        <XIcon />
      </IconButton>
    </li>
  );
}
