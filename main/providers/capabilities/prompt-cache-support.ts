/*
 * Remembers in memory which models refused cache marks and recognises such refusals. Models are
 * told apart by the same key as for native tools, so a changed address or model starts afresh.
 */
import type { ProviderConfig } from '../../../contracts/settings.ts';
import { isFieldRefusal } from '../provider-errors.ts';
import { nativeToolCapabilityKey } from './native-tool-support.ts';

/** The models that are known to refuse marks for reuse, until the application restarts. */
const unmarkedModels = new Set<string>();

export const takesCacheMarks = (provider: ProviderConfig) => !unmarkedModels.has(nativeToolCapabilityKey(provider));

export const rememberCacheMarkRefusal = (provider: ProviderConfig) =>
  void unmarkedModels.add(nativeToolCapabilityKey(provider));

export function isCacheMarkRefusal(status: number | undefined, detail: string): boolean {
  const refusesField = isFieldRefusal(status, detail) && /cache_control|cachePoint/i.test(detail);
  // This wording names no field, so it is matched by itself, and for 403 as well as 400.
  return refusesField || ((status === 400 || status === 403) && /did not allow prompt caching/i.test(detail));
}
