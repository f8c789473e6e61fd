import { useEffect, useLayoutEffect } from 'react';
import { useShell, useShellState } from '../shell-context.ts';
import { selectDarkAppearance } from '../state/selectors.ts';
import { themeVariables } from './preferences.ts';
import { usePageVisible, useSystemPrefersDark } from './system-preferences.ts';

/** Dresses the document's root, so that the boot screen and the layers that hang on the body look the same. */
export function useAppliedAppearance(): void {
  const shell = useShell();
  const appearance = useShellState((state) => state.appearance);
  const customThemeUrl = useShellState((state) => state.customThemeUrl);
  const dark = useShellState(selectDarkAppearance);
  const systemPrefersDark = useSystemPrefersDark();
  const visible = usePageVisible();
  const customThemeId = appearance.customTheme?.id;

  useLayoutEffect(() => shell.store.set({ systemPrefersDark }), [shell, systemPrefersDark]);

  useLayoutEffect(() => {
    const { style, dataset } = document.documentElement;
    for (const [name, value] of Object.entries(themeVariables(appearance, customThemeUrl)))
      style.setProperty(name, value);
    document.documentElement.className = `appearance-${dark ? 'dark' : 'light'} motion-${appearance.motion}`;
    dataset.renderActivity = visible ? 'active' : 'background';
  }, [appearance, customThemeUrl, dark, visible]);

  useEffect(() => void shell.loadCustomTheme(), [shell, customThemeId]);
}
