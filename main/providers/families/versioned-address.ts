import { normalizeProviderBaseUrl } from '../../../contracts/providers.ts';
import { distinct } from '../../../contracts/values.ts';

/** Users enter a base address with or without its `/v1`. */
export function versionedUrl(base: string, path: string): string {
  return /\/v1$/i.test(base) ? base + path : `${base}/v1${path}`;
}

/** Where a service that was entered as `direct` may offer the path, in the order of trying. */
export function directEndpoints(baseUrl: string, path: string): string[] {
  const base = normalizeProviderBaseUrl(baseUrl);
  return distinct([versionedUrl(base, path), base + path]);
}

export const directChatEndpoints = (baseUrl: string) => directEndpoints(baseUrl, '/chat/completions');
