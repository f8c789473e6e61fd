import {
  AGENT_REACH_CHANNEL_STATUSES,
  type AgentReachChannelEntry,
  type AgentReachStatus,
  agentReachChannels,
} from '../../../contracts/agent-reach.ts';
import { errorCode, errorMessage } from '../../../contracts/errors.ts';
import { asList, isFiniteNumber, isRecord, type JsonObject, oneOf, parseJson } from '../../../contracts/values.ts';
import { type CommandRunner, runAgentReachCommand } from './command-runner.ts';

const VERSION_TIMEOUT_MS = 5_000;
const DOCTOR_TIMEOUT_MS = 30_000;
const MAX_NAME_CHARS = 100;
const MAX_MESSAGE_CHARS = 500;
const MAX_BACKENDS = 8;
const DEFAULT_TIER = 2;

const written = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));

function readChannel(channel: string, member: JsonObject): AgentReachChannelEntry {
  return {
    status: oneOf(AGENT_REACH_CHANNEL_STATUSES, member.status, 'error'),
    name: written(member.name ?? channel).slice(0, MAX_NAME_CHARS),
    message: written(member.message ?? '').slice(0, MAX_MESSAGE_CHARS),
    tier: isFiniteNumber(member.tier) ? member.tier : DEFAULT_TIER,
    backends: asList(member.backends).slice(0, MAX_BACKENDS).map(written),
    ...(typeof member.active_backend === 'string' && { activeBackend: member.active_backend.slice(0, MAX_NAME_CHARS) }),
  };
}

function readChannels(output: string): AgentReachStatus['channels'] {
  const report = parseJson(output);
  if (!isRecord(report)) throw new Error('Agent Reach doctor 返回无效 JSON。');
  const channels: AgentReachStatus['channels'] = {};
  for (const channel of agentReachChannels) {
    const member = report[channel];
    if (isRecord(member)) channels[channel] = readChannel(channel, member);
  }
  return channels;
}

/** Fails only when the signal has fired; every other failure is the status's `error`. */
export async function inspectAgentReach(
  run: CommandRunner = runAgentReachCommand,
  signal?: AbortSignal,
): Promise<AgentReachStatus> {
  const status: AgentReachStatus = { installed: false, checkedAt: new Date().toISOString(), channels: {} };
  try {
    const versionOutput = await run('agent-reach', ['--version'], VERSION_TIMEOUT_MS, signal);
    status.installed = true;
    status.version = /\d+\.\d+\.\d+/.exec(versionOutput)?.[0];
    status.channels = readChannels(await run('agent-reach', ['doctor', '--json'], DOCTOR_TIMEOUT_MS, signal));
  } catch (error) {
    if (signal?.aborted) throw error;
    if (status.installed) status.error = `Agent Reach 已安装，但体检失败：${errorMessage(error)}`;
    else status.error = errorCode(error) === 'ENOENT' ? '未安装 Agent Reach，或命令未加入 PATH。' : errorMessage(error);
  }
  return status;
}
