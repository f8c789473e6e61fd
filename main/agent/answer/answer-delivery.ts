import { setTimeout as sleep } from 'node:timers/promises';
import { abortError } from '../../../contracts/errors.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { isNativeProtocol, nativeItemsWithFinalText } from '../../providers/provider-conversation.ts';
import type { Attempt, ProviderAttemptResult } from '../attempt/attempt.ts';
import type { Run } from '../run.ts';

const MIN_CHUNK_LENGTH = 10;
const MAX_CHUNKS = 110;
const CHUNK_PAUSE_MS = 12;

/** The text is complete before the user sees any of it; the pace only lets it arrive as a model's answer would. */
export async function emitFinalSmoothly({ signal, onDelta }: Pick<Run, 'signal' | 'onDelta'>, text: string) {
  const chunkLength = Math.max(MIN_CHUNK_LENGTH, Math.ceil(text.length / MAX_CHUNKS));
  for (let start = 0; start < text.length; start += chunkLength) {
    if (start > 0) await sleep(CHUNK_PAUSE_MS);
    if (signal.aborted) throw abortError();
    onDelta(text.slice(start, start + chunkLength));
  }
}

/** Ends the attempt with `text`. `modelItems` are the provider's own items of the reply that it was made from. */
export async function deliverAnswer(
  attempt: Attempt,
  text: string,
  modelItems?: JsonObject[],
): Promise<ProviderAttemptResult> {
  await emitFinalSmoothly(attempt.run, text);
  const { protocol } = attempt.provider;
  const { records, cache } = attempt.visual;
  return {
    text,
    usage: attempt.usage,
    nativeContinuation: isNativeProtocol(protocol)
      ? [...attempt.responseTurnItems, ...nativeItemsWithFinalText(protocol, modelItems, text)]
      : undefined,
    capabilityDowngrade: attempt.providerCapabilityDowngrade,
    visionFallback: attempt.visionFallback,
    visualCache: records.length > 0 && cache.rootConfigured ? { hits: cache.hits, misses: cache.misses } : undefined,
  };
}
