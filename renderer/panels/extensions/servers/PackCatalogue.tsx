/*
 * Lists the built-in packs in a folding section of the server panel, each with a button to add it.
 * Unlike the cards of the plugin page, it offers no way to switch a pack off: a pack that is
 * installed and bound to this workspace just has a disabled button.
 */
import { ToolboxIcon } from '@phosphor-icons/react';
import type { BuiltinMcpPackStatus } from '../../../../contracts/extensions.ts';
import { TextButton } from '../../../kit/kit.ts';
import { Disclosure } from '../Disclosure.tsx';
import { Entry } from '../Entry.tsx';
import { builtinMcpCategoryIcons } from '../extension-tables.ts';
import { countTools, reachLabel } from '../pack-tools.ts';
import type { McpServers } from './use-mcp-servers.ts';

/**
 * Scope comes first: an installed pack bound elsewhere asks to be rebound, and its button stays
 * usable because disabling needs both flags.
 */
function actionLabel({ scopeMatches, installed }: BuiltinMcpPackStatus): string {
  if (!scopeMatches) return '重新绑定当前工作区';
  return installed ? '已添加' : '启用工具';
}

export function PackCatalogue({ mcp }: { mcp: McpServers }) {
  const { packs } = mcp;
  return (
    <Disclosure
      title="内置工具目录"
      remark={`${packs.length} 组 · ${countTools(packs)} 项工具`}
      aria-label="内置 MCP 工具包"
    >
      {packs.map((pack) => (
        <Entry
          key={pack.id}
          icon={builtinMcpCategoryIcons[pack.id] ?? ToolboxIcon}
          title={pack.name}
          remark={`${pack.toolNames.length} 项工具 · ${reachLabel(pack)}`}
          description={pack.description}
          action={
            <TextButton
              disabled={mcp.isBusy || (pack.installed && pack.scopeMatches)}
              onClick={() => mcp.installPack(pack)}
            >
              {mcp.busyKeys.includes(pack.id) ? '正在启用…' : actionLabel(pack)}
            </TextButton>
          }
        />
      ))}
    </Disclosure>
  );
}
