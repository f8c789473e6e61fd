/*
 * Merges a partial change into the settings of the store's document, leaving omitted fields as
 * they are. The shortcut check and the creation of the folder run before the first assignment, so
 * a failure in either leaves the settings untouched. The project is activated last, once its
 * folder exists.
 */
import { mkdir } from 'node:fs/promises';
import { resolve } from 'node:path';
import { normalizeWindowCloseBehavior, type SettingsInput } from '../../../contracts/settings.ts';
import { validateShortcutOverrides } from '../../../contracts/shortcuts.ts';
import type { StoreData } from '../document/store-data.ts';
import { filledText } from '../stored-values.ts';
import { normalizeProfessionalProfile } from '../tasks/professional-profile.ts';
import { normalizedLocalVisionSettings } from './local-vision.ts';
import { activateProject } from './projects.ts';
import { findProvider } from './provider-keys.ts';

export async function saveSettings(data: StoreData, changes: SettingsInput): Promise<void> {
  const { settings } = data;
  // Invalid bindings throw here, whereas reading stored settings replaces them by a fallback.
  const shortcuts =
    changes.shortcutOverrides === undefined ? undefined : validateShortcutOverrides(changes.shortcutOverrides);
  const folder = filledText(changes.workspacePath);
  // With `recursive`, missing parents are created and an existing folder is no error. A path that
  // leads through a file still fails.
  if (folder) await mkdir(resolve(folder), { recursive: true });

  // An id that matches no provider keeps the active one.
  settings.activeProviderId = findProvider(settings, changes.activeProviderId)?.id ?? settings.activeProviderId;
  if (filledText(changes.professionalProfile)) {
    settings.professionalProfile = normalizeProfessionalProfile(changes.professionalProfile);
  }
  if (typeof changes.autoFailover === 'boolean') settings.autoFailover = changes.autoFailover;
  if (changes.localVision !== undefined) {
    settings.localVision = normalizedLocalVisionSettings(changes.localVision, settings.providers);
  }
  if (changes.windowCloseBehavior !== undefined) {
    settings.windowCloseBehavior = normalizeWindowCloseBehavior(changes.windowCloseBehavior);
  }
  if (shortcuts) settings.shortcutOverrides = shortcuts;
  for (const interpreter of ['pythonPath', 'rscriptPath'] as const) {
    const path = changes[interpreter];
    // An omitted path changes nothing, blank text removes the setting, and other text is stored
    // trimmed.
    if (typeof path !== 'string') continue;
    if (path.trim()) settings[interpreter] = path.trim();
    else delete settings[interpreter];
  }
  if (folder) activateProject(data, folder);
}
