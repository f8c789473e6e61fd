import { useEffect, useLayoutEffect } from 'react';
import { useShell, useShellState } from '../shell-context.ts';
import { selectDarkAppearance } from '../state/selectors.ts';
import { themeVariables } from './preferences.ts';
import { onVisibilityChange, useSystemPrefersDark } from './system-preferences.ts';

function markRenderActivity(): void {
  document.documentElement.dataset.renderActivity = document.hidden ? 'background' : 'active';
}

/** Dresses the document's root, so that the boot screen and the layers that hang on the body look the same. */
export function useAppliedAppearance(): void {
  const shell = useShell();
  const appearance = useShellState((state) => state.appearance);
  const customThemeUrl = useShellState((state) => state.customThemeUrl);
  const dark = useShellState(selectDarkAppearance);
  const systemPrefersDark = useSystemPrefersDark();
  const customThemeId = appearance.customTheme?.id;

  useLayoutEffect(() => shell.store.set({ systemPrefersDark }), [shell, systemPrefersDark]);

  useLayoutEffect(() => {
    const { style } = document.documentElement;
    for (const [name, value] of Object.entries(themeVariables(appearance, customThemeUrl)))
      style.setProperty(name, value);
    document.documentElement.className = `appearance-${dark ? 'dark' : 'light'} motion-${appearance.motion}`;
  }, [appearance, customThemeUrl, dark]);

  // Not through state, which would render the whole window again whenever it is hidden or shown.
  useEffect(() => {
    markRenderActivity();
    return onVisibilityChange(markRenderActivity);
  }, []);

  useEffect(() => void shell.loadCustomTheme(), [shell, customThemeId]);
}
