/*
 * Shows the MCP servers as a list beside the details of the selected one, with the built-in packs
 * above. All state comes from useMcpServers and is passed down, so the list, the details and the
 * editor work on the same selection and form. While a form is set, the editor takes the place of
 * the whole panel, and clearing the form brings the list back.
 */
import '../extensions.css';

import { ArrowsClockwiseIcon, PlugsConnectedIcon, PlusIcon } from '@phosphor-icons/react';
import type { McpServerSummary } from '../../../../contracts/extensions.ts';
import { EmptyState, Spinner, TextButton } from '../../../kit/kit.ts';
import { Notice, SettingGroup } from '../../pieces/pieces.ts';
import { PanelError } from '../PanelError.tsx';
import { emptyMcpServerForm } from './mcp-server-form.ts';
import { PackCatalogue } from './PackCatalogue.tsx';
import { ServerDetail } from './ServerDetail.tsx';
import { ServerEditor } from './ServerEditor.tsx';
import { mcpStatusLabels, StatusDot } from './server-status.tsx';
import { type McpServers, useMcpServers } from './use-mcp-servers.ts';

/**
 * The button is marked as current only when its id is the shown one; otherwise the attribute is
 * left out. The second line gives the number of tools, or the status label while there are none.
 */
function ServerRow({ server, mcp }: { server: McpServerSummary; mcp: McpServers }) {
  const { id, name, transport, tools, status } = server;
  return (
    <button
      type="button"
      className="row tall"
      title={name}
      aria-current={id === mcp.shown?.id || undefined}
      onClick={() => mcp.select(id)}
    >
      <StatusDot status={status} />
      <span className="label">
        {name}
        <small>
          {transport === 'stdio' ? 'STDIO' : 'HTTP'} ·{' '}
          {tools.length > 0 ? `${tools.length} 项工具` : mcpStatusLabels[status]}
        </small>
      </span>
      {server.required && <span className="aside">必需</span>}
    </button>
  );
}

function ServerList({ mcp }: { mcp: McpServers }) {
  // Tested before loading, so known servers stay visible during a refresh. The busy notice and the
  // empty state are for an empty list only.
  if (mcp.servers.length > 0)
    return mcp.servers.map((server) => <ServerRow key={server.id} server={server} mcp={mcp} />);
  if (mcp.loading) return <Notice tone="busy">正在读取 MCP 配置</Notice>;
  return (
    <EmptyState icon={PlugsConnectedIcon} title="还没有 MCP 服务" text="添加本地 STDIO 或远程 Streamable HTTP 服务。" />
  );
}

export function McpPanel() {
  const mcp = useMcpServers();
  // The hook has to be called above this return, since React needs the same hooks on each render.
  // Its state also outlives the switch to the editor and back.
  if (mcp.form) return <ServerEditor form={mcp.form} mcp={mcp} />;
  const actions = (
    <>
      <TextButton className="quiet" disabled={mcp.loading} onClick={mcp.connectAll}>
        {mcp.loading ? <Spinner /> : <ArrowsClockwiseIcon />}
        连接并刷新
      </TextButton>
      <TextButton className="primary" onClick={() => mcp.setForm(emptyMcpServerForm())}>
        <PlusIcon />
        添加服务
      </TextButton>
    </>
  );
  // The details are keyed by server id, so choosing another server mounts them afresh and no inner
  // state, such as an opened section, carries over. The catalogue is left out when there are no
  // packs.
  return (
    <div className="extensions">
      <SettingGroup title="MCP 工具" hint="内置离线与在线工具可直接启用；第三方服务单独配置" action={actions} />
      {mcp.packs.length > 0 && <PackCatalogue mcp={mcp} />}
      <div className="server-browser">
        <div className="server-list">
          <ServerList mcp={mcp} />
        </div>
        {mcp.shown ? (
          <ServerDetail key={mcp.shown.id} server={mcp.shown} mcp={mcp} />
        ) : (
          <p className="server-placeholder hint">
            <b>选择一个 MCP 服务</b>
            查看工具、instructions、权限和连接日志。
          </p>
        )}
      </div>
      <PanelError text={mcp.error} />
    </div>
  );
}
