// A program of its own: serves the tools of one built-in pack over stdio. Every tool only reads.

import { realpath } from 'node:fs/promises';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import type { BuiltinMcpPackId } from '../../contracts/extensions.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { argumentValue, isWorkspaceBound, PACK_ARGUMENT, WORKSPACE_ARGUMENT } from './packs/command-line.ts';
import type { PackContext, PackTool } from './packs/pack-tool.ts';

/**
 * Each module is imported by its own `load`, so a process loads only the pack it serves. The
 * Record type makes the compiler demand an entry for every pack id.
 */
const packs: Record<BuiltinMcpPackId, { serverName: string; load: () => Promise<{ tools: PackTool[] }> }> = {
  research: { serverName: 'Quillfen 本地文献核验', load: () => import('./packs/research.ts') },
  data: { serverName: 'Quillfen 本地数据检查', load: () => import('./packs/data.ts') },
  developer: { serverName: 'Quillfen 本地开发核对', load: () => import('./packs/developer.ts') },
  writing: { serverName: 'Quillfen 文稿结构检查', load: () => import('./packs/writing.ts') },
  geospatial: { serverName: 'Quillfen 地理坐标工具', load: () => import('./packs/geospatial.ts') },
  release: { serverName: 'Quillfen 交付清单核对', load: () => import('./packs/release.ts') },
  workspace: { serverName: 'Quillfen 工作区文件检查', load: () => import('./packs/workspace.ts') },
  git: { serverName: 'Quillfen 代码版本检查', load: () => import('./packs/git.ts') },
  github: { serverName: 'Quillfen 公开代码仓库', load: () => import('./packs/github.ts') },
  crossref: { serverName: 'Quillfen 学术元数据检索', load: () => import('./packs/crossref.ts') },
  europepmc: { serverName: 'Quillfen 生物医学文献', load: () => import('./packs/europepmc.ts') },
  datacite: { serverName: 'Quillfen 科研数据集检索', load: () => import('./packs/datacite.ts') },
};

/**
 * The reason goes to stderr because stdout carries the protocol. Setting the exit code instead of
 * exiting at once lets the text be written out; the process then ends by itself, with nothing left
 * to do.
 */
function refuseToStart(reason: string): void {
  process.stderr.write(`${reason}\n`);
  process.exitCode = 2;
}

/**
 * The same value twice: as text for clients that read only `content`, and structured because a
 * tool with an output schema has to return that.
 */
function asResult(value: JsonObject) {
  return { content: [{ type: 'text' as const, text: JSON.stringify(value) }], structuredContent: value };
}

function declareTool(server: McpServer, tool: PackTool, context: PackContext): void {
  const declaration = {
    description: tool.description,
    inputSchema: tool.input,
    outputSchema: tool.output,
    annotations: { readOnlyHint: true, destructiveHint: false },
  };
  // An exception from `run` needs no handling here: the SDK answers the call with an error result
  // that carries its message, and the server goes on.
  server.registerTool(tool.name, declaration, async (args) => asResult(await tool.run(args, context)));
}

async function serve(args: string[]): Promise<void> {
  const packId = argumentValue(args, PACK_ARGUMENT);
  // Searches the table's own entries, so a name inherited from Object.prototype is not taken for a
  // pack.
  const pack = Object.entries(packs).find(([id]) => id === packId)?.[1];
  if (!pack) return refuseToStart('需要指定有效的 Quillfen 内置 MCP 工具包。');
  const root = isWorkspaceBound(packId) ? argumentValue(args, WORKSPACE_ARGUMENT) : undefined;
  // An empty path is refused like a missing one. For packs that aren't bound, a workspace argument
  // is ignored.
  if (isWorkspaceBound(packId) && !root) return refuseToStart('此工具包需要当前工作区路径。');
  // Started here but not awaited, so the server can connect before the path is resolved; all tools
  // share this one promise.
  const workspacePromise = root ? realpath(root) : undefined;
  // A root that can't be resolved fails the tools that need it, not the process.
  workspacePromise?.catch(() => undefined);

  const server = new McpServer({ name: pack.serverName, version: '1.0.0' });
  // All tools are declared before the connection opens, so the client's first listing is complete.
  for (const tool of (await pack.load()).tools) declareTool(server, tool, { workspacePromise, fetch });
  await server.connect(new StdioServerTransport());
}

// Reached when start-up itself fails, for example while a pack loads; code 1 keeps that apart from
// the 2 of a refused command line.
serve(process.argv.slice(2)).catch((error: unknown) => {
  console.error(error);
  process.exitCode = 1;
});
