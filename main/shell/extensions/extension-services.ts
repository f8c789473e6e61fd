/*
 * Builds the plugin, skill and MCP registries over folders in the user's data, the home folder and
 * the application itself. The plugin roots are defined once and given to the skill registry as
 * well, so both search the same places. The MCP registry receives its encryption as callbacks,
 * which reach the secret store only when they are called. Starting a registry is a separate step
 * that logs a failure instead of passing it on.
 */
import { join } from 'node:path';
import { appFolder } from '../../base/app-folder.ts';
import { appVersion } from '../../base/app-version.ts';
import { secureStorageUnavailable } from '../../base/platform.ts';
import type { SecretStore } from '../../base/secret-store.ts';
import type { UserFolders } from '../../desktop/desktop.ts';
import { McpRegistry } from '../../extensions/mcp.ts';
import { PluginRegistry } from '../../extensions/plugins.ts';
import { SkillRegistry } from '../../extensions/skills.ts';

export type ExtensionServices = ReturnType<typeof buildExtensionServices>;

export function buildExtensionServices({ userData, home }: UserFolders, secrets: SecretStore) {
  const plugins = {
    managedRoot: join(userData, 'plugins'),
    codexRoot: join(home, '.codex', 'plugins'),
    builtinRoot: join(appFolder, 'plugins-builtin'),
  };
  function secureStorage(purpose: '保存' | '读取'): SecretStore {
    // Availability is checked at each use, so the registries can be built without secure storage;
    // only saving or reading a secret then fails, and the message names which of the two it was.
    if (!secrets.available()) throw secureStorageUnavailable(`${purpose} MCP 密钥环境`);
    return secrets;
  }
  return {
    pluginRegistry: new PluginRegistry(plugins),
    skillRegistry: new SkillRegistry({
      builtinRoot: join(appFolder, 'skills'),
      builtinPluginRoot: plugins.builtinRoot,
      userRoot: join(userData, 'skills'),
      codexRoot: join(home, '.codex', 'skills'),
      pluginRoots: [plugins.managedRoot, plugins.codexRoot],
      statePath: join(userData, 'quillfen-skills.json'),
    }),
    mcpRegistry: new McpRegistry({
      filePath: join(userData, 'mcp-servers-v1.json'),
      clientVersion: appVersion,
      encryptSecrets: (text) => secureStorage('保存').seal(text),
      decryptSecrets: (sealed) => secureStorage('读取').open(sealed),
    }),
  };
}

/** The application is of use without its extensions, so none of them may keep it from starting. */
export async function initializeExtension(registry: { initialize(): Promise<void> }): Promise<void> {
  // A rejection ends here, so a caller that awaits this can't tell from it whether the registry is
  // ready.
  await registry
    .initialize()
    .catch((error: unknown) => console.error('Failed to initialise an extension registry', error));
}
