/*
 * Draws the settings navigation: the way back to the app, a search box, the sections by group, the
 * provider directory and a button for a custom provider. The search text lives here and narrows
 * sections and providers alike on each render. The chosen page is not kept here: a click asks the
 * shell to open a section, and the new one comes back as a prop. Choosing a provider also makes it
 * the draft of the editor that the settings page shares with the form.
 */
import { ArrowLeftIcon, PlusIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { PublicProvider } from '../../../contracts/settings.ts';
import { distinct } from '../../../contracts/values.ts';
import { shortcutHint } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { SearchField } from '../pieces/pieces.ts';
import { ProviderDirectory } from './providers/ProviderDirectory.tsx';
import { newCustomProvider } from './providers/provider-draft.ts';
import type { ProviderEditor } from './providers/use-provider-editor.ts';
import { type SectionId, settingsSections } from './sections.ts';
import { matchesSettingsSearch, searchText } from './settings-search.ts';

interface SettingsNavigationProps {
  /**
   * 'providers' stands beside SectionId because its rows come from ProviderDirectory, not from
   * settingsSections.
   */
  section: SectionId | 'providers';
  providers: ProviderEditor;
  hasUpdate: boolean;
}

export function SettingsNavigation({ section, providers, hasUpdate }: SettingsNavigationProps) {
  const shell = useShell();
  const settings = useShellState((state) => state.settings);
  const [search, setSearch] = useState('');
  // A section is matched by its group and keywords, not by its title, so a word that should find a
  // section has to be among those.
  const foundSections = settingsSections.filter(({ group, keywords }) =>
    matchesSettingsSearch(search, [group, ...keywords]),
  );
  // The two fixed words are the same for all providers, so a search that matches one of them keeps
  // the whole directory.
  const foundProviders = settings.providers.filter(({ name, model }) =>
    matchesSettingsSearch(search, ['模型服务', '模型与 API', name, model]),
  );
  // Saved providers and a fresh one from newCustomProvider take this same path, so the form needs
  // no separate case for a new provider.
  const showProvider = (provider: PublicProvider) => {
    providers.select(provider);
    shell.openSettings('providers');
  };

  return (
    <nav className="settings-nav" aria-label="设置导航">
      <button type="button" className="row" onClick={shell.closeSettings}>
        <ArrowLeftIcon />
        <span className="label">返回应用</span>
      </button>
      <SearchField
        label="搜索设置"
        placeholder="搜索设置…"
        clearLabel="清空设置搜索"
        value={search}
        onChange={setSearch}
      />
      {distinct(foundSections.map(({ group }) => group)).map((group) => (
        <section key={group}>
          <h3 className="group-title">{group}</h3>
          {foundSections
            .filter((entry) => entry.group === group)
            .map(({ id, title, icon: Sign }) => (
              <button
                key={id}
                type="button"
                className="row"
                aria-current={id === section || undefined}
                onClick={() => {
                  // The editor outlives a change of section, so the message of a failed save could
                  // otherwise still stand in the footer on the next visit to the providers.
                  providers.saving.clearError();
                  shell.openSettings(id);
                }}
              >
                <Sign weight={id === section ? 'fill' : 'regular'} />
                <span className="label">{title}</span>
                {id === 'shortcuts' && <kbd>{shortcutHint(settings.shortcutOverrides, 'keyboardShortcuts')}</kbd>}
                {id === 'updates' && hasUpdate && <span className="badge">新</span>}
              </button>
            ))}
        </section>
      ))}
      <ProviderDirectory
        providers={foundProviders}
        currentId={section === 'providers' ? providers.draft.id : undefined}
        allOpen={searchText(search) !== ''}
        onChoose={showProvider}
      />
      {foundSections.length + foundProviders.length === 0 && <p className="note">未找到相关设置</p>}
      <button type="button" className="row" onClick={() => showProvider(newCustomProvider())}>
        <PlusIcon />
        <span className="label">自定义 API</span>
      </button>
    </nav>
  );
}
