// Tries the ranked providers in turn, each with its reconnects, for as long as nothing could be done twice.

import { hasVisionCapableAlternative } from '../../providers/model-router.ts';
import { ProviderRequestError } from '../../providers/providers.ts';
import type { ProviderAttemptResult } from '../attempt/attempt.ts';
import { isVisionRefusal } from '../attempt/model-request.ts';
import { isTransientFailure, withReconnects } from '../attempt/reconnects.ts';
import { fetchProviderWithTools } from '../tool-rounds.ts';
import type { ProviderRoute } from './provider-route.ts';
import type { Turn } from './turn.ts';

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
      const attempt = () => fetchProviderWithTools(turn.run, candidate, { visionFailoverAvailable });
      return await withReconnects(turn.run, provider.name, attempt, {
        canTryAgain: (error) => canTryAgain(turn, error) && !(visionFailoverAvailable && isVisionRefusal(error)),
        backupFollows: index < ranked.length - 1,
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
  return isTransientFailure(run, error) && !run.toolExecuted && !answer.text.trim();
}
