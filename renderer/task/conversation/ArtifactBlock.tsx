/*
 * Lists a turn's artifacts, with the leading ones in plain view and the related ones inside a
 * fold. The split comes from splitArtifacts, and both groups use the same row component, which
 * differs only in its compact styling. Opening and revealing are passed down as callbacks that
 * receive the artifact's path. The type icon and the status label are exported so that other views
 * can show an artifact the same way.
 */
import {
  ArrowUpRightIcon,
  BooksIcon,
  CaretRightIcon,
  FileIcon,
  FileTextIcon,
  FolderOpenIcon,
  FolderSimpleIcon,
  type Icon,
  ImageIcon,
  MapTrifoldIcon,
  PresentationChartIcon,
  TableIcon,
} from '@phosphor-icons/react';
import { artifactTypeLabel } from '../../../contracts/file-labels.ts';
import type { ArtifactType } from '../../../contracts/task.ts';
import { classNames, FileName, fileManagerLabel, IconButton, type ListedArtifact, TextButton } from '../../kit/kit.ts';
import { splitArtifacts } from './artifact-priority.ts';

/**
 * Typed as a full Record, so a new ArtifactType does not compile until it has an icon here.
 */
const typeIcons: Record<ArtifactType, Icon> = {
  spreadsheet: TableIcon,
  presentation: PresentationChartIcon,
  figure: ImageIcon,
  map: MapTrifoldIcon,
  document: FileTextIcon,
  markdown: FileIcon,
};

export function ArtifactTypeIcon({ type, name = '' }: { type: ArtifactType; name?: string }) {
  // The file extension goes before the type: 'refs.BIB' gets the books icon even as a document,
  // while 'refs.bib.txt' falls through to the icon of its type. Without a name, the type decides.
  const TypeIcon = /\.(?:ris|bib)$/i.test(name) ? BooksIcon : typeIcons[type];
  return <TypeIcon className="icon file" weight="duotone" />;
}

export function artifactStatusLabel({ status, isReverted }: ListedArtifact): string {
  // Reverting outranks the status, so an artifact that is both ready and reverted reads as
  // reverted.
  if (isReverted) return '已撤销';
  // Every status other than 'ready' is worded as a draft.
  return status === 'ready' ? '已就绪' : '草稿';
}

interface ArtifactActions {
  onOpen: (path: string) => void;
  onReveal: (path: string) => void;
}

export function ArtifactBlock({ artifacts, ...actions }: { artifacts: readonly ListedArtifact[] } & ArtifactActions) {
  const { leading, related } = splitArtifacts(artifacts);
  // An empty leading group hides the whole block, related files included, so splitArtifacts
  // decides whether anything appears. The heading counts both groups: 2 leading and 3 related
  // files show 5 there and 3 on the fold.
  if (leading.length === 0) return null;
  return (
    <section className="deliverables">
      <h3>
        任务成果 <span className="aside">{artifacts.length}</span>
      </h3>
      {leading.map((artifact) => (
        <ArtifactRow key={artifact.id} artifact={artifact} {...actions} />
      ))}
      {related.length > 0 && (
        <details className="disclosure">
          <summary className="marked">
            <FolderSimpleIcon />
            <b>相关成果文件</b>
            {`${related.length} 个辅助文件`}
            <CaretRightIcon className="icon caret" />
          </summary>
          {related.map((artifact) => (
            <ArtifactRow key={artifact.id} artifact={artifact} isCompact {...actions} />
          ))}
        </details>
      )}
    </section>
  );
}

function ArtifactRow(props: { artifact: ListedArtifact; isCompact?: boolean } & ArtifactActions) {
  const { artifact, isCompact, onOpen, onReveal } = props;
  return (
    <div className={classNames('deliverable marked', isCompact && 'compact')}>
      <ArtifactTypeIcon type={artifact.type} name={artifact.name} />
      <p>
        <b className="clip" title={artifact.path}>
          <FileName name={artifact.name} />
        </b>
        <small className="clip">{`${artifactTypeLabel(artifact)} · ${artifactStatusLabel(artifact)}　${artifact.path}`}</small>
      </p>
      <TextButton className={classNames(isCompact && 'quiet')} onClick={() => onOpen(artifact.path)}>
        打开
        <ArrowUpRightIcon />
      </TextButton>
      <IconButton label={`在${fileManagerLabel}中定位`} onClick={() => onReveal(artifact.path)}>
        <FolderOpenIcon />
      </IconButton>
    </div>
  );
}
