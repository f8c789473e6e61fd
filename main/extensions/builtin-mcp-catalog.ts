// To the registry an installed pack is an ordinary stdio server. This is how one is configured and recognised.

import { resolve } from 'node:path';
import type {
  BuiltinMcpPackId,
  BuiltinMcpPackStatus,
  McpServerInput,
  McpServerSettings,
  McpServerSummary,
} from '../../contracts/extensions.ts';
import { pathKey } from '../workspace/workspace.ts';
import program from './builtin-mcp-server.ts?entry';
import { argumentValue, isWorkspaceBound, PACK_ARGUMENT, WORKSPACE_ARGUMENT } from './packs/command-line.ts';
import { BUILTIN_MCP_PACKS } from './packs/pack-table.ts';

export { BUILTIN_MCP_PACKS };

type Launched = Pick<McpServerSettings, 'name' | 'transport' | 'command' | 'args'>;

const STARTUP_TIMEOUT_MS = 10_000;
const TOOL_TIMEOUT_MS = 30_000;

/**
 * The name, command and order of arguments written here are what installedBuiltinMcpPackId looks
 * for. Change one without the other and installed packs are no longer recognised.
 */
export function builtinMcpInput(id: string, workspaceRoot = '.'): McpServerInput {
  const pack = BUILTIN_MCP_PACKS.find((listed) => listed.id === id);
  if (!pack) throw new Error('未知的内置 MCP 工具包。');
  // Resolved to an absolute path, so the binding doesn't depend on the folder in which the server
  // is later started; the default `.` becomes this process's current folder.
  const binding = isWorkspaceBound(id) ? [WORKSPACE_ARGUMENT + resolve(workspaceRoot)] : [];
  return {
    name: pack.name,
    transport: 'stdio',
    command: process.execPath,
    args: [program, PACK_ARGUMENT + id, ...binding],
    environment: {},
    approvalMode: 'read-only',
    startupTimeoutMs: STARTUP_TIMEOUT_MS,
    toolTimeoutMs: TOOL_TIMEOUT_MS,
  };
}

/**
 * Finds the pack by the server's name and then demands the exact launch line, so a renamed server
 * or one saved with another executable counts as not installed.
 */
export function installedBuiltinMcpPackId({ name, transport, command, args }: Launched): BuiltinMcpPackId | undefined {
  const pack = BUILTIN_MCP_PACKS.find((listed) => listed.name === name);
  if (!pack || transport !== 'stdio' || command !== process.execPath) return undefined;
  const [entry, packArgument, ...rest] = args;
  // A bound pack must have exactly one more argument, its workspace, and the others none; anything
  // extra makes it an ordinary server.
  const restFits = isWorkspaceBound(pack.id)
    ? rest.length === 1 && argumentValue(rest, WORKSPACE_ARGUMENT) !== undefined
    : rest.length === 0;
  return entry === program && packArgument === PACK_ARGUMENT + pack.id && restFits ? pack.id : undefined;
}

export function installedPackServer(servers: McpServerSummary[], packId: string): McpServerSummary | undefined {
  // If a pack was installed twice, the later entry in the list stands for it.
  return servers.findLast((server) => installedBuiltinMcpPackId(server) === packId);
}

/** Goes by the arguments alone: a pack whose server was renamed still reads the folder that it is bound to. */
function boundWorkspace({ args }: Launched): string | undefined {
  // The program must come first, so another server's `args` never count as a binding, whatever
  // they contain.
  const isBoundPack = args[0] === program && isWorkspaceBound(argumentValue(args, PACK_ARGUMENT));
  return isBoundPack ? argumentValue(args, WORKSPACE_ARGUMENT) : undefined;
}

/** False for a pack that is bound to another folder: a model would take that project's files for this one's. */
export function servesWorkspace(server: Launched, workspaceRoot: string): boolean {
  const bound = boundWorkspace(server);
  // A server without a binding fits every folder. The keys are compared rather than the raw
  // strings, by the workspace's own notion of the same path.
  return bound === undefined || pathKey(bound) === pathKey(workspaceRoot);
}

export function builtinMcpPackStatuses(servers: McpServerSummary[], workspaceRoot: string): BuiltinMcpPackStatus[] {
  // One row for each pack, in the table's order. A pack that isn't installed reads as disabled and
  // disconnected, and its scope matches because there is no folder to disagree with.
  return BUILTIN_MCP_PACKS.map((pack) => {
    const server = installedPackServer(servers, pack.id);
    return {
      ...pack,
      installed: server !== undefined,
      serverId: server?.id,
      enabled: server?.enabled ?? false,
      status: server?.status ?? 'disconnected',
      workspacePath: server && boundWorkspace(server),
      scopeMatches: !server || servesWorkspace(server, workspaceRoot),
    };
  });
}
