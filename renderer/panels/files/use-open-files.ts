/*
 * Keeps the previews open in a files tool and which of them is active, through pure helpers that
 * return the next state. Opening or restoring a file goes through read, which also activates it;
 * activating one or a change of run goes through readAgain, which only replaces content. The two
 * have separate latest-request guards, so a refresh doesn't supersede an opening. Title and path
 * of the active file are passed on to the hosting tab once a restore has ended.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { WorkspacePreview } from '../../../contracts/workspace.ts';
import { baseName, failureText } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import type { WorkspaceTab } from '../../shell/state/shell-state.ts';
import { useLatestRequest } from '../pieces/pieces.ts';
import { workspaceRequests } from './workspace-requests.ts';

interface OpenFiles {
  files: WorkspacePreview[];
  /** Empty while the list alone is shown. */
  activePath: string;
}

/** A file that is open already is refreshed in its place. */
function withFile({ files }: OpenFiles, preview: WorkspacePreview): OpenFiles {
  // With a and b open, reading a again keeps the order a, b and activates a; reading c gives a, b,
  // c with c active.
  const index = files.findIndex(({ path }) => path === preview.path);
  return { files: index < 0 ? [...files, preview] : files.with(index, preview), activePath: preview.path };
}

/**
 * What two readings of a file are compared by: the text itself, an image's hash, or the
 * modification time for other kinds.
 */
function contentOf(preview: WorkspacePreview): string {
  if (preview.kind === 'text') return preview.content;
  return preview.kind === 'image' ? preview.sha256 : preview.modifiedAt;
}

/** Takes a newer reading of a file, unless it was closed meanwhile. An unchanged one is not drawn again. */
function withReading(open: OpenFiles, preview: WorkspacePreview): OpenFiles {
  const index = open.files.findIndex(({ path }) => path === preview.path);
  const held = open.files[index];
  // The check for a missing file has to come before with(), since with(-1) would replace the last
  // file. Returning the same object lets React skip the update.
  if (!held || (held.size === preview.size && contentOf(held) === contentOf(preview))) return open;
  return { ...open, files: open.files.with(index, preview) };
}

function withoutFile({ files, activePath }: OpenFiles, closedPath: string): OpenFiles {
  const left = files.filter(({ path }) => path !== closedPath);
  // The index comes from the list before the removal, so in the shorter list it points at the file
  // that followed. Closing b of a, b, c takes index 1 of a, c, which is c; closing c finds nothing
  // at index 2 and falls back to b.
  const neighbour = left[files.findIndex(({ path }) => path === closedPath)] ?? left.at(-1);
  return { files: left, activePath: activePath === closedPath ? (neighbour?.path ?? '') : activePath };
}

/**
 * The files open in one files tool. The tab that hosts it remembers the active one, and has it opened again. A run may
 * rewrite them, so the one in view is read again when `runId` changes.
 */
export function useOpenFiles(taskId: string, tab: WorkspaceTab | undefined, runId: string | undefined) {
  const shell = useShell();
  const beginRequest = useLatestRequest();
  const beginReading = useLatestRequest();
  const [open, setOpen] = useState<OpenFiles>({ files: [], activePath: '' });
  // Held in state because the effect below rewrites the tab's filePath; only the value of the
  // first render is restored, and none without the desktop bridge.
  const [initialPath] = useState(window.quillfen && tab?.filePath);
  const [isRestoring, setRestoring] = useState(Boolean(initialPath));
  const [openingPath, setOpeningPath] = useState(initialPath);
  const active = open.files.find(({ path }) => path === open.activePath);

  const read = (path: string, fallback: string) => {
    const isLatest = beginRequest();
    void shell.attempt(fallback, async () => {
      try {
        const preview = await workspaceRequests().readWorkspaceFile(path, taskId);
        if (isLatest()) setOpen((files) => withFile(files, preview));
      } catch (failure) {
        if (isLatest()) throw failure;
      } finally {
        if (isLatest()) {
          setOpeningPath(undefined);
          setRestoring(false);
        }
      }
    });
  };
  const readAgain = (path = active?.path) => {
    if (!path) return;
    const isLatest = beginReading();
    void shell.attempt('', async () => {
      try {
        const preview = await workspaceRequests().readWorkspaceFile(path, taskId);
        if (isLatest()) setOpen((files) => withReading(files, preview));
      } catch (failure) {
        // The fallback given to attempt is empty here, so the error brings its own text, with the
        // name of the file that kept its old content.
        if (isLatest()) throw new Error(`“${baseName(path)}”未能刷新：${failureText(failure, '预览文件失败')}`);
      }
    });
  };
  // On mount no file is active yet, so this ends without a request.
  const followRun = useEffectEvent(() => readAgain());
  useEffect(() => followRun(), [runId]);

  const restore = useEffectEvent(() => {
    if (initialPath) read(initialPath, '恢复文件预览失败');
  });
  useEffect(() => restore(), []);

  const tabId = tab?.id;
  useEffect(() => {
    // During a restore there is no active file, and merging then would give the tab an undefined
    // path in place of the one being restored.
    if (tabId && !isRestoring) shell.mergeTabDetails(tabId, { title: active?.name, filePath: active?.path });
  }, [shell, tabId, isRestoring, active?.name, active?.path]);

  return {
    files: open.files,
    active,
    openingPath,
    openFile: (path: string) => {
      setOpeningPath(path);
      read(path, '预览文件失败');
    },
    readAgain: () => readAgain(),
    activate: (activePath: string) => {
      // The content already held is shown at once; the new reading replaces it only if it differs.
      setOpen(({ files }) => ({ files, activePath }));
      readAgain(activePath);
    },
    close: (path: string) => setOpen((files) => withoutFile(files, path)),
  };
}
