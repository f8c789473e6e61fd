/*
 * Keeps the state of the app's updates and runs the user's update actions. Snapshots come from
 * three sides: events pushed by the main process, the answers to actions, and one read made when
 * the page is shown with nothing reported yet. Pushed events and answers share `reported`, which
 * takes precedence over the read.
 */
import { createContext, useEffect, useState } from 'react';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { UpdateSnapshot } from '../../../contracts/updates.ts';
import { useRequests } from '../../kit/kit.ts';
import { useLoaded } from '../pieces/pieces.ts';

export type UpdateAction = 'check' | 'download' | 'install';

export interface Updates {
  snapshot?: UpdateSnapshot;
  busy: boolean;
  /** Never rejects: a failure shows in the snapshot. */
  runUpdateAction: (action: UpdateAction) => Promise<void>;
}

export const UpdatesContext = createContext<Updates | undefined>(undefined);

const previewSnapshot: UpdateSnapshot = {
  currentVersion: '',
  platform: '',
  packaged: false,
  configured: false,
  ready: false,
  channel: 'latest',
  phase: 'disabled',
  message: '浏览器预览不启用桌面更新。',
  publisherNames: [],
  currentBuildSignature: 'not_checked',
  signatureVerification: 'required',
  metadataDigest: 'SHA-512',
};

const updateRequests: Record<UpdateAction, (bridge: DesktopBridge) => Promise<UpdateSnapshot | true>> = {
  check: (bridge) => bridge.checkForUpdate(),
  download: (bridge) => bridge.downloadUpdate(),
  install: (bridge) => bridge.installUpdate(),
};

/** Follows what the main process pushes from the start, and asks only if `isShown` finds nothing there. */
export function useUpdates(isShown: boolean): Updates {
  const [reported, setReported] = useState<UpdateSnapshot>();
  const [wasShown, setWasShown] = useState(false);
  // Setting state while rendering is allowed here because the condition is false on the next pass.
  // Once set it stays, so hiding the page does not withdraw the read.
  if (isShown && !wasShown) setWasShown(true);
  useEffect(() => window.quillfen?.onUpdateEvent(setReported), []);

  const { value, error, loading } = useLoaded(
    wasShown && !reported ? 'updates' : undefined,
    async () => (await window.quillfen?.inspectUpdate()) ?? previewSnapshot,
    '未知错误',
  );
  // A failed read also becomes a snapshot, so the page has one shape to show.
  const read: UpdateSnapshot | undefined = error
    ? { ...previewSnapshot, phase: 'error', message: '无法读取更新状态。', error }
    : value;

  const { isBusy, run } = useRequests((error) => {
    const failed = { phase: 'error', message: '更新操作未完成。', error } as const;
    // The default applies when nothing was reported: the failure is then laid over the read
    // snapshot. With neither there is nothing to mark, and the state stays undefined.
    setReported((last = read) => last && { ...last, ...failed });
  });
  const runUpdateAction = async (action: UpdateAction) => {
    const bridge = window.quillfen;
    if (!bridge) return;
    await run('未知错误', async () => {
      const answer = await updateRequests[action](bridge);
      // A bare `true` carries no snapshot, so the last one stays.
      if (answer !== true) setReported(answer);
    });
  };
  return { snapshot: reported ?? read, busy: loading || isBusy, runUpdateAction };
}
