/*
 * Shows library entries as a grid or list of cards, each with a preview, its source and task, a
 * date and two tools. LibraryCards turns the list of favourite keys into one boolean per card; a
 * card opens or locates its file through the shell and hands its key to onFavorite to switch the
 * star. Image previews begin as an icon and change to a thumbnail once the window.quillfen bridge
 * has answered with one.
 */
import './library.css';

import { FileIcon, FilePdfIcon, FileTextIcon, FolderOpenIcon, ImageIcon, StarIcon } from '@phosphor-icons/react';
import { memo, useEffect, useRef, useState } from 'react';
import { classNames, FileName, fileManagerLabel, IconButton } from '../../kit/kit.ts';
import { useShell } from '../shell-context.ts';
import type { LibraryEntry } from './library-index.ts';

export type LibraryLayout = 'grid' | 'list';

/**
 * Accepts "notes.md" and a file named just "md", but not "readmd".
 */
const TEXT_DOCUMENT = /(^|\.)(md|txt|docx?|html)$/i;
const dateFormat = new Intl.DateTimeFormat('zh-CN');

export function LibraryFileIcon({ entry: { name, kind } }: { entry: Pick<LibraryEntry, 'name' | 'kind'> }) {
  const Sign =
    kind === 'image'
      ? ImageIcon
      : /(^|\.)pdf$/i.test(name)
        ? FilePdfIcon
        : TEXT_DOCUMENT.test(name)
          ? FileTextIcon
          : FileIcon;
  return <Sign weight="light" />;
}

/** A thumbnail is asked for only once its card comes into view: a library may hold hundreds of rasters. */
function Preview({ entry }: { entry: LibraryEntry }) {
  const { kind, path, taskId } = entry;
  const ref = useRef<HTMLSpanElement>(null);
  const [thumbnail, setThumbnail] = useState<string>();

  useEffect(() => {
    const bridge = window.quillfen;
    if (kind !== 'image' || !bridge || !ref.current) return undefined;
    // An answer may arrive after the card has gone or its entry has changed; the cleanup clears
    // this flag, and show then drops the answer.
    let current = true;
    const show = (address?: string) => current && setThumbnail(address);
    const observer = new IntersectionObserver((sightings) => {
      // An observer also reports right after observe(), even for a card out of view, so a report
      // without an intersection must not count.
      if (!sightings.some(({ isIntersecting }) => isIntersecting)) return;
      observer.disconnect();
      // A failed request calls show without an address, which leaves the icon in place.
      bridge.attachmentThumbnail(path, taskId).then(show, () => show());
    });
    observer.observe(ref.current);
    return () => {
      current = false;
      observer.disconnect();
    };
  }, [kind, path, taskId]);

  return (
    <span ref={ref} className="tile-preview">
      {thumbnail ? <img src={thumbnail} alt="" loading="lazy" draggable={false} /> : <LibraryFileIcon entry={entry} />}
    </span>
  );
}

interface CardProps {
  entry: LibraryEntry;
  favorite: boolean;
  onFavorite: (key: string) => void;
}

/**
 * Since favorite is a plain boolean, switching one star changes the props of that card alone, as
 * long as entry and onFavorite keep their identity.
 */
const LibraryCard = memo(function LibraryCard({ entry, favorite, onFavorite }: CardProps) {
  const shell = useShell();
  // Date.parse gives NaN for text it can't read, and dateFormat.format would throw on that, so the
  // date is then left blank.
  const time = Date.parse(entry.updatedAt);
  const favoriteLabel = favorite ? '取消收藏' : '收藏';
  return (
    <article className="tile">
      <button type="button" title={`${entry.name}\n${entry.path}`} onClick={() => shell.openLibraryEntry(entry, false)}>
        <Preview entry={entry} />
        <b className="clip">
          <FileName name={entry.name} />
        </b>
        <small className="clip">
          {entry.source} · {entry.taskTitle}
        </small>
        <small>{Number.isNaN(time) ? '' : dateFormat.format(time)}</small>
      </button>
      <span className="tile-tools">
        <IconButton
          label={`${favoriteLabel} ${entry.name}`}
          tooltip={favoriteLabel}
          aria-pressed={favorite}
          onClick={() => onFavorite(entry.key)}
        >
          <StarIcon weight={favorite ? 'fill' : 'regular'} />
        </IconButton>
        <IconButton
          label={`定位 ${entry.name}`}
          tooltip={`在${fileManagerLabel}中定位`}
          onClick={() => shell.openLibraryEntry(entry, true)}
        >
          <FolderOpenIcon />
        </IconButton>
      </span>
    </article>
  );
});

interface CardsProps {
  entries: LibraryEntry[];
  layout: LibraryLayout;
  favorites: string[];
  onFavorite: (key: string) => void;
}

export function LibraryCards({ entries, layout, favorites, onFavorite }: CardsProps) {
  return (
    <div className={classNames('tiles', layout === 'list' && 'as-list')}>
      {entries.map((entry) => (
        <LibraryCard key={entry.key} entry={entry} favorite={favorites.includes(entry.key)} onFavorite={onFavorite} />
      ))}
    </div>
  );
}
