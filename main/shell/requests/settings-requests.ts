/*
 * Saves settings and model providers, tests a provider, fetches its model catalog, and manages
 * custom theme images. The page names a provider by id, and the stored key is read from the store
 * when it is needed. A catalog request may carry an address or a key that isn't saved yet, so it
 * is compared with the saved provider before a stored key is used.
 */
import { isAbsolute, join } from 'node:path';
import type { ProviderCatalogRequest } from '../../../contracts/providers.ts';
import { PROVIDER_PROTOCOLS } from '../../../contracts/settings.ts';
import { isOneOf, trimmedText } from '../../../contracts/values.ts';
import { discoverProviderCatalog } from '../../providers/provider-catalog.ts';
import { probeProvider } from '../../providers/providers.ts';
import { CustomThemeStore, THEME_EXTENSIONS } from '../custom-themes.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import type { SomeRequests } from './handlers.ts';

/**
 * Makes addresses comparable: " host/v1// " becomes host/v1. Trimming comes first, because a
 * trailing space would hide the slashes from the pattern.
 */
const plainAddress = (baseUrl: string) => baseUrl.trim().replace(/\/+$/, '');

/** A stored key never goes to an address or a protocol that the user hasn't saved for it. */
function refreshCatalog({ store }: Shell, { apiKey, force, ...provider }: ProviderCatalogRequest) {
  // Undefined for a provider that hasn't been saved yet. Its protocol then can't equal the one
  // validated by the handler, so the comparison stops before saved.baseUrl is read.
  const saved = store.publicSettings().providers.find(({ id }) => id === provider.id);
  const isSameEndpoint =
    saved?.protocol === provider.protocol && plainAddress(saved.baseUrl) === plainAddress(provider.baseUrl);
  // A key typed by the user wins. Without one, a changed address or protocol leaves the key
  // undefined.
  const key = trimmedText(apiKey) || (isSameEndpoint ? store.providerRuntime(provider.id).apiKey : undefined);
  return discoverProviderCatalog(
    { ...provider, authMode: provider.authMode ?? saved?.authMode ?? 'auto' },
    key,
    force === true,
  );
}

export function settingsRequests(shell: Shell) {
  const { store, dialogs } = shell;
  const themes = new CustomThemeStore(join(shell.options.folders.userData, 'appearance-themes'));
  return {
    saveSettings(_, input) {
      // A relative path would be made in the folder that the process was started in.
      const folder = trimmedText(input?.workspacePath);
      // An empty or absent path passes, so settings can be saved without naming a workspace.
      demand(!folder || isAbsolute(folder), '工作区路径无效。');
      return store.saveSettings(input);
    },
    saveProvider: (_, input) => store.saveProvider(input),
    probeProvider(_, providerId) {
      // Address and key come from the same stored provider; nothing but the id is taken from the
      // page.
      const { provider, apiKey } = store.providerRuntime(providerId);
      return probeProvider(provider, apiKey);
    },
    refreshProviderCatalog(_, input) {
      // This has to run before refreshCatalog, which trims baseUrl and relies on protocol being a
      // real value.
      const isValid =
        typeof input?.id === 'string' &&
        typeof input.baseUrl === 'string' &&
        isOneOf(PROVIDER_PROTOCOLS, input.protocol);
      demand(isValid, '模型目录参数无效。');
      return refreshCatalog(shell, input);
    },

    loadCustomTheme: (_, id, format) => themes.load(id, format),
    removeCustomTheme: (_, id, format) => themes.remove(id, format),
    async chooseCustomTheme() {
      const filter = { name: '图片和动图', extensions: THEME_EXTENSIONS };
      const file = await dialogs.chooseFile({ title: '选择全屏主题图片或动图', filter });
      return file ? themes.importFile(file) : undefined;
    },
  } satisfies SomeRequests;
}
