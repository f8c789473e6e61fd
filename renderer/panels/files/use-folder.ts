/*
 * Reads one workspace folder at a time for a task: the root on mount, then whichever path
 * loadFolder is given. Path, entries and workspace info are set together from one pair of
 * requests, and an answer that is no longer the latest changes nothing.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { WorkspaceEntry, WorkspaceInfo } from '../../../contracts/workspace.ts';
import { useShell } from '../../shell/shell-context.ts';
import { useLatestRequest } from '../pieces/pieces.ts';
import { workspaceRequests } from './workspace-requests.ts';

export interface Folder {
  path: string;
  entries: WorkspaceEntry[];
  info?: WorkspaceInfo;
}

/** The folder that the files tool lists. Where another can't be read, it stays. */
export function useFolder(taskId: string) {
  const { attempt } = useShell();
  const beginRequest = useLatestRequest();
  const [folder, setFolder] = useState<Folder>({ path: '.', entries: [] });
  const [loading, setLoading] = useState(true);

  const read = (path: string) => {
    const isLatest = beginRequest();
    void attempt('读取工作区失败', async () => {
      const requests = workspaceRequests();
      try {
        // If either request fails, neither result is used, so the path shown never parts from its
        // entries.
        const [info, entries] = await Promise.all([
          requests.getWorkspaceInfo(taskId),
          requests.listWorkspaceFiles(path, taskId),
        ]);
        if (isLatest()) setFolder({ path, entries, info });
      } catch (failure) {
        if (isLatest()) throw failure;
      } finally {
        // A superseded read leaves loading on, because the newer one is still under way and clears
        // it when it ends.
        if (isLatest()) setLoading(false);
      }
    });
  };
  const readRoot = useEffectEvent(() => read('.'));
  useEffect(() => readRoot(), []);

  return {
    folder,
    loading,
    loadFolder: (path: string) => {
      setLoading(true);
      read(path);
    },
  };
}
