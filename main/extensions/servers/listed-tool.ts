import type { McpPublicTool } from '../../../contracts/extensions.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import type { McpSchemaContract } from '../schemas/audits.ts';
import type { McpServerConfig } from './server-config.ts';

export interface McpListedTool {
  name: string;
  dynamicName: string;
  description: string;
  inputSchema: JsonObject;
  annotations: { readOnlyHint: boolean; destructiveHint: boolean };
  inputContract: McpSchemaContract;
  outputContract: McpSchemaContract;
}

/** The most that one server may list. */
export const MAX_TOOLS = 96;
export const MAX_INSTRUCTIONS_CHARS = 12_000;
const MAX_DYNAMIC_NAME_CHARS = 64;
const MAX_PUBLIC_DESCRIPTION_CHARS = 2_000;

/** The name under which a tool is offered to models. */
export function dynamicToolName(serverId: string, toolName: string): string {
  const prefix = `mcp_${serverId.replace(/[^A-Za-z0-9]/g, '').slice(0, 8)}_`;
  const plain = toolName.replace(/[^A-Za-z0-9-]+/g, '_');
  const trimmed = /[A-Za-z0-9](?:.*[A-Za-z0-9])?/.exec(plain)?.[0] ?? 'tool';
  return (prefix + trimmed).slice(0, MAX_DYNAMIC_NAME_CHARS);
}

/** Names without Latin letters all come out alike, so those after the first get a number. */
export function reserveName(name: string, taken: Set<string>): string {
  let free = name;
  for (let number = 2; taken.has(free); number++) {
    const ending = `_${number}`;
    free = name.slice(0, MAX_DYNAMIC_NAME_CHARS - ending.length) + ending;
  }
  taken.add(free);
  return free;
}

export function filteredTools({ enabledTools, disabledTools }: McpServerConfig, tools: McpListedTool[]) {
  return tools.filter(
    ({ name }) => (enabledTools.length === 0 || enabledTools.includes(name)) && !disabledTools.includes(name),
  );
}

/** For runs, a tool that gives both hints counts as destructive. */
export function isReadOnlyTool({ annotations }: McpListedTool): boolean {
  return annotations.readOnlyHint && !annotations.destructiveHint;
}

export function contractStates({
  inputContract,
  outputContract,
}: McpListedTool): Pick<McpPublicTool, 'inputSchemaValid' | 'outputSchema'> {
  const declared = outputContract.validDefinition ? 'valid' : 'invalid';
  return {
    inputSchemaValid: inputContract.validDefinition,
    outputSchema: outputContract.advertised ? declared : 'none',
  };
}

export function publicTool(tool: McpListedTool): McpPublicTool {
  return {
    name: tool.name,
    dynamicName: tool.dynamicName,
    description: (tool.description || '该 MCP 服务未提供工具说明。').slice(0, MAX_PUBLIC_DESCRIPTION_CHARS),
    readOnly: tool.annotations.readOnlyHint,
    destructive: tool.annotations.destructiveHint,
    ...contractStates(tool),
  };
}
