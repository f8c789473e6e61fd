import type { SettingsInput } from '../../../contracts/settings.ts';
import { useShell } from '../../shell/shell-context.ts';

/** Stores a change and hands the result to the whole window. Without the desktop only the window's copy changes. */
export function useSaveSettings(): (change: SettingsInput) => Promise<void> {
  const shell = useShell();
  return async (change) => {
    const saved = await window.quillfen?.saveSettings(change);
    shell.replaceSettings(saved ?? { ...shell.store.get().settings, ...change });
  };
}
