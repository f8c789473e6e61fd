/*
 * Draws the settings window and decides which panel it shows from the section name held by the
 * shell. The provider editor and the update state are created here, above the panel that changes,
 * so turning the page does not lose them. The navigation takes the editor as a prop, while the
 * panels reach the updates and openProviders through context. The providers section is the odd one
 * out: it has its own heading, form and footer instead of an entry in sectionPanels.
 */
import './settings.css';

import { useRef } from 'react';
import type { PublicProvider } from '../../../contracts/settings.ts';
import { secureStorageLabel, useLayerFocus } from '../../kit/kit.ts';
import { SurfaceBoundary } from '../../shell/Surface.tsx';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { useEscape } from '../pieces/pieces.ts';
import { OpenProvidersContext } from './open-providers.ts';
import { ProviderFooter, ProviderForm } from './providers/ProviderForm.tsx';
import { useProviderEditor } from './providers/use-provider-editor.ts';
import { SettingsNavigation } from './SettingsNavigation.tsx';
import { type SectionId, sectionPanels, settingsSections } from './sections.ts';
import { UpdatesContext, useUpdates } from './use-updates.ts';

const providersHeading = {
  title: '模型与 API',
  subtitle: `在线获取可用模型，也可手动配置；密钥由${secureStorageLabel}保护`,
};

/**
 * Turns the shell's free string into a section that can be drawn. 'providers' passes before the
 * lookup because it is not a SectionId; undefined or an unknown name ends at 'general'.
 */
function knownSection(asked: string | undefined): SectionId | 'providers' {
  if (asked === 'providers') return asked;
  return settingsSections.find(({ id }) => id === asked)?.id ?? 'general';
}

/** Covers the whole window. Drafts, typed keys and the update state live for as long as it is open. */
export function SettingsPage() {
  const shell = useShell();
  const page = useRef<HTMLDivElement>(null);
  // The shell holds the section, so that a shortcut or a link turns the page while it is open.
  const section = knownSection(useShellState((state) => state.settingsSection));
  // Both hooks run on every render and are told whether their section is showing. Calling them
  // only for the open section would break React's rule of hooks.
  const providers = useProviderEditor(section === 'providers');
  const updates = useUpdates(section === 'updates');
  useLayerFocus(page);
  useEscape(shell.closeSettings);

  // Without a provider the current draft stays as it is and only the page turns.
  const openProviders = (provider?: PublicProvider) => {
    if (provider) providers.select(provider);
    shell.openSettings('providers');
  };

  const { title, subtitle } = settingsSections.find(({ id }) => id === section) ?? providersHeading;
  // An undefined Panel selects ProviderForm below. That form is keyed by providers.visit, so a new
  // visit value mounts it afresh and drops its local state, such as an open clear dialog.
  const Panel = section === 'providers' ? undefined : sectionPanels[section];
  return (
    <div ref={page} className="settings" tabIndex={-1}>
      <SettingsNavigation
        section={section}
        providers={providers}
        hasUpdate={updates.snapshot?.phase === 'update_available'}
      />
      <section className="settings-page" aria-label={title}>
        <div key={section} className="settings-content">
          <header className="settings-header">
            <h1>{title}</h1>
            <p className="hint">{subtitle}</p>
          </header>
          <div className="form">
            <SurfaceBoundary subject={section} onClose={shell.closeSettings}>
              <UpdatesContext value={updates}>
                <OpenProvidersContext value={openProviders}>
                  {Panel ? <Panel /> : <ProviderForm key={providers.visit} editor={providers} />}
                </OpenProvidersContext>
              </UpdatesContext>
            </SurfaceBoundary>
          </div>
        </div>
        {section === 'providers' && <ProviderFooter editor={providers} />}
      </section>
    </div>
  );
}
