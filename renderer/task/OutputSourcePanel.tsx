/*
 * Lists a task's latest outputs, background processes and sources, either in a popover dialog or
 * docked. The outer panel decides only the frame and whether the content is mounted; the inner
 * component derives its three lists from the task on each render and keeps no state. Clicking a
 * row doesn't open that item directly: it calls onTool with the view that belongs to its group.
 * Sources try a thumbnail first and fall back to an icon for their kind.
 */
import { FilePlusIcon, FileTextIcon, FolderOpenIcon, PlusIcon, TerminalWindowIcon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';
import { artifactTypeLabel, attachmentKindLabels } from '../../contracts/file-labels.ts';
import type { ActivityStatus, AttachmentRecord, Task } from '../../contracts/task.ts';
import { classNames, FileKindIcon, FileName, IconButton, listedArtifacts, TextButton, windowSize } from '../kit/kit.ts';
import { artifactStatusLabel } from './conversation/ArtifactBlock.tsx';
import './task.css';
import { useThumbnail } from './use-thumbnail.ts';
import { headerTooltipPlacement } from './WorkspaceViewControls.tsx';

/**
 * These limits count from the end of each list, so what falls out is whatever stands earliest in
 * it.
 */
const MAX_OUTPUTS = 4;
const MAX_PROCESSES = 2;
const MAX_SOURCES = 4;
/** The title bar and the header above the popover, and a margin below it. */
const POPOVER_CLEARANCE_PX = 104;

const processStates: Record<ActivityStatus, string> = {
  running: '运行中',
  failed: '运行失败',
  waiting: '等待中',
  completed: '已完成',
};

interface OutputSourcePanelProps {
  task: Task;
  presentation: 'popover' | 'docked';
  open?: boolean;
  onTool: (view: 'preview' | 'terminal' | 'files') => void;
}

/**
 * A caller that leaves open out gets a visible panel. While closed, the aside stays in the page as
 * hidden but its content is unmounted, so no lists are computed and no thumbnails requested.
 */
export function OutputSourcePanel({ presentation, open = true, ...content }: OutputSourcePanelProps) {
  const isPopover = presentation === 'popover';
  return (
    <aside
      className={classNames('output-panel', isPopover ? 'popover' : 'docked')}
      role={isPopover ? 'dialog' : undefined}
      aria-label="输出与来源"
      hidden={!open}
      style={isPopover ? { maxHeight: windowSize().height - POPOVER_CLEARANCE_PX } : undefined}
    >
      {open && <OutputsAndSources {...content} />}
    </aside>
  );
}

function OutputsAndSources({ task, onTool }: Pick<OutputSourcePanelProps, 'task' | 'onTool'>) {
  // Takes the tail, then turns it round: six listed artifacts 1 to 6 appear as 6, 5, 4, 3. The
  // reverse acts on the copy made by slice, so the task's own data isn't reordered.
  const outputs = listedArtifacts(task).slice(-MAX_OUTPUTS).reverse();
  // Compute and write activities qualify in any status, other kinds only while running. Filtering
  // has to come before the slice, or unrelated activities at the end would use up the two places.
  const processes = task.activities
    .filter(({ kind, status }) => kind === 'compute' || kind === 'write' || status === 'running')
    .slice(-MAX_PROCESSES)
    .reverse();
  const attached = task.messages.flatMap((message) => message.attachments ?? []);
  // The map leaves one row per path, which also keeps the React keys unique. A repeated path keeps
  // its first position but takes its last record: a, b, a gives a with the newer record, then b,
  // and the reverse shows b first.
  const sources = [...new Map(attached.map((file) => [file.path, file])).values()].slice(-MAX_SOURCES).reverse();
  const showOutputs = () => onTool('preview');
  const showFiles = () => onTool('files');
  return (
    <>
      <h3 className="group-title">
        输出内容
        <IconButton
          className="small"
          label="创建文件或站点"
          tooltipPlacement={headerTooltipPlacement}
          onClick={showOutputs}
        >
          <PlusIcon />
        </IconButton>
      </h3>
      {outputs.map((output) => (
        <Entry
          key={output.id}
          name={output.name}
          note={`${artifactStatusLabel(output)} · ${artifactTypeLabel(output)}`}
          onClick={showOutputs}
        >
          <FileTextIcon />
        </Entry>
      ))}
      {outputs.length === 0 && (
        <Entry name="创建文件或站点" onClick={showOutputs}>
          <FilePlusIcon />
        </Entry>
      )}
      {processes.length > 0 && (
        <>
          <hr />
          <h3 className="group-title">后台进程</h3>
        </>
      )}
      {processes.map(({ id, detail, label, status }) => (
        <Entry key={id} name={detail || label} note={processStates[status]} onClick={() => onTool('terminal')}>
          <TerminalWindowIcon />
        </Entry>
      ))}
      <hr />
      <h3 className="group-title">
        来源
        <IconButton
          className="small"
          label="打开项目文件"
          tooltipPlacement={headerTooltipPlacement}
          onClick={showFiles}
        >
          <FolderOpenIcon />
        </IconButton>
      </h3>
      {sources.map((source) => (
        <Entry key={source.path} name={source.name} note={attachmentKindLabels[source.kind]} onClick={showFiles}>
          <OutputSourceThumbnail attachment={source} taskId={task.id} />
        </Entry>
      ))}
      {sources.length === 0 && <p className="note">附件和项目引用会显示在这里</p>}
      <TextButton className="quiet" onClick={showFiles}>
        查看全部
      </TextButton>
    </>
  );
}

/**
 * A missing or empty note leaves out both the second line and the taller row style. The full name
 * is kept as the title for when the label is cut short.
 */
function Entry(props: { name: string; note?: string; children: ReactNode; onClick: () => void }) {
  const { name, note, children, onClick } = props;
  return (
    <button type="button" className={classNames('row', note && 'tall')} title={name} onClick={onClick}>
      {children}
      <span className="label">
        <FileName name={name} />
        {note && <small>{note}</small>}
      </span>
    </button>
  );
}

function OutputSourceThumbnail({ attachment, taskId }: { attachment: AttachmentRecord; taskId: string }) {
  const picture = useThumbnail(attachment, taskId);
  // Covers files without a picture as well as the time before one has arrived.
  if (!picture) return <FileKindIcon kind={attachment.kind} />;
  return <img className="thumbnail" src={picture} alt="" draggable={false} />;
}
