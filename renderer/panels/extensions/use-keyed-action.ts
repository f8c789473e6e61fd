import { useState } from 'react';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { McpServerSummary } from '../../../contracts/extensions.ts';
import { useAction } from '../pieces/pieces.ts';

/** Requests whose failure is shown in place, each under the key of what it works on. Without main they do nothing. */
export function useKeyedAction() {
  const { error, run, clearError } = useAction();
  const [busyKeys, setBusyKeys] = useState<string[]>([]);

  const act = (key: string, fallback: string, work: (bridge: DesktopBridge) => Promise<void>): void => {
    const bridge = window.quillfen;
    if (!bridge) return;
    setBusyKeys((keys) => [...keys, key]);
    void run(fallback, () => work(bridge).finally(() => setBusyKeys((keys) => keys.filter((busy) => busy !== key))));
  };
  return { busyKeys, error, act, clearError };
}

/** A server that was saved but can't be connected is no failed request, yet the user has to hear of it. */
export function demandConnected({ status, error }: McpServerSummary, lead: string, advice: string): void {
  if (status === 'failed') throw new Error(`${lead}：${error || advice}`);
}
