// How packs and plugins become configured servers, and how a plugin's servers go with it.

import { isDeepStrictEqual } from 'node:util';
import { type McpServerInput, type McpServerSummary, pluginServerName } from '../../../contracts/extensions.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { builtinMcpInput, installedPackServer } from '../../extensions/builtin-mcp-catalog.ts';
import { validateInput } from '../../extensions/mcp.ts';
import type { ExtensionServices } from './extension-services.ts';

/**
 * Reduces a server to what it runs or reaches. Its name, enabled state and tool lists are left
 * out, so changing those doesn't make it count as a different server.
 */
function targetOf({ transport, command, args, url }: McpServerInput) {
  return transport === 'stdio' ? { command, args } : { url };
}

/** Each operation reads the servers and then changes them, so they run one after another. */
export class ServerSetup {
  /**
   * Shared by the three public operations. Work inside a turn must not await another public
   * operation, since that one would queue behind the turn that waits for it.
   */
  private readonly inTurn = createSerialQueue();

  constructor(private readonly services: ExtensionServices) {}

  /** Also binds a pack to another workspace, or switches it on again. */
  installPack(packId: string, workspace: string): Promise<McpServerSummary> {
    const { mcpRegistry } = this.services;
    return this.inTurn(async () => {
      const input = builtinMcpInput(packId, workspace);
      const existing = installedPackServer(await mcpRegistry.list(), packId);
      // Enabled and with the same arguments, the server is connected without being saved again.
      // Otherwise the save reuses the existing id, so a pack bound to a new folder replaces its
      // old entry; for a first installation the id is undefined.
      if (existing?.enabled && isDeepStrictEqual(existing.args, input.args)) return mcpRegistry.connect(existing.id);
      return this.saveAndConnect({ ...input, id: existing?.id, enabled: true });
    });
  }

  activatePluginServer(pluginId: string, serverName: string, workspace: string): Promise<McpServerSummary> {
    const { mcpRegistry, pluginRegistry } = this.services;
    return this.inTurn(async () => {
      const input = await pluginRegistry.mcpServerInput(pluginId, serverName, workspace);
      const existing = (await mcpRegistry.list()).find(({ name }) => name === input.name);
      if (!existing) return this.saveAndConnect(input);
      // The plugin's input goes through validateInput first, so the comparison uses its validated
      // form and not the raw text of the plugin's file.
      if (!isDeepStrictEqual(targetOf(existing), targetOf(validateInput(input)))) {
        throw new Error('同名 MCP 服务已存在但配置不同，请先在 MCP 连接页检查。 ');
      }
      if (!existing.enabled) await mcpRegistry.setEnabled(existing.id, true);
      // Unlike the first activation, this connects without saveAndConnect, so a failed connection
      // rejects to the caller.
      return mcpRegistry.connect(existing.id);
    });
  }

  removePlugin(id: string): Promise<void> {
    const { mcpRegistry, pluginRegistry, skillRegistry } = this.services;
    // The prefix is built with an empty server name, so it holds the separator too: "kit-2 · lab"
    // isn't taken for a server of "kit".
    const serversOf = async (pluginName: string) =>
      (await mcpRegistry.list()).filter(({ name }) => name.startsWith(pluginServerName(pluginName, '')));
    return this.inTurn(async () => {
      // The callback disconnects the plugin's servers as part of the removal, but their saved
      // entries go only after it has succeeded. If it rejects, the entries stay.
      const removed = await pluginRegistry.remove(id, async ({ name }) =>
        Promise.all((await serversOf(name)).map((server) => mcpRegistry.disconnect(server.id))),
      );
      skillRegistry.invalidate();
      for (const server of await serversOf(removed.name)) await mcpRegistry.remove(server.id);
    });
  }

  /** A saved server stays saved when it can't be connected: its summary then tells why. */
  private async saveAndConnect(input: McpServerInput): Promise<McpServerSummary> {
    const { mcpRegistry } = this.services;
    const saved = await mcpRegistry.save(input);
    try {
      // The await is needed: a promise returned without it would reject outside this try.
      return await mcpRegistry.connect(saved.id);
    } catch {
      // The list is read again because the summary from the save is older than the failed attempt.
      // It serves only if the server is no longer listed.
      return (await mcpRegistry.list()).find(({ id }) => id === saved.id) ?? saved;
    }
  }
}
