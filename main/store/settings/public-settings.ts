import type { AppSettings, PublicSettings } from '../../../contracts/settings.ts';
import type { SecretStore } from '../../base/secret-store.ts';
import { copyJson } from '../copy-json.ts';
import { withoutAbsent } from '../stored-values.ts';
import { activeProvider, providerRuntime } from './provider-keys.ts';

/** Names every member, so that nothing which is added to the stored settings reaches a page by accident. */
export function publicSettings(settings: AppSettings, secrets: SecretStore): PublicSettings {
  const copy = copyJson(settings);
  return withoutAbsent({
    activeProviderId: copy.activeProviderId,
    workspacePath: copy.workspacePath,
    recentWorkspaces: copy.recentWorkspaces,
    professionalProfile: copy.professionalProfile,
    providers: copy.providers.map(({ encryptedApiKey, ...rest }) => ({ ...rest, hasApiKey: Boolean(encryptedApiKey) })),
    demoMode: !providerRuntime(activeProvider(settings), secrets).usable,
    autoFailover: copy.autoFailover,
    localVision: copy.localVision,
    windowCloseBehavior: copy.windowCloseBehavior,
    shortcutOverrides: copy.shortcutOverrides,
    pythonPath: copy.pythonPath,
    rscriptPath: copy.rscriptPath,
  });
}
