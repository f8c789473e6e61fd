/*
 * Holds the state and the actions behind the plugin page. Plugins and MCP servers are loaded
 * separately for the task, and their loading flags and errors are merged into one. Each action
 * runs through act under a key, and the views compare busyKeys with the same keys to place their
 * spinners. Actions on packs and services refresh only the server side, while installing or
 * removing a plugin reloads both.
 */
import { useState } from 'react';
import type { DesktopBridge } from '../../../../contracts/bridge.ts';
import type { BuiltinMcpPackStatus, McpServerSummary, PluginRecord } from '../../../../contracts/extensions.ts';
import { useLoaded } from '../../pieces/pieces.ts';
import { demandConnected, useKeyedAction } from '../use-keyed-action.ts';

/** These run beside the one action on a pack or a service. */
const INSTALLING = 'install plugin';
/**
 * One key shared by removing and by opening a folder, left out of isBusy so that neither disables
 * the pack and service buttons.
 */
const BESIDE = 'plugin folder';

/**
 * The plugin id is part of the key, so services of the same name in two plugins do not show each
 * other's spinner.
 */
export const serviceKey = (plugin: PluginRecord, service: string) => `${plugin.id}:${service}`;

async function loadServers(bridge: DesktopBridge | undefined, taskId: string) {
  if (!bridge) return { packs: [], servers: [] };
  // The two calls run side by side, and if either fails the whole load fails.
  const [packs, servers] = await Promise.all([bridge.listBuiltinMcpPacks(taskId), bridge.listMcpServers()]);
  return { packs, servers };
}

async function switchPack(
  bridge: DesktopBridge,
  pack: BuiltinMcpPackStatus,
  taskId: string,
): Promise<McpServerSummary> {
  // A pack with no server yet, or one bound to another workspace, is installed for the current
  // task instead of toggled. Otherwise enabled is flipped, and a server that comes back enabled is
  // restarted.
  if (!pack.serverId || !pack.scopeMatches) return bridge.installBuiltinMcpPack(pack.id, taskId);
  const server = await bridge.setMcpServerEnabled(pack.serverId, !pack.enabled);
  return server.enabled ? bridge.restartMcpServer(server.id) : server;
}

export type Plugins = ReturnType<typeof usePlugins>;

export function usePlugins(taskId: string) {
  // Loaded apart, so that the plugins still show when the file of the MCP servers is damaged.
  const plugins = useLoaded(taskId, async () => window.quillfen?.listPlugins(taskId) ?? [], '读取插件失败');
  const mcp = useLoaded(taskId, () => loadServers(window.quillfen, taskId), '读取插件失败');
  const { busyKeys, error, act, clearError } = useKeyedAction();
  const [armedId, setArmedId] = useState('');

  // Replaces the loaded value directly instead of calling reload.
  const refreshServers = async (bridge: DesktopBridge) => mcp.replace(await loadServers(bridge, taskId));
  function reload(): void {
    clearError();
    plugins.reload();
    mcp.reload();
  }

  return {
    plugins: plugins.value ?? [],
    packs: mcp.value?.packs ?? [],
    servers: mcp.value?.servers ?? [],
    loading: plugins.loading || mcp.loading,
    error: error || plugins.error || mcp.error,
    busyKeys,
    isBusy: busyKeys.some((key) => key !== INSTALLING && key !== BESIDE),
    isInstalling: busyKeys.includes(INSTALLING),
    armedId,
    reload,
    switchPack: (pack: BuiltinMcpPackStatus) =>
      act(pack.id, '更新本地插件失败', async (bridge) => {
        // The refresh sits in finally so that the lists also catch up after a failed switch. It is
        // awaited before the connection check, so the cards are up to date when an error is
        // raised.
        const server = await switchPack(bridge, pack, taskId).finally(() => refreshServers(bridge));
        demandConnected(server, `“${pack.name}”连接失败`, '请检查本地运行时');
      }),
    activate: (plugin: PluginRecord, service: string) =>
      act(serviceKey(plugin, service), '插件 MCP 服务连接失败', async (bridge) => {
        const server = await bridge
          .activatePluginMcpServer(plugin.id, service, taskId)
          .finally(() => refreshServers(bridge));
        demandConnected(server, `“${plugin.displayName ?? plugin.name} · ${service}”连接失败`, '请检查插件配置');
      }),
    install: () =>
      act(INSTALLING, '安装插件失败', async (bridge) => {
        // Reloads only on a truthy answer; otherwise the lists stay as they are.
        if (await bridge.installPlugin()) reload();
      }),
    remove(id: string) {
      // The first call for an id only arms it and returns. With 'a' armed, a call for 'b' moves
      // the arming to 'b' and removes nothing.
      if (armedId !== id) return setArmedId(id);
      act(BESIDE, '移除插件失败', async (bridge) => {
        await bridge.removePlugin(id);
        // Reached only once the removal has succeeded; after a failure the plugin stays armed, and
        // one more click tries again.
        setArmedId('');
        reload();
      });
    },
    openFolder: (id: string) =>
      act(BESIDE, '打开目录失败', async (bridge) => {
        const failure = await bridge.openPluginFolder(id, taskId);
        // The bridge answers with a failure text instead of rejecting, so it is thrown here to
        // reach act as an error.
        if (failure) throw new Error(failure);
      }),
  };
}
