import { useEffect, useState } from 'react';
import type { ProviderInput, PublicProvider } from '../../../../contracts/settings.ts';
import { failureText, useRequests } from '../../../kit/kit.ts';
import type { Shell } from '../../../shell/shell.ts';
import { useShell, useShellState } from '../../../shell/shell-context.ts';
import { useSaveSettings } from '../use-save-settings.ts';
import { autosaveInput, clearedProvider, newCustomProvider, saveAndUseInput } from './provider-draft.ts';
import { ProviderSaves } from './provider-saves.ts';

async function storeProvider(shell: Shell, input: ProviderInput): Promise<void> {
  const { settings } = shell.store.get();
  if (window.quillfen) shell.replaceSettings(await window.quillfen.saveProvider(input));
  else if (input.activate && input.id) shell.replaceSettings({ ...settings, activeProviderId: input.id });
}

/** The provider that the form edits, and its saves. It lives as long as the settings page. */
export function useProviderEditor(isShown: boolean) {
  const shell = useShell();
  const saveSettings = useSaveSettings();
  const { providers, activeProviderId, autoFailover } = useShellState((state) => state.settings);
  // By provider, why its typed key is not stored. The form promises to save it as it is typed.
  const [keyRefusals, setKeyRefusals] = useState<Record<string, string>>({});
  const [saves] = useState(
    () =>
      new ProviderSaves(async (input) => {
        const noteRefusal = (text: string) => setKeyRefusals((refusals) => ({ ...refusals, [input.id ?? '']: text }));
        try {
          await storeProvider(shell, input);
          noteRefusal('');
        } catch (failure) {
          if (input.apiKey) noteRefusal(failureText(failure, '保存失败'));
          throw failure;
        }
      }),
  );
  const [edited, setEdited] = useState(() =>
    saves.open(providers.find(({ id }) => id === activeProviderId) ?? providers[0] ?? newCustomProvider()),
  );
  // Counts the openings: what the form has read for one is not shown in the next.
  const [visit, setVisit] = useState(0);
  const [providerKeyDrafts, setKeyDrafts] = useState<Record<string, string>>({});
  const [failover, setFailover] = useState(autoFailover);
  const saving = useRequests();

  // Whether a key is stored is known to the main process alone.
  const draft = { ...edited, hasApiKey: providers.find(({ id }) => id === edited.id)?.hasApiKey ?? false };
  const typedKey = providerKeyDrafts[draft.id] ?? '';
  const keepKey = (key: string) => setKeyDrafts((keys) => ({ ...keys, [draft.id]: key }));

  useEffect(() => (isShown ? () => saves.sendWaiting() : undefined), [isShown, saves]);

  const edit = (change: Partial<PublicProvider>, key = typedKey) => {
    // An autosave that followed an explicit save would undo what that one has set.
    if (saving.isBusy) return;
    const next = { ...draft, ...change };
    setEdited(next);
    keepKey(key);
    saves.autosaveProvider(next, key);
  };

  return {
    draft,
    typedKey,
    keyRefusal: typedKey.trim() ? (keyRefusals[draft.id] ?? '') : '',
    visit,
    failover,
    saving,
    setFailover,
    edit: (change: Partial<PublicProvider>) => edit(change),
    typeKey: (key: string) => edit({}, key),
    select: (provider: PublicProvider) => {
      saves.sendWaiting();
      saving.clearError();
      setEdited(saves.open(provider));
      setVisit(visit + 1);
    },
    saveAndUseProvider: () =>
      saving.run('保存失败', async () => {
        await saves.saveNow(saveAndUseInput(draft, typedKey));
        setEdited((shown) => (shown.id === draft.id ? { ...shown, configured: true } : shown));
        await saveSettings({ autoFailover: failover });
        shell.closeSettings();
      }),
    clearProviderConfig: (onCleared: () => void) =>
      saving.run('清除配置失败', async () => {
        const cleared = clearedProvider(draft);
        setEdited(cleared);
        keepKey('');
        await saves.saveNow({ ...autosaveInput(cleared, ''), clearApiKey: true });
        onCleared();
      }),
  };
}

export type ProviderEditor = ReturnType<typeof useProviderEditor>;
