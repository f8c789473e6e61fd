/*
 * Puts together the files tool: tabs of opened files, the folder or search list, and a preview of
 * the active file. WorkspaceBrowser reduces the task to a few props, Browser owns the opened
 * files, and FileList and PreviewPane work on that shared state. Clicking a file goes through
 * openFile and comes back as the active preview, while clicking a folder only moves the list.
 * Folder and search state live in FileList, so opening and closing previews leaves them alone.
 */
import './files.css';

import {
  ArrowLeftIcon,
  ArrowsClockwiseIcon,
  FileIcon,
  FolderOpenIcon,
  HardDrivesIcon,
  PlusIcon,
} from '@phosphor-icons/react';
import { memo } from 'react';
import type { WorkspacePreview } from '../../../contracts/workspace.ts';
import { baseName, FileName, fileManagerLabel, formatFileSize, IconButton, TextButton } from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import type { WorkspaceTab } from '../../shell/state/shell-state.ts';
import type { ToolPanelProps } from '../../shell/surfaces.ts';
import { SearchField, TabStrip, useWorkspacePaths } from '../pieces/pieces.ts';
import { FilePreview } from '../previews/FilePreview.tsx';
import { extensionLabel } from '../previews/preview-text.ts';
import { Breadcrumbs } from './Breadcrumbs.tsx';
import { FolderRows, type Openable, SearchRows } from './FileRows.tsx';
import { useFileSearch } from './use-file-search.ts';
import { useFolder } from './use-folder.ts';
import { useOpenFiles } from './use-open-files.ts';

/**
 * Wording handed to the workspace path calls: one text for a failure, one for a page without the
 * desktop.
 */
const openingWorkspace = { failed: '打开任务工作区失败', demo: '桌面版可打开真实任务工作区' };
const revealing = { failed: '无法定位文件', demo: `桌面版可在${fileManagerLabel}中定位文件` };
const openingFile = { failed: '无法打开文件', demo: '桌面版可调用系统关联应用打开此文件' };

interface Place {
  taskId: string;
  workspacePath: string;
  isWorktree: boolean;
}

function FileList({
  taskId,
  workspacePath,
  isWorktree,
  openFiles: { active, openingPath, openFile, readAgain },
}: Place & { openFiles: ReturnType<typeof useOpenFiles> }) {
  // The folder, its search and the path actions are all bound to the same task id, so they concern
  // one workspace.
  const paths = useWorkspacePaths(taskId);
  const { folder, loading, loadFolder } = useFolder(taskId);
  const { query, hits, searching, isSearchMode, changeQuery } = useFileSearch(taskId);
  // Until the folder's info has arrived, the last part of the workspace path serves as the name.
  const name = folder.info?.name ?? baseName(workspacePath);
  // A worktree is marked as such even if it is also a Git repository. Otherwise the result may be
  // false or undefined, and then no badge is drawn.
  const mark = isWorktree ? 'Worktree' : folder.info?.isGitRepository && 'Git';

  // A file opens beside the list and leaves a search as it is. A folder first clears the query,
  // since the list would otherwise stay in search mode and hide the folder just loaded.
  const openWorkspaceEntry = ({ path, type }: Openable) => {
    if (type === 'file') return openFile(path);
    changeQuery('');
    loadFolder(path);
  };
  // Rereads the folder on show and also the opened file, so that list and preview don't drift
  // apart.
  const refresh = () => {
    loadFolder(folder.path);
    readAgain();
  };
  const rows = { activePath: active?.path, openingPath, onOpen: openWorkspaceEntry };

  // The rows' container is keyed by folder path, so entering another folder builds it anew and its
  // scroll position starts at the top. During a search the key stays the same, and changing hits
  // don't rebuild the container.
  return (
    <div className="file-list">
      <header>
        <div className="file-heading">
          <HardDrivesIcon />
          <p>
            <strong className="clip" title={name}>
              {name}
            </strong>
            <small className="clip" title={workspacePath}>
              {mark && <span className="badge">{mark}</span>}
              {workspacePath}
            </small>
          </p>
          <IconButton label="刷新文件" onClick={refresh}>
            <ArrowsClockwiseIcon />
          </IconButton>
          <IconButton label={`在${fileManagerLabel}中打开`} onClick={() => paths.reveal(folder.path, revealing)}>
            <FolderOpenIcon />
          </IconButton>
          <TextButton className="quiet" onClick={() => paths.openWorkspace(openingWorkspace)}>
            打开工作区
          </TextButton>
        </div>
        <SearchField label="搜索文件名和文件内容" value={query} searching={searching} onChange={changeQuery} />
        <small className="binding-note">文件、终端、成果与智能体均绑定此任务环境</small>
      </header>
      {!isSearchMode && <Breadcrumbs rootName={name} path={folder.path} onLoad={loadFolder} />}
      <div
        key={isSearchMode ? '' : folder.path}
        className="file-rows"
        aria-busy={loading || searching || openingPath !== undefined}
      >
        {isSearchMode ? (
          <SearchRows hits={hits} searching={searching} {...rows} />
        ) : (
          <FolderRows entries={folder.entries} loading={loading} {...rows} />
        )}
      </div>
    </div>
  );
}

interface PreviewPaneProps {
  taskId: string;
  preview: WorkspacePreview;
  onBack: () => void;
  onRefresh: () => void;
}

function PreviewPane({ taskId, preview, onBack, onRefresh }: PreviewPaneProps) {
  const paths = useWorkspacePaths(taskId);
  const reveal = () => paths.reveal(preview.path, revealing);
  // A text preview is named by its language, such as "markdown"; other kinds, or a text without a
  // language, use the extension label and finally the plain word for file.
  const kind = (preview.kind === 'text' && preview.language) || extensionLabel(preview) || '文件';
  // The preview's key joins path and modification time. A file that has changed on disk is
  // therefore mounted afresh after a reread, while one with the same time keeps its view state.
  return (
    <section className="preview-pane" aria-label="文件预览">
      <header className="file-heading">
        <IconButton className="without-list" label="返回文件列表" onClick={onBack}>
          <ArrowLeftIcon />
        </IconButton>
        <p>
          <strong className="clip" title={preview.path}>
            <FileName name={preview.name} />
          </strong>
          <small>
            {kind} · {formatFileSize(preview.size)}
          </small>
        </p>
        <IconButton className="without-list" label="刷新文件" onClick={onRefresh}>
          <ArrowsClockwiseIcon />
        </IconButton>
        <IconButton label={`在${fileManagerLabel}中定位`} onClick={reveal}>
          <FolderOpenIcon />
        </IconButton>
      </header>
      <FilePreview
        key={`${preview.path}\n${preview.modifiedAt}`}
        preview={preview}
        onOpen={() => paths.open(preview.path, openingFile)}
        onReveal={reveal}
      />
    </section>
  );
}

/** A run changes its task many times a second; only its beginning and its end concern the files. */
const Browser = memo(({ tab, runId, ...place }: Place & { tab?: WorkspaceTab; runId?: string }) => {
  // Called once here and passed down, so that tabs, list and preview share one set of opened
  // files. A second call in FileList would hold state of its own.
  const openFiles = useOpenFiles(place.taskId, tab, runId);
  const { files, active, activate, close } = openFiles;
  // Tabs are identified by path, because two folders can hold files of the same name. Only the
  // active tab is given a close label. The plus button and the preview's back button both leave
  // the active file through the same activate call.
  return (
    <>
      {files.length > 0 && (
        <div className="file-tabs">
          <TabStrip
            label="已打开文件"
            tabs={files.map(({ name, path }) => ({
              id: path,
              icon: <FileIcon />,
              title: name,
              tooltip: path,
              closeLabel: path === active?.path ? `关闭 ${name}` : undefined,
            }))}
            activeId={active?.path ?? ''}
            onActivate={activate}
            onClose={close}
          />
          <IconButton label="新建文件标签" onClick={() => activate('')}>
            <PlusIcon />
          </IconButton>
        </div>
      )}
      <div className="file-browser">
        <FileList {...place} openFiles={openFiles} />
        {active && (
          <PreviewPane
            taskId={place.taskId}
            preview={active}
            onBack={() => activate('')}
            onRefresh={openFiles.readAgain}
          />
        )}
      </div>
    </>
  );
});

/** The files tool: a task's folder, its search, and previews of what is opened. */
export function WorkspaceBrowser({ task, tab }: ToolPanelProps) {
  // An empty path on the task falls back to the workspace from the settings.
  const workspacePath = useShellState(({ settings }) => task.workspacePath || settings.workspacePath);
  const isWorktree = task.environment.mode === 'worktree';
  // The key discards tabs, folder and search when the workspace changes. Browser gets single
  // values instead of the task object, because memo compares props by identity and a task replaced
  // during a run would make it render each time.
  return (
    <Browser
      key={workspacePath}
      taskId={task.id}
      workspacePath={workspacePath}
      isWorktree={isWorktree}
      runId={task.activeRunId}
      tab={tab}
    />
  );
}
