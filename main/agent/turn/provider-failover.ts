// Tries the ranked providers in turn, each with its reconnects, for as long as nothing could be done twice.

import { randomUUID } from 'node:crypto';
import type { ProviderCandidate } from '../../../contracts/settings.ts';
import { hasVisionCapableAlternative } from '../../providers/model-router.ts';
import { ProviderRequestError, waitForReconnect } from '../../providers/providers.ts';
import type { ProviderAttemptResult } from '../attempt/attempt.ts';
import { isVisionRefusal } from '../attempt/model-request.ts';
import { addActivity, updateActivity } from '../run.ts';
import { fetchProviderWithTools } from '../tool-rounds.ts';
import type { ProviderRoute } from './provider-route.ts';
import type { Turn } from './turn.ts';

const RECONNECT_WAITS_MS = [800, 1_600];

interface Alternatives {
  anyLeft: boolean;
  visionFailoverAvailable: boolean;
}

export async function answerWithFailover(turn: Turn, route: ProviderRoute): Promise<ProviderAttemptResult> {
  const { ranked, requirements } = route;
  const failures: ProviderRequestError[] = [];
  for (const [index, { candidate }] of ranked.entries()) {
    const { provider } = candidate;
    turn.provider = provider;
    const visionFailoverAvailable = requirements.visual === 'required' && hasVisionCapableAlternative(ranked, index);
    if (visionFailoverAvailable && provider.visionTransport === 'none') {
      turn.failedProviders.push(`${provider.name}（仅文本配置）`);
      continue;
    }
    try {
      return await answerWithReconnects(turn, candidate, {
        anyLeft: index < ranked.length - 1,
        visionFailoverAvailable,
      });
    } catch (error) {
      if (error instanceof ProviderRequestError) failures.push(error);
      if (!canTryAgain(turn, error)) throw errorToReport(turn, failures, error);
      turn.failedProviders.push(provider.name);
    }
  }
  throw errorToReport(turn, failures);
}

/**
 * The user chose the first provider, and may never have set up the others. A provider that only handed on the images
 * says nothing about why there is no answer, and one that has begun to work speaks for itself.
 */
function errorToReport({ run }: Turn, failures: ProviderRequestError[], last: unknown = failures.at(-1)): unknown {
  if (run.toolExecuted || run.signal.aborted || !(last instanceof ProviderRequestError)) return last;
  return failures.find((error) => !isVisionRefusal(error)) ?? last;
}

function canTryAgain({ run, answer }: Turn, error: unknown): boolean {
  const isTransient = error instanceof ProviderRequestError && error.retryable;
  return isTransient && !run.toolExecuted && !run.signal.aborted && !answer.text.trim();
}

async function answerWithReconnects(
  turn: Turn,
  candidate: ProviderCandidate,
  { anyLeft, visionFailoverAvailable }: Alternatives,
): Promise<ProviderAttemptResult> {
  const row = reconnectRow(turn, candidate.provider.name);
  for (let reconnects = 0; ; reconnects++) {
    try {
      const result = await fetchProviderWithTools(turn.run, candidate, { visionFailoverAvailable });
      if (reconnects > 0) await row.recovered();
      return result;
    } catch (error) {
      if (!canTryAgain(turn, error) || (visionFailoverAvailable && isVisionRefusal(error))) throw error;
      const waitMs = RECONNECT_WAITS_MS[reconnects];
      if (waitMs === undefined) {
        await row.gaveUp(anyLeft);
        throw error;
      }
      await row.reconnecting(reconnects + 1);
      await waitForReconnect(waitMs, turn.run.signal);
    }
  }
}

/** The one activity that follows all reconnects to a provider. */
function reconnectRow({ run }: Turn, name: string) {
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
