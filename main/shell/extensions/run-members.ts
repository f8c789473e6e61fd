// The extensions' members of a run's services.

import type { PreparedTurn } from '../../../contracts/run.ts';
import { withinLimits } from '../../base/time-limit.ts';
import { servesWorkspace } from '../../extensions/builtin-mcp-catalog.ts';
import type { McpCallPolicy } from '../../extensions/mcp.ts';
import type { AgentToolServices, ExternalContentPolicy } from '../../tools/agent-tools.ts';
import type { HostedRun } from '../run-host/hosted-run.ts';
import type { ExtensionServices } from './extension-services.ts';

function workspaceScope(workspacePath: string): McpCallPolicy {
  return { includesServer: (server) => servesWorkspace(server, workspacePath) };
}

export function callPolicy(
  turn: Pick<PreparedTurn, 'interactionMode' | 'autonomyMode' | 'workspacePath'>,
  content: ExternalContentPolicy = {},
): McpCallPolicy {
  const autonomy = turn.interactionMode === 'plan' ? 'read-only' : turn.autonomyMode;
  return {
    ...workspaceScope(turn.workspacePath),
    readOnlyOnly: autonomy === 'read-only',
    forceApproval: content.forceApproval || autonomy === 'confirm-writes',
    bypassApproval: !content.forceApproval && autonomy === 'full-access',
    riskApprovalOnly: autonomy === 'standard',
    untrustedContent: content.untrustedContent,
  };
}

/** For every turn. Without an approval channel, a call that would ask is refused. */
export function baseExtensionMembers(services: ExtensionServices, workspacePath: string): AgentToolServices {
  const { skillRegistry, mcpRegistry } = services;
  const scope = workspaceScope(workspacePath);
  return {
    readSkillReference: ({ skill, path, ...options }) =>
      skillRegistry.readReference(skill, path, workspacePath, options),
    listExternalTools: () => mcpRegistry.agentTools(scope),
    executeExternalTool: (call, signal) => mcpRegistry.callTool(call, undefined, signal, scope),
  };
}

/** For a queued run, whose autonomy decides which tools it sees and which calls ask. */
export function runExtensionMembers(
  { mcpRegistry }: ExtensionServices,
  { turn, signal: runSignal }: HostedRun,
  requestApproval: AgentToolServices['requestApproval'],
): AgentToolServices {
  return {
    // Stopping a run doesn't wait for a mute server; the attempt goes on for whoever else waits for it.
    listExternalTools: () => withinLimits({ signal: runSignal }, () => mcpRegistry.agentTools(callPolicy(turn))),
    executeExternalTool: (call, signal, content) =>
      mcpRegistry.callTool(call, requestApproval, signal, callPolicy(turn, content)),
  };
}
