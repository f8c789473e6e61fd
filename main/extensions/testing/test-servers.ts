/*
 * Helps tests set up MCP servers and a registry to hold them. Server inputs run a Node program,
 * either a published package or the scripted server, whose behaviour comes from a JSON file; the
 * registry is disposed when the test finishes.
 */
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import type { McpServerInput } from '../../../contracts/extensions.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { dynamicToolName, McpRegistry } from '../mcp.ts';
import type { McpRegistryOptions } from '../servers/registry.ts';
import type { ServerScript } from './scripted-server.ts';
import scriptedServerProgram from './scripted-server.ts?entry';

export const readTool = { name: 'look', annotations: { readOnlyHint: true } };
export const writeTool = { name: 'change' };

/**
 * Resolves to the installed package's file and throws when the package isn't installed.
 */
export function realServerProgram(name: 'filesystem' | 'everything'): string {
  return createRequire(import.meta.url).resolve(`@modelcontextprotocol/server-${name}/dist/index.js`);
}

/**
 * Runs on the same Node binary as the test and allows a minute for startup.
 */
export function nodeServer(name: string, args: string[]): McpServerInput {
  return { name, transport: 'stdio', command: process.execPath, args, startupTimeoutMs: 60_000 };
}

/** The script goes through a file, because an argument may hold only 256 characters. */
export function scriptedServer(name: string, script: ServerScript): McpServerInput {
  const folder = temporaryFolder({ 'script.json': JSON.stringify(script) });
  return nodeServer(name, [scriptedServerProgram, join(folder, 'script.json')]);
}

export function isAlive(pid = 0): boolean {
  try {
    // Signal 0 delivers nothing and just checks the process; it throws when there is none.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}

export async function openRegistry(options: Partial<McpRegistryOptions> = {}) {
  const filePath = options.filePath ?? join(temporaryFolder(), 'mcp-servers-v1.json');
  const registry = new McpRegistry({ clientVersion: '1.0.0', ...options, filePath });
  // Registered before `initialize`, so a registry that fails to start is still disposed.
  onTestFinished(() => registry.dispose());
  await registry.initialize();
  return { registry, filePath };
}

/**
 * A string is passed on as it is, so a test can also send arguments that aren't valid JSON.
 */
export function callOf(serverId: string, tool: string, args: JsonObject | string = {}) {
  const text = typeof args === 'string' ? args : JSON.stringify(args);
  return { id: 'call-1', name: dynamicToolName(serverId, tool), arguments: text };
}
