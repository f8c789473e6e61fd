import { type AgentReachChannel, type AgentReachStatus, agentReachChannels } from '../../../contracts/agent-reach.ts';
import { nothingDoneError } from '../../../contracts/errors.ts';
import { isOneOf } from '../../../contracts/values.ts';
import { boundedCount } from '../bounded-count.ts';
import { COMMAND_TABLE } from './command-table.ts';
import { textTarget } from './targets.ts';

/** As a model wrote it: planning checks every member. */
export interface AgentReachQueryInput {
  channel: string;
  operation: string;
  target: string;
  limit?: number;
}

export interface AgentReachCommand {
  executable: string;
  args: string[];
  backend: string;
}

const DEFAULT_LIMIT = 5;
const MAX_LIMIT = 10;

function selectedBackend({ installed, channels }: AgentReachStatus, channel: AgentReachChannel): string {
  if (!installed) throw new Error('未检测到 Agent Reach。请先安装上游 CLI，然后在设置中重新体检。');
  const entry = channels[channel];
  if (entry?.status !== 'ok') throw new Error(`${channel} 渠道尚未就绪：${entry?.message ?? '未返回状态'}`);
  if (!entry.activeBackend)
    throw new Error(`${channel} 当前没有已验证的读取后端；请在 Agent Reach 中完成配置后重新体检。`);
  return entry.activeBackend;
}

export function planAgentReachQuery(
  input: AgentReachQueryInput,
  status: AgentReachStatus,
  env = process.env,
): AgentReachCommand {
  const { channel, operation } = input;
  if (!isOneOf(agentReachChannels, channel)) throw new Error('不支持的 Agent Reach 渠道。');
  if (operation !== 'search' && operation !== 'read') throw new Error('仅支持只读搜索和读取。');
  const target = textTarget(input.target);
  const limit = boundedCount(input.limit, DEFAULT_LIMIT, 1, MAX_LIMIT);
  const backend = selectedBackend(status, channel);
  const row = COMMAND_TABLE.find(
    (row) => row.channel === channel && (row.isPrefix ? backend.startsWith(row.backend) : backend === row.backend),
  );
  const commandLine = row?.[operation];
  if (!commandLine) {
    const verb = operation === 'search' ? '搜索' : '读取';
    throw nothingDoneError(
      `${channel} 当前的后端没有可安全自动调用的${verb}命令；可查看体检结果并在受审批的终端使用上游工具。`,
    );
  }
  row.requireEnvironment?.(env);
  const [executable, ...args] = commandLine(target, String(limit));
  return { executable, args, backend };
}
