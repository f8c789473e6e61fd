/*
 * Gives an MCP server's status its wording and the classes of its dot; as both tables are Records
 * over the status union, a newly added status fails type checking until each table covers it.
 */
import type { McpServerStatus } from '../../../../contracts/extensions.ts';

export const mcpStatusLabels: Record<McpServerStatus, string> = {
  disabled: '已停用',
  disconnected: '待连接',
  connecting: '连接中',
  connected: '已连接',
  failed: '连接失败',
};

const dotClasses: Record<McpServerStatus, string> = {
  disabled: 'hollow faint',
  disconnected: 'hollow',
  connecting: 'running',
  connected: 'good',
  failed: 'danger',
};

export function StatusDot({ status }: { status: McpServerStatus }) {
  return <i className={`dot ${dotClasses[status]}`} role="img" aria-label={mcpStatusLabels[status]} />;
}
