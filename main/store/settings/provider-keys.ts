// The only places where a provider meets its plain key.

import type { AppSettings, ProviderCandidate, ProviderConfig, ProviderRuntime } from '../../../contracts/settings.ts';
import type { SecretStore } from '../../base/secret-store.ts';
import { copyJson } from '../copy-json.ts';
import { withoutAbsent } from '../stored-values.ts';
import { unseal } from '../unseal.ts';

export type ProviderVaultRecord = Omit<ProviderConfig, 'encryptedApiKey'> & { apiKey?: string };

export function findProvider(settings: AppSettings, providerId: string | undefined): ProviderConfig | undefined {
  return settings.providers.find(({ id }) => id === providerId);
}

export function requireProvider(settings: AppSettings, providerId: string | undefined): ProviderConfig {
  const provider = findProvider(settings, providerId);
  if (!provider) throw new Error('模型服务不存在。');
  return provider;
}

export function activeProvider(settings: AppSettings): ProviderConfig {
  return findProvider(settings, settings.activeProviderId) ?? requireProvider(settings, settings.providers[0]?.id);
}

export function providerRuntime(provider: ProviderConfig, secrets: SecretStore): ProviderRuntime {
  const apiKey = unseal(secrets, provider.encryptedApiKey);
  return { provider: copyJson(provider), apiKey, usable: !provider.requiresApiKey || Boolean(apiKey) };
}

/** The usable providers, the preferred one first. */
export function providerCandidates(
  { providers }: AppSettings,
  preferredId: string,
  secrets: SecretStore,
): ProviderCandidate[] {
  return providers
    .toSorted((a, b) => Number(b.id === preferredId) - Number(a.id === preferredId))
    .map((provider) => providerRuntime(provider, secrets))
    .filter(({ usable }) => usable)
    .map(({ provider, apiKey = '' }) => ({ provider, apiKey }));
}

export function providerVaultRecords(
  { providers }: AppSettings,
  includeKeys: boolean,
  secrets: SecretStore,
): ProviderVaultRecord[] {
  return copyJson(providers).map(({ encryptedApiKey, ...provider }) =>
    withoutAbsent({ ...provider, apiKey: includeKeys ? unseal(secrets, encryptedApiKey) : undefined }),
  );
}
