/*
 * Rebuilds the application settings from a stored JSON object, putting defaults where values are
 * missing or malformed instead of refusing the document. Providers are read first, because the
 * local vision settings are checked against the finished list. Recent projects and shortcuts have
 * readers of their own, and a project without a path is dropped.
 */
import { type AppSettings, normalizeWindowCloseBehavior, type RecentWorkspace } from '../../../contracts/settings.ts';
import { type ShortcutOverrides, validateShortcutOverrides, withoutEditingKeys } from '../../../contracts/shortcuts.ts';
import { asList, type JsonObject } from '../../../contracts/values.ts';
import { filledText, readRecords, timeOr, withoutAbsent } from '../stored-values.ts';
import { normalizeProfessionalProfile } from '../tasks/professional-profile.ts';
import { normalizedLocalVisionSettings } from './local-vision.ts';
import { newProject } from './projects.ts';
import { DEFAULT_PROVIDER_ID } from '../../../contracts/provider-presets.ts';
import { readProviders } from './read-providers.ts';

function readProject(stored: JsonObject): RecentWorkspace | undefined {
  const folder = filledText(stored.path);
  if (!folder) return undefined;
  // A fresh project for the same folder supplies the path, and also the name and time wherever the
  // stored ones are unusable.
  const { name, path, lastOpenedAt } = newProject(folder);
  return { name: filledText(stored.name) ?? name, path, lastOpenedAt: timeOr(stored.lastOpenedAt, lastOpenedAt) };
}

export function readShortcutOverrides(value: unknown, fallback: ShortcutOverrides = {}): ShortcutOverrides {
  try {
    // Editing keys are taken out before validation. If either step throws, the whole fallback is
    // used, so valid bindings beside a bad one are not kept.
    return validateShortcutOverrides(withoutEditingKeys(value));
  } catch {
    // Bindings that worked before, or the defaults, always work.
    return fallback;
  }
}

export function readSettings(stored: JsonObject, defaultWorkspacePath: string): AppSettings {
  const providers = readProviders(stored.providers);
  // The spread comes first so that fields not named below survive, while each named field
  // overrides its raw stored value. Hidden workspaces that give no text become empty arrays, which
  // flatMap removes.
  return withoutAbsent({
    ...stored,
    activeProviderId: filledText(stored.activeProviderId) ?? DEFAULT_PROVIDER_ID,
    workspacePath: filledText(stored.workspacePath) ?? defaultWorkspacePath,
    recentWorkspaces: readRecords(stored.recentWorkspaces, readProject),
    hiddenRecentWorkspaces: asList(stored.hiddenRecentWorkspaces).flatMap((path) => filledText(path) ?? []),
    professionalProfile: normalizeProfessionalProfile(stored.professionalProfile),
    providers,
    autoFailover: stored.autoFailover === true,
    localVision: normalizedLocalVisionSettings(stored.localVision, providers),
    windowCloseBehavior: normalizeWindowCloseBehavior(stored.windowCloseBehavior),
    shortcutOverrides: readShortcutOverrides(stored.shortcutOverrides),
    pythonPath: filledText(stored.pythonPath),
    rscriptPath: filledText(stored.rscriptPath),
  });
}
