/*
 * Draws the library page: a header with layout, search and new-item controls, the tabs, and below
 * them cards, folders or an empty state. useLibrary supplies the index and the favourites; the
 * tab, folder and search text held here go through filterLibrary to give the entries on show.
 * Choosing a folder leads to the "all" tab narrowed to that folder's task, so the same cards serve
 * both cases.
 */
import {
  BooksIcon,
  CaretDownIcon,
  FolderIcon,
  ListBulletsIcon,
  MagnifyingGlassIcon,
  NotePencilIcon,
  PaperclipIcon,
  SquaresFourIcon,
} from '@phosphor-icons/react';
import { useDeferredValue, useState } from 'react';
import { EmptyState, IconButton, Menu, measureBox, placeBelow, TextButton } from '../../kit/kit.ts';
import { useShell } from '../shell-context.ts';
import { LibraryCards, type LibraryLayout } from './LibraryCards.tsx';
import { filterLibrary, type LibraryFolder, type LibraryTab, libraryFolders } from './library-index.ts';
import { useLibrary } from './use-library.ts';

const tabs: { id: LibraryTab; label: string }[] = [
  { id: 'recent', label: '推荐' },
  { id: 'favorites', label: '收藏' },
  { id: 'folders', label: '文件夹' },
  { id: 'images', label: '图像' },
  { id: 'all', label: '全部' },
];

/**
 * "as const" keeps the ids as literals, so setLayout accepts them as a LibraryLayout.
 */
const layouts = [
  { id: 'grid', label: '网格视图', Sign: SquaresFourIcon },
  { id: 'list', label: '列表视图', Sign: ListBulletsIcon },
] as const;

/**
 * Tabs without a title here fall back to the general one; a search without matches takes
 * precedence over both.
 */
const emptyTitles: Partial<Record<LibraryTab, string>> = { favorites: '还没有收藏的文件', images: '还没有图像' };

function NewMenu() {
  const shell = useShell();
  // The pressed button doubles as the open flag: while it is set the menu shows, placed below the
  // button's measured box. A second press clears it.
  const [opener, setOpener] = useState<HTMLElement>();
  return (
    <>
      <TextButton
        className="large"
        aria-haspopup="menu"
        ariaExpanded={Boolean(opener)}
        onClick={(event) => setOpener(opener ? undefined : event.currentTarget)}
      >
        新建 <CaretDownIcon className="icon caret" />
      </TextButton>
      {opener && (
        <Menu
          label="新建"
          entries={[
            { label: '添加文件到当前任务', icon: <PaperclipIcon />, run: () => void shell.addFilesToCurrentTask() },
            { label: '新建任务', icon: <NotePencilIcon />, run: () => void shell.newTaskCommand() },
          ]}
          place={placeBelow(measureBox(opener))}
          opener={opener}
          onClose={() => setOpener(undefined)}
        />
      )}
    </>
  );
}

/**
 * Hands back the whole folder, because the page needs its title for the filter button as well as
 * its task id for the filter.
 */
function Folders({ folders, onChoose }: { folders: LibraryFolder[]; onChoose: (folder: LibraryFolder) => void }) {
  if (folders.length === 0)
    return <EmptyState icon={FolderIcon} title="还没有文件夹" text="任务的附件和成果会按任务归档在这里。" />;
  return (
    <div className="library-folders">
      {folders.map((folder) => (
        <button
          key={folder.taskId}
          type="button"
          className="row tall"
          title={folder.taskTitle}
          onClick={() => onChoose(folder)}
        >
          <FolderIcon className="icon file" weight="duotone" />
          <span className="label">
            {folder.taskTitle}
            <small>{folder.count} 个文件</small>
          </span>
        </button>
      ))}
    </div>
  );
}

export function LibraryPage() {
  const { index, favorites, toggleFavorite } = useLibrary();
  // Tab and folder share one state so that no folder outlives a change of tab. From { tab: 'all',
  // folder }, a press on 图像 sets { tab: 'images' }, and images from every listed task show again.
  const [{ tab, folder }, setPlace] = useState<{ tab: LibraryTab; folder?: LibraryFolder }>({ tab: 'recent' });
  const [layout, setLayout] = useState<LibraryLayout>('grid');
  const [typed, setTyped] = useState('');
  // The input shows typed at once, while the list may lag behind with the deferred value, so a
  // long list doesn't hold up typing. The filter and the empty title both read search, which keeps
  // them in step.
  const search = useDeferredValue(typed);
  // Without a folder the task id is undefined, and the filter then lets entries of every task
  // through.
  const entries = filterLibrary(index, { tab, favorites, folderTaskId: folder?.taskId, search });

  return (
    <section className="library" aria-label="资料库">
      <header>
        <h1>资料库</h1>
        {layouts.map(({ id, label, Sign }) => (
          <IconButton
            key={id}
            label={label}
            active={layout === id}
            aria-pressed={layout === id}
            onClick={() => setLayout(id)}
          >
            <Sign />
          </IconButton>
        ))}
        <label className="search">
          <MagnifyingGlassIcon />
          <input
            className="input"
            placeholder="搜索资料库"
            aria-label="搜索资料库"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        </label>
        <NewMenu />
      </header>
      <nav className="tabs" aria-label="资料库分类">
        {tabs.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            className="tab"
            aria-current={tab === id ? 'page' : undefined}
            onClick={() => setPlace({ tab: id })}
          >
            {label}
          </button>
        ))}
      </nav>
      {folder && (
        <TextButton className="folder-filter" onClick={() => setPlace({ tab })}>
          <FolderIcon />
          <span className="clip">{folder.taskTitle}</span>×
        </TextButton>
      )}
      {tab === 'folders' ? (
        <Folders folders={libraryFolders(index)} onChoose={(chosen) => setPlace({ tab: 'all', folder: chosen })} />
      ) : entries.length > 0 ? (
        <LibraryCards entries={entries} layout={layout} favorites={favorites} onFavorite={toggleFavorite} />
      ) : (
        <EmptyState
          icon={BooksIcon}
          title={search ? '没有找到匹配文件' : (emptyTitles[tab] ?? '资料库还是空的')}
          text="任务中收到的附件和生成的成果会自动汇总到这里。"
        />
      )}
    </section>
  );
}
