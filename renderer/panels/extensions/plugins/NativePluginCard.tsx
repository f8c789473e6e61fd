/*
 * Draws one built-in pack as an entry with its state, its bound workspace, its tools and a single
 * button. The pack's flags are first turned into one set of words, so the status text, its tone,
 * the button label and the hint cannot disagree. A click hands the pack to the shared panel state,
 * which decides whether to install or to toggle it. The card holds no state of its own.
 */
import { ToolboxIcon } from '@phosphor-icons/react';
import type { BuiltinMcpPackStatus } from '../../../../contracts/extensions.ts';
import { Spinner, TextButton } from '../../../kit/kit.ts';
import { Entry } from '../Entry.tsx';
import { builtinMcpCategoryIcons, builtinMcpToolLabels } from '../extension-tables.ts';
import { reachLabel } from '../pack-tools.ts';
import type { Plugins } from './use-plugins.ts';

interface PackWords {
  status: string;
  tone?: 'good' | 'caution';
  action: string;
  hint: string;
}

/**
 * Checked with satisfies, so each entry must fit PackWords while the keys stay known by name and a
 * misspelt one fails to compile.
 */
const packWords = {
  elsewhere: { status: '工作区已变化 · 需重新绑定', tone: 'caution', action: '重新绑定', hint: '旧工作区范围' },
  running: { status: '运行中 · 本地原生', tone: 'good', action: '停用插件', hint: '工具已接入智能体' },
  waiting: { status: '已启用 · 等待连接', action: '停用插件', hint: '配置已保存' },
  disabled: { status: '未启用 · 本地原生', action: '启用插件', hint: '配置已保存' },
  absent: { status: '未启用 · 本地原生', action: '启用插件', hint: '启用后接入智能体' },
} satisfies Record<string, PackWords>;

/**
 * The order matters: a pack bound to another workspace asks for rebinding even if it is enabled
 * and connected. With scopeMatches true, enabled true and a status other than connected, the
 * result is the waiting words.
 */
function wordsFor({ scopeMatches, enabled, status, installed }: BuiltinMcpPackStatus): PackWords {
  if (!scopeMatches) return packWords.elsewhere;
  if (enabled) return status === 'connected' ? packWords.running : packWords.waiting;
  return installed ? packWords.disabled : packWords.absent;
}

export function NativePluginCard({ pack, panel }: { pack: BuiltinMcpPackStatus; panel: Plugins }) {
  const { status, tone, action, hint } = wordsFor(pack);
  // Picks out the card whose own action runs, for the spinner; the button itself is disabled on
  // the wider isBusy.
  const isWorking = panel.busyKeys.includes(pack.id);
  return (
    <Entry
      icon={builtinMcpCategoryIcons[pack.id] ?? ToolboxIcon}
      title={pack.name}
      remark={<span className={tone}>{status}</span>}
      description={pack.description}
      action={
        <>
          <TextButton
            className={pack.enabled && pack.scopeMatches ? undefined : 'inviting'}
            disabled={panel.isBusy}
            onClick={() => panel.switchPack(pack)}
          >
            {isWorking && <Spinner />}
            {isWorking ? '正在连接…' : action}
          </TextButton>
          <span className="aside">{hint}</span>
        </>
      }
    >
      {pack.workspacePath && (
        <p className="hint clip" title={pack.workspacePath}>
          绑定工作区：{pack.workspacePath}
        </p>
      )}
      <ul className="extension-marks">
        <li>{pack.toolNames.length} 项工具</li>
        <li>只读</li>
        <li>{reachLabel(pack)}</li>
      </ul>
      <ul className="tool-chips">
        {pack.toolNames.map((name) => (
          <li key={name}>{builtinMcpToolLabels[name] ?? name}</li>
        ))}
      </ul>
    </Entry>
  );
}
