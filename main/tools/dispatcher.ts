import { abortError, markNothingDone, nothingDoneError } from '../../contracts/errors.ts';
import type { ToolCall, ToolResult } from '../../contracts/tools.ts';
import { asRecord, parseJson } from '../../contracts/values.ts';
import { genericCard, type ToolActivityCard } from './activity-card.ts';
import { parseArguments } from './arguments.ts';
import { findTool } from './catalog.ts';
import type { AgentToolServices } from './services.ts';

/** Runs one call of a built-in tool. The engine's gates have passed by now. */
export async function executeAgentTool(
  workspaceRoot: string,
  call: ToolCall,
  services: AgentToolServices = {},
  signal?: AbortSignal,
): Promise<ToolResult> {
  if (signal?.aborted) throw markNothingDone(abortError('The operation was aborted'));
  const args = parseArguments(call.arguments);
  const tool = findTool(call.name);
  if (!tool) throw nothingDoneError(`不支持的工具：${call.name}。`);
  return tool.run(args, { root: workspaceRoot, services, signal });
}

/** Never fails: broken arguments count as none, and the call itself reports what is wrong with them. */
export function activityForToolCall(name: string, rawArguments: string): ToolActivityCard {
  return findTool(name)?.card?.(asRecord(parseJson(rawArguments))) ?? genericCard(name);
}
