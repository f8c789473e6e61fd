import { normalizeProviderBaseUrl } from '../../../contracts/providers.ts';
import type { ProviderConfig } from '../../../contracts/settings.ts';
import { isFieldRefusal } from '../provider-errors.ts';

const TOOL_FIELDS = /\btools?\b|tool_choice|tool_call|function[ _-]?call|functionDeclarations/i;

/** The models that are known not to take native tool declarations, until the application restarts. */
export const rejectedNativeToolProfiles = new Set<string>();

/** Names one model of one provider at one address. */
export function nativeToolCapabilityKey(provider: Pick<ProviderConfig, 'id' | 'protocol' | 'baseUrl' | 'model'>) {
  return [provider.id, provider.protocol, normalizeProviderBaseUrl(provider.baseUrl), provider.model].join('\n');
}

export function isNativeToolRejection(status: number | undefined, detail: string): boolean {
  return isFieldRefusal(status, detail) && TOOL_FIELDS.test(detail);
}
