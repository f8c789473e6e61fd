/*
 * Draws the rows of the file list, either a folder's entries or the hits of a search. Both kinds
 * hand the clicked item to onOpen, mark the active path and show a spinner on the file being
 * opened. What opening means for a file or a folder is left to the caller.
 */
import { CaretRightIcon, FileIcon, FolderIcon, FolderOpenIcon } from '@phosphor-icons/react';
import { MAX_LISTED_ENTRIES, type WorkspaceEntry, type WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { classNames, EmptyState, FileName, fileManagerLabel, formatFileSize, Spinner } from '../../kit/kit.ts';
import { Notice } from '../pieces/pieces.ts';
import { extensionLabel } from '../previews/preview-text.ts';

/**
 * The part that entries and search hits have in common, so one handler serves both lists.
 */
export type Openable = Pick<WorkspaceEntry, 'path' | 'type'>;

interface RowsProps {
  activePath?: string;
  /** The file whose preview is on its way. */
  openingPath?: string;
  onOpen: (entry: Openable) => void;
}

/**
 * The spinner takes the place of the icon while opening. A filled folder means it has children;
 * search rows don't pass isFull, so their folders stay in outline.
 */
function EntryIcon({ type, isOpening, isFull }: Pick<Openable, 'type'> & { isOpening: boolean; isFull?: boolean }) {
  if (isOpening) return <Spinner />;
  return type === 'directory' ? <FolderIcon weight={isFull ? 'fill' : 'regular'} /> : <FileIcon />;
}

/**
 * A file without an extension label is simply called a file, and folders say whether they are
 * empty.
 */
function kindLabel(entry: WorkspaceEntry): string {
  if (entry.type === 'file') return extensionLabel(entry) || '文件';
  return entry.hasChildren ? '文件夹' : '空文件夹';
}

export function FolderRows({
  entries,
  loading,
  activePath,
  openingPath,
  onOpen,
}: RowsProps & { entries: WorkspaceEntry[]; loading: boolean }) {
  // The busy notice appears only when there is nothing to show; entries that are already there
  // stay visible while loading. The check for loading must come first, or a folder still being
  // read would be called empty.
  if (entries.length === 0) {
    if (loading) return <Notice tone="busy">正在读取工作区</Notice>;
    return (
      <EmptyState
        icon={FolderOpenIcon}
        title="这个文件夹是空的"
        text={`可在${fileManagerLabel}中添加资料、数据或成果文件`}
      />
    );
  }
  // The closing note already appears at exactly the limit, because a list of that length may have
  // been cut off. Its figure is written into the text and has to follow MAX_LISTED_ENTRIES by
  // hand.
  return (
    <>
      {entries.map((entry) => (
        <button
          key={entry.path}
          type="button"
          className={classNames('row tall', entry.hidden && 'dimmed')}
          title={entry.name}
          aria-current={entry.path === activePath || undefined}
          onClick={() => onOpen(entry)}
        >
          <EntryIcon type={entry.type} isOpening={entry.path === openingPath} isFull={entry.hasChildren} />
          <span className="label">
            <FileName name={entry.name} />
            <small>{kindLabel(entry)}</small>
          </span>
          {entry.type === 'file' ? (
            <span className="aside">{formatFileSize(entry.size)}</span>
          ) : (
            <CaretRightIcon className="icon caret" />
          )}
        </button>
      ))}
      {entries.length >= MAX_LISTED_ENTRIES && <p className="list-note">最多显示 1,000 项；其余文件请用搜索查找。</p>}
    </>
  );
}

export function SearchRows({
  hits,
  searching,
  activePath,
  openingPath,
  onOpen,
}: RowsProps & { hits: WorkspaceSearchHit[]; searching: boolean }) {
  // One file can be found by name and by content, so the key joins the match kind with the path. A
  // hit with a line number shows it after the name, as in "notes.md:12", and its preview text is
  // preferred to the path.
  return (
    <>
      <p className="group-title" role="status">
        {searching ? '正在搜索…' : `找到 ${hits.length} 个结果`}
      </p>
      {hits.map((hit) => (
        <button
          key={`${hit.matchKind}:${hit.path}`}
          type="button"
          className="row tall"
          title={hit.path}
          aria-current={hit.path === activePath || undefined}
          onClick={() => onOpen(hit)}
        >
          <EntryIcon type={hit.type} isOpening={hit.path === openingPath} />
          <span className="label">
            <FileName name={hit.line ? `${hit.name}:${hit.line}` : hit.name} />
            <small>{hit.preview || hit.path}</small>
          </span>
          <span className="aside">{hit.matchKind === 'content' ? '内容' : '名称'}</span>
        </button>
      ))}
      {!searching && hits.length === 0 && <p className="list-note">没有找到匹配的文件或内容</p>}
    </>
  );
}
