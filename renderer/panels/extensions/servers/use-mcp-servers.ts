/*
 * Holds the state behind the MCP servers panel: the loaded servers and built-in packs, the
 * selection, the open form and a removal awaiting confirmation. Changes run through act under a
 * key, call the bridge and then reread both lists, so the screen shows what the bridge reports
 * rather than a local guess. Failures of loading and of acting come out as one error value, the
 * action's taking precedence.
 */
import { useState } from 'react';
import type { DesktopBridge } from '../../../../contracts/bridge.ts';
import type { BuiltinMcpPackStatus, McpServerSummary } from '../../../../contracts/extensions.ts';
import { useLoaded } from '../../pieces/pieces.ts';
import { demandConnected, useKeyedAction } from '../use-keyed-action.ts';
import type { McpServerForm } from './mcp-server-form.ts';
import { serverInput } from './server-input.ts';

const CONNECTING_ALL = 'connect all';

async function loadLists(bridge: DesktopBridge | undefined, connect = false) {
  if (!bridge) return { servers: [], packs: [] };
  const [servers, packs] = await Promise.all([bridge.listMcpServers(connect), bridge.listBuiltinMcpPacks()]);
  return { servers, packs };
}

export type McpServers = ReturnType<typeof useMcpServers>;

export function useMcpServers() {
  const lists = useLoaded('servers', () => loadLists(window.quillfen), '读取 MCP 服务失败');
  const { busyKeys, error, act, clearError } = useKeyedAction();
  const [selectedId, setSelectedId] = useState('');
  const [armedId, setArmedId] = useState('');
  const [form, setForm] = useState<McpServerForm>();
  const { servers = [], packs = [] } = lists.value ?? {};

  const refresh = async (bridge: DesktopBridge, connect = false) => lists.replace(await loadLists(bridge, connect));
  const select = (id: string) => {
    setSelectedId(id);
    setArmedId('');
  };

  // shown falls back to the first server while nothing is selected or the selected one has gone,
  // as after a removal. Connecting all counts as loading and is kept out of isBusy.
  return {
    servers,
    packs,
    shown: servers.find(({ id }) => id === selectedId) ?? servers[0],
    form,
    armedId,
    busyKeys,
    isBusy: busyKeys.some((key) => key !== CONNECTING_ALL),
    loading: lists.loading || busyKeys.includes(CONNECTING_ALL),
    error: error || lists.error,
    clearError,
    select,
    setForm,
    connectAll: () => act(CONNECTING_ALL, '读取 MCP 服务失败', (bridge) => refresh(bridge, true)),
    save: (edited: McpServerForm) =>
      act(edited.id ?? 'new', '保存 MCP 服务失败', async (bridge) => {
        select((await bridge.saveMcpServer(serverInput(edited))).id);
        // Reached only once the save has resolved, so a rejected save leaves the form and its
        // edits open.
        setForm(undefined);
        await refresh(bridge);
      }),
    toggle: ({ id, enabled }: McpServerSummary) =>
      act(id, '更新 MCP 服务失败', async (bridge) => {
        await bridge.setMcpServerEnabled(id, !enabled);
        await refresh(bridge);
      }),
    // A failed restart has changed the server's state too.
    restart: (id: string) =>
      act(id, 'MCP 服务连接失败', async (bridge) => {
        // finally rereads on both outcomes and still passes a restart failure on, unless the
        // reread fails too and its error takes over.
        await bridge.restartMcpServer(id).finally(() => refresh(bridge));
      }),
    remove(id: string) {
      // The first call for an id only arms it and a second one removes; a call with another id
      // moves the arming there.
      if (armedId !== id) return setArmedId(id);
      act(id, '删除 MCP 服务失败', async (bridge) => {
        await bridge.removeMcpServer(id);
        setArmedId('');
        await refresh(bridge);
      });
    },
    installPack: (pack: BuiltinMcpPackStatus) =>
      act(pack.id, '启用内置 MCP 工具失败', async (bridge) => {
        const server = await bridge.installBuiltinMcpPack(pack.id);
        await refresh(bridge);
        select(server.id);
        // Throwing comes last, so the new server is already listed and selected when its
        // connection error appears.
        demandConnected(server, `“${pack.name}”已添加，但连接失败`, '请检查本地运行时');
      }),
  };
}
