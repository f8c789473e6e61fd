// How much context the server sets up. Left to itself it takes 4,096 tokens and silently drops what doesn't fit.

import type { ProviderConfig } from '../../../contracts/settings.ts';
import { asRecord, isFiniteNumber, type JsonObject } from '../../../contracts/values.ts';
import { nativeToolCapabilityKey } from '../capabilities/native-tool-support.ts';
import type { ContextControl } from './family.ts';
import { requestText } from './request-text.ts';

const SMALLEST_CONTEXT_TOKENS = 16_384;
const BYTES_PER_TOKEN = 2;
const ANSWER_TOKENS = 4_096;

/** By model, until the application restarts: the server loads a model anew whenever its size changes. */
const loadedSizes = new Map<string, number>();

const sizeOf = (body: JsonObject) => {
  const { num_ctx: size } = asRecord(body.options);
  return isFiniteNumber(size) ? size : 0;
};

function sizeFor(tokens: number): number {
  let size = SMALLEST_CONTEXT_TOKENS;
  while (size < tokens) size *= 2;
  return size;
}

function withSize(body: JsonObject, provider: ProviderConfig, size: number): JsonObject {
  const options = { ...asRecord(body.options), num_ctx: Math.min(size, provider.contextBudgetTokens) };
  return { ...body, truncate: false, options };
}

export function withContextSize(body: JsonObject, provider: ProviderConfig): JsonObject {
  const needed = sizeFor(Buffer.byteLength(requestText(body)) / BYTES_PER_TOKEN + ANSWER_TOKENS);
  const loaded = loadedSizes.get(nativeToolCapabilityKey(provider)) ?? 0;
  return withSize(body, provider, Math.max(needed, loaded, sizeOf(body)));
}

export const ollamaContext: ContextControl = {
  enlarge(body, provider) {
    const size = sizeOf(body);
    return size < provider.contextBudgetTokens ? withSize(body, provider, sizeFor(size + 1)) : undefined;
  },
  // Only now: a size for which the memory was too small must not stay.
  keep: (body, provider) => void loadedSizes.set(nativeToolCapabilityKey(provider), sizeOf(body)),
};
