import type { AgentReachStatus } from '../../../contracts/agent-reach.ts';
import { type CommandRunner, runAgentReachCommand } from './command-runner.ts';
import { type AgentReachQueryInput, planAgentReachQuery } from './query-plan.ts';

export interface AgentReachResult extends Omit<AgentReachQueryInput, 'limit'> {
  backend: string;
  checkedAt: string;
  content: string;
  truncated: boolean;
}

const QUERY_TIMEOUT_MS = 45_000;
/** A little longer than that backend's own limit for a call. */
const XIAOHONGSHU_MCP_TIMEOUT_MS = 125_000;
const MAX_CONTENT_CHARS = 40_000;

export async function queryAgentReach(
  input: AgentReachQueryInput,
  status: AgentReachStatus,
  run: CommandRunner = runAgentReachCommand,
  signal?: AbortSignal,
): Promise<AgentReachResult> {
  const { executable, args, backend } = planAgentReachQuery(input, status);
  const timeoutMs = backend === 'xiaohongshu-mcp' ? XIAOHONGSHU_MCP_TIMEOUT_MS : QUERY_TIMEOUT_MS;
  const output = await run(executable, args, timeoutMs, signal);
  if (!output) throw new Error(`${backend} 没有返回可核验内容。`);
  return {
    channel: input.channel,
    operation: input.operation,
    target: input.target,
    backend,
    checkedAt: new Date().toISOString(),
    content: output.slice(0, MAX_CONTENT_CHARS),
    truncated: output.length > MAX_CONTENT_CHARS,
  };
}
