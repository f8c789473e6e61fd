// Where a provider lists its models, and how it is asked.

import { type CatalogProvider, normalizeProviderBaseUrl } from '../../../contracts/providers.ts';
import { versionedUrl } from '../families/versioned-address.ts';
import { bodyExcerpt } from '../provider-errors.ts';
import { FAMILIES, providerAuthenticationHeaders } from '../provider-families.ts';

export const MODEL_LIST_TIMEOUT_MS = 8_000;

/**
 * Protocols without a branch of their own get just `/models` appended, so any version segment has
 * to be part of the configured address already. Cohere's path brings its own `v1`.
 */
export function modelListUrl({ protocol, baseUrl }: CatalogProvider): string {
  const base = normalizeProviderBaseUrl(baseUrl);
  if (protocol === 'ollama') return `${base}/api/tags`;
  if (protocol === 'cohere') return `${base}/v1/models`;
  return protocol === 'anthropic' ? versionedUrl(base, '/models') : `${base}/models`;
}

export function modelListHeaders({ protocol, authMode = 'auto' }: CatalogProvider, apiKey: string, userAgent: string) {
  // Unlike its chat request, Ollama's list is asked with the key.
  const mode = protocol === 'ollama' && authMode === 'auto' ? 'bearer' : authMode;
  // Later spreads win, so a family's fixed headers, such as Anthropic's version header, replace
  // any earlier one of the same name. The optional chaining covers a family without a wire
  // section.
  return {
    accept: 'application/json',
    'user-agent': userAgent,
    ...providerAuthenticationHeaders({ protocol, authMode: mode }, apiKey),
    ...FAMILIES[protocol].wire?.headers,
  };
}

/**
 * Without a usable excerpt the message stays as it is, with no dangling separator.
 */
export function withBodyExcerpt(message: string, body: string, maxLength: number): string {
  const detail = bodyExcerpt(body, maxLength);
  return detail ? `${message} · ${detail}` : message;
}
