/*
 * Connects the page's requests about MCP servers, plugins, skills and project instructions to
 * their registries. Most calls go straight through, but installing a pack, activating a plugin's
 * server and removing a plugin go through one ServerSetup shared by these handlers. Where a task
 * id is given, it is first turned into the workspace that the registry should look in.
 */
import { asText } from '../../../contracts/values.ts';
import { builtinMcpPackStatuses } from '../../extensions/builtin-mcp-catalog.ts';
import { initializeProjectInstructions } from '../../extensions/project-instructions.ts';
import { ServerSetup } from '../extensions/server-setup.ts';
import { projectInstructionsOf } from '../run-host/run-context.ts';
import type { Shell } from '../shell.ts';
import { optionalTaskWorkspace, taskWorkspace } from '../task-lookup.ts';
import type { SomeRequests } from './handlers.ts';

export function extensionRequests(shell: Shell) {
  const { store, dialogs, mcpRegistry, pluginRegistry, skillRegistry } = shell;
  const { system } = shell.options;
  const rootOf = (taskId?: string) => optionalTaskWorkspace(store, taskId);
  const setup = new ServerSetup(shell);
  return {
    // Only a literal true asks for connecting; any other value from the page counts as false.
    listMcpServers: (_, connect) => mcpRegistry.list(connect === true),
    saveMcpServer: (_, input) => mcpRegistry.save(input),
    setMcpServerEnabled: (_, id, enabled) => mcpRegistry.setEnabled(id, enabled === true),
    restartMcpServer: (_, id) => mcpRegistry.restart(id),
    removeMcpServer: (_, id) => mcpRegistry.remove(id),
    listBuiltinMcpPacks: async (_, taskId) => builtinMcpPackStatuses(await mcpRegistry.list(), rootOf(taskId)),
    installBuiltinMcpPack: (_, packId, taskId) => setup.installPack(packId, rootOf(taskId)),

    listPlugins: (_, taskId) => pluginRegistry.list(rootOf(taskId)),
    activatePluginMcpServer: (_, id, serverName, taskId) => setup.activatePluginServer(id, serverName, rootOf(taskId)),
    removePlugin: (_, id) => setup.removePlugin(id),
    // The page sends an id, never a path: the folder that gets opened is the one the registry
    // reports for that id.
    openPluginFolder: async (_, id, taskId) =>
      system.openExternal((await pluginRegistry.read(id, rootOf(taskId))).path),
    async installPlugin() {
      const folder = await dialogs.chooseFolder({ title: '选择包含 .codex-plugin/plugin.json 的插件文件夹' });
      // A cancelled dialog yields undefined and installs nothing. The skill registry is
      // invalidated even when the install fails, since a plugin folder may have been partly put in
      // place by then.
      return folder ? pluginRegistry.installFromFolder(folder).finally(() => skillRegistry.invalidate()) : undefined;
    },

    listSkills: (_, taskId) => skillRegistry.list(rootOf(taskId)),
    readSkill: (_, id, taskId) => skillRegistry.read(id, rootOf(taskId)),
    openSkillFolder: async (_, id, taskId) => system.openExternal((await skillRegistry.read(id, rootOf(taskId))).path),
    async setSkillEnabled(_, id, enabled, taskId) {
      // Resolved before the switch is stored, so a failing lookup leaves the setting as it was.
      const workspace = rootOf(taskId);
      await skillRegistry.setEnabled(asText(id), enabled === true);
      return skillRegistry.list(workspace);
    },
    async installSkill() {
      const folder = await dialogs.chooseFolder({ title: '选择包含 SKILL.md 的 Skill 文件夹' });
      return folder ? skillRegistry.installFromFolder(folder) : undefined;
    },

    // Project instructions belong to a workspace, so these two use the strict lookup instead of
    // rootOf.
    getProjectInstructions: (_, taskId) => projectInstructionsOf(shell, taskWorkspace(store, taskId)),
    initializeProjectInstructions: (_, taskId) => initializeProjectInstructions(taskWorkspace(store, taskId)),
  } satisfies SomeRequests;
}
