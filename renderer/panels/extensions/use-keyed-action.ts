import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { McpServerSummary } from '../../../contracts/extensions.ts';
import { useRequests } from '../../kit/kit.ts';

/** Requests whose failure is shown in place, each under the key of what it works on. Without main they do nothing. */
export function useKeyedAction() {
  const { busyKeys, error, clearError, run } = useRequests();
  const act = (key: string, fallback: string, work: (bridge: DesktopBridge) => Promise<void>): void => {
    const bridge = window.quillfen;
    if (bridge) void run(fallback, () => work(bridge), key);
  };
  return { busyKeys, error, act, clearError };
}

/** A server that was saved but can't be connected is no failed request, yet the user has to hear of it. */
export function demandConnected({ status, error }: McpServerSummary, lead: string, advice: string): void {
  if (status === 'failed') throw new Error(`${lead}：${error || advice}`);
}
