/*
 * Shows one MCP server in full: its state, connection facts, instructions, tools and error output,
 * with buttons to edit, restart or delete it. It turns the server summary into text with small
 * pure helpers and leaves each change to the mcp object. Editing works by setting a form there,
 * which makes the panel swap to the editor. Buttons follow this server's own busy key, so work on
 * another server does not block them.
 */
import { ArrowClockwiseIcon, PencilSimpleIcon, TrashIcon } from '@phosphor-icons/react';
import type { McpApprovalMode, McpPublicTool, McpServerSummary } from '../../../../contracts/extensions.ts';
import { classNames, TextButton } from '../../../kit/kit.ts';
import { Facts, Notice } from '../../pieces/pieces.ts';
import { Disclosure } from '../Disclosure.tsx';
import { EnableSwitch } from '../EnableSwitch.tsx';
import { mcpServerToForm } from './mcp-server-form.ts';
import { mcpStatusLabels, StatusDot } from './server-status.tsx';
import type { McpServers } from './use-mcp-servers.ts';

const mcpApprovalLabels: Record<McpApprovalMode, string> = {
  prompt: '每次询问',
  'read-only': '只读自动',
  allow: '全部允许',
  deny: '禁止调用',
};

/**
 * Used only when the input schema is valid; ToolRow shows a different text otherwise.
 */
const outputContractNotes: Record<McpPublicTool['outputSchema'], string> = {
  invalid: '输出 schema 无效：结果将失败关闭',
  valid: '输入/输出均由宿主契约校验',
  none: '输入已校验 · 非结构化结果依赖计划断言',
};

/**
 * Destructive outranks read-only, so a tool that declares both gets the danger badge. A tool that
 * declares neither is marked as an external operation with a caution tone.
 */
function badgeOf({ destructive, readOnly }: McpPublicTool): { label: string; tone?: string } {
  if (destructive) return { label: '破坏性声明', tone: 'danger' };
  return readOnly ? { label: '只读声明' } : { label: '外部操作', tone: 'caution' };
}

function ToolRow({ tool }: { tool: McpPublicTool }) {
  const badge = badgeOf(tool);
  // Either schema being invalid marks the row as a problem, but only one text fits. The input
  // comes first: with an invalid input and a valid output, the row says that the call will be
  // refused.
  const isBroken = !tool.inputSchemaValid || tool.outputSchema === 'invalid';
  return (
    <li>
      <header>
        <code>{tool.name}</code>
        <small className={classNames('sign', badge.tone)}>{badge.label}</small>
      </header>
      <p className="tool-description" title={tool.description}>
        {tool.description}
      </p>
      <p className={classNames('hint', isBroken && 'problem')}>
        {tool.inputSchemaValid ? outputContractNotes[tool.outputSchema] : '输入 schema 无效：调用将被拒绝'}
      </p>
    </li>
  );
}

/**
 * Joins whatever parts are present. Version '1.2' of 'docs' with pid 41 gives the status label,
 * then 'docs 1.2' and 'PID 41', with dots between them.
 */
function statusLine({ status, serverName = '', serverVersion, pid }: McpServerSummary): string {
  // Without a version the name is dropped as well. The empty default for serverName keeps the word
  // 'undefined' out of the text when only a version was reported.
  const reported = serverVersion && `${serverName} ${serverVersion}`;
  return [mcpStatusLabels[status], reported, pid && `PID ${pid}`].filter(Boolean).join(' · ');
}

export function ServerDetail({ server, mcp }: { server: McpServerSummary; mcp: McpServers }) {
  const { id, name, enabled, tools } = server;
  // Looks for this server's id rather than any busy key, and governs the switch and all three
  // footer buttons.
  const busy = mcp.busyKeys.includes(id);
  // The connection is the command for stdio and the address otherwise. Timeouts are kept in
  // milliseconds and shown in seconds, so 10000 reads as 10s and 1500 as 1.5s.
  const facts = [
    { label: '连接', value: server.transport === 'stdio' ? server.command : server.url },
    { label: '审批', value: mcpApprovalLabels[server.approvalMode] },
    { label: '超时', value: `启动 ${server.startupTimeoutMs / 1000}s · 工具 ${server.toolTimeoutMs / 1000}s` },
  ];
  // Tool keys include the index, so they stay unique even if a server reports the same name twice.
  // Restart also needs an enabled server. The delete button asks for a second click while armedId
  // equals this id.
  return (
    <article className="server-detail" aria-label={name}>
      <header>
        <div>
          <h3>{name}</h3>
          <p className="hint">
            <StatusDot status={server.status} />
            {statusLine(server)}
          </p>
        </div>
        <EnableSwitch name={name} enabled={enabled} busy={busy} onSwitch={() => mcp.toggle(server)} />
      </header>
      <Facts rows={facts} />
      <Notice tone="danger">{server.error}</Notice>
      {server.instructions && (
        <section>
          <h4>Server instructions</h4>
          <pre className="code extension-text">{server.instructions}</pre>
        </section>
      )}
      <section>
        <h4>
          已暴露工具 <span className="aside">{tools.length} 项</span>
        </h4>
        {tools.length === 0 && <p className="hint">{enabled ? '连接服务后显示工具清单。' : '该服务已停用。'}</p>}
        <ul className="server-tools">
          {tools.map((tool, index) => (
            <ToolRow key={`${index} ${tool.name}`} tool={tool} />
          ))}
        </ul>
      </section>
      {server.stderr && (
        <Disclosure title="STDERR">
          <pre className="code extension-text">{server.stderr}</pre>
        </Disclosure>
      )}
      <footer className="extension-actions">
        <TextButton disabled={busy} onClick={() => mcp.setForm(mcpServerToForm(server))}>
          <PencilSimpleIcon />
          编辑
        </TextButton>
        <TextButton disabled={busy || !enabled} onClick={() => mcp.restart(id)}>
          <ArrowClockwiseIcon />
          重启
        </TextButton>
        <TextButton
          className={classNames('danger', mcp.armedId !== id && 'quiet')}
          disabled={busy}
          onClick={() => mcp.remove(id)}
        >
          <TrashIcon />
          {mcp.armedId === id ? '再次点击永久删除' : '删除'}
        </TextButton>
      </footer>
    </article>
  );
}
