/*
 * Shows whether Agent Reach is installed on this machine and how each of its channels is doing.
 * The desktop bridge supplies one status report, loaded through useLoaded and fetched again by the
 * recheck button. That report drives the summary line, the choice between installation note and
 * channel list, and each row.
 */
import './agent-reach.css';

import { ArrowClockwiseIcon } from '@phosphor-icons/react';
import type { MouseEvent } from 'react';
import {
  type AgentReachChannel,
  type AgentReachChannelEntry,
  type AgentReachStatus,
  agentReachChannels,
  readyChannelCount,
} from '../../../contracts/agent-reach.ts';
import { Spinner, TextButton } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { Notice, SettingGroup, useLoaded } from '../pieces/pieces.ts';

const REPOSITORY = 'https://github.com/Panniantong/Agent-Reach';
/**
 * The off look also serves a channel for which the report has no entry.
 */
const DOT_CLASSES: Record<AgentReachChannelEntry['status'], string> = {
  ok: 'dot good',
  warn: 'dot caution',
  error: 'dot danger',
  off: 'dot hollow',
};

/**
 * Without an installation the line shows the report's error, or says that detection is running
 * when there is none. Otherwise it counts ready channels against the full list, so 4 ready out of
 * 10 would read 4/10.
 */
function statusLine(status?: AgentReachStatus): string {
  if (!status?.installed) return status?.error ?? '正在检测本机安装…';
  return `检测到 Agent Reach ${status.version ?? ''} · ${readyChannelCount(status)}/${agentReachChannels.length} 个渠道就绪`;
}

function InstallationNote() {
  const shell = useShell();
  // In the desktop application the link is handed to the bridge. Without the bridge the handler
  // returns before preventDefault, so the anchor opens a new tab as usual.
  const openRepository = (event: MouseEvent) => {
    const bridge = window.quillfen;
    if (!bridge) return;
    event.preventDefault();
    void shell.attempt('打开链接失败', () => bridge.openExternal(REPOSITORY));
  };
  return (
    <p className="settings-note">
      先按照{' '}
      <a className="link" href={REPOSITORY} target="_blank" rel="noreferrer" onClick={openRepository}>
        Agent Reach 官方仓库
      </a>
      安装 CLI 并配置需要的渠道，然后重新体检。安装与登录不会由 Quillfen 自动执行。
    </p>
  );
}

/**
 * The rows follow the fixed channel list rather than the report, so a channel the report omits
 * still appears, with its identifier as the name and texts saying that it was not checked.
 */
function ChannelRow({ channel, entry }: { channel: AgentReachChannel; entry?: AgentReachChannelEntry }) {
  // The backend uses || so that an empty string also falls through to the status, whereas the name
  // and message are replaced only when null or undefined.
  return (
    <li>
      <i className={DOT_CLASSES[entry?.status ?? 'off']} />
      <span>{entry?.name ?? channel}</span>
      <span className="aside clip">{entry?.activeBackend || entry?.status || '未检测'}</span>
      <span className="hint">{entry?.message ?? '未返回状态'}</span>
    </li>
  );
}

/** Only reads: installing and logging in stay with the user. */
export function AgentReachPanel() {
  const bridge = window.quillfen;
  // Two errors are kept apart: this one means the check itself failed, while status.error comes
  // inside a report that did arrive. Without the bridge the loader yields undefined, so the
  // installation note is shown.
  const {
    value: status,
    error,
    loading,
    reload,
  } = useLoaded(bridge && 'agent-reach', async () => bridge?.inspectAgentReach(), '体检失败');
  // Disabled while loading, so a second check cannot be started from here before the first has
  // ended.
  const recheck = (
    <TextButton disabled={loading} onClick={reload}>
      {loading ? <Spinner /> : <ArrowClockwiseIcon />}
      重新体检
    </TextButton>
  );
  return (
    <SettingGroup title="Agent Reach 渠道" hint={statusLine(status)} action={recheck}>
      {status?.installed ? <Notice tone="danger">{status.error}</Notice> : <InstallationNote />}
      <Notice tone="danger">{error}</Notice>
      {status?.installed && (
        <>
          <ul className="reach-channels" aria-label="渠道状态">
            {agentReachChannels.map((channel) => (
              <ChannelRow key={channel} channel={channel} entry={status.channels[channel]} />
            ))}
          </ul>
          <p className="hint settings-note">
            智能体可使用 inspect_agent_reach 与 agent_reach_query
            进行只读体检、搜索和读取。后端会按当前体检结果选择；部分渠道只显示状态，登录态与实际命令可能仍需平台验证。
          </p>
        </>
      )}
    </SettingGroup>
  );
}
