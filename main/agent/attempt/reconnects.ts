// Repeats what a service failed to answer, and shows the user that it does.

import { randomUUID } from 'node:crypto';
import { ProviderRequestError, waitForReconnect } from '../../providers/providers.ts';
import { addActivity, type Run, updateActivity } from '../run.ts';

const RECONNECT_WAITS_MS = [800, 1_600];

interface ReconnectOptions {
  canTryAgain?: (error: unknown) => boolean;
  /** Another provider takes over when this one doesn't recover. */
  backupFollows?: boolean;
}

export function isTransientFailure({ signal }: Run, error: unknown): boolean {
  return error instanceof ProviderRequestError && error.retryable && !signal.aborted;
}

export async function withReconnects<Answer>(
  run: Run,
  providerName: string,
  request: () => Promise<Answer>,
  { canTryAgain = (error) => isTransientFailure(run, error), backupFollows = false }: ReconnectOptions = {},
): Promise<Answer> {
  const row = reconnectRow(run, providerName);
  for (let reconnects = 0; ; reconnects++) {
    try {
      const answer = await request();
      if (reconnects > 0) await row.recovered();
      return answer;
    } catch (error) {
      if (!canTryAgain(error)) throw error;
      const waitMs = RECONNECT_WAITS_MS[reconnects];
      if (waitMs === undefined) {
        await row.gaveUp(backupFollows);
        throw error;
      }
      await row.reconnecting(reconnects + 1);
      await waitForReconnect(waitMs, run.signal);
    }
  }
}

/** The one activity that follows all reconnects to a provider. */
function reconnectRow(run: Run, name: string) {
  const id = randomUUID();
  const maximum = RECONNECT_WAITS_MS.length;
  return {
    reconnecting(count: number) {
      const label = `正在重新连接 ${count}/${maximum}`;
      if (count > 1) return updateActivity(run, id, (activity) => Object.assign(activity, { label }));
      const detail = `${name} 的连接暂时中断，Quillfen 会自动重试，不会立即终止任务。`;
      return addActivity(run, { id, label, detail, status: 'running' });
    },
    recovered: () =>
      updateActivity(run, id, (activity) => {
        activity.label = '网络连接已恢复';
        activity.detail = `${name} 已恢复连接，任务继续运行。`;
        activity.status = 'completed';
      }),
    gaveUp: (backupFollows: boolean) =>
      updateActivity(run, id, (activity) => {
        const next = backupFollows ? '正在尝试已配置的备用模型。' : '可在网络恢复后重新运行。';
        activity.label = '自动重连未恢复';
        activity.detail = `${name} 在 ${maximum} 次自动重连后仍未恢复。${next}`;
        activity.status = 'failed';
      }),
  };
}
