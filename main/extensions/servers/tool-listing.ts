// Reads a server's answer to `tools/list`. One odd schema spoils only its own tool.

import { setImmediate as breathe } from 'node:timers/promises';
import { asText, isRecord, type JsonObject } from '../../../contracts/values.ts';
import { compileMcpSchemaContract } from '../mcp-schema-contract.ts';
import { dynamicToolName, MAX_TOOLS, type McpListedTool, reserveName } from './listed-tool.ts';

const MAX_COMPILING_MS = 30_000;

function cleanInputSchema(listed: unknown): JsonObject {
  if (!isRecord(listed)) return { type: 'object', properties: {}, additionalProperties: true };
  const schema: JsonObject = { ...listed, type: listed.type ?? 'object' };
  if (schema.type === 'object' && !isRecord(schema.properties)) schema.properties = {};
  return schema;
}

async function readTool(serverId: string, listed: JsonObject, takenNames: Set<string>): Promise<McpListedTool> {
  const name = asText(listed.name);
  const inputSchema = cleanInputSchema(listed.inputSchema);
  const hints = isRecord(listed.annotations) ? listed.annotations : {};
  return {
    name,
    dynamicName: reserveName(dynamicToolName(serverId, name), takenNames),
    description: asText(listed.description),
    inputSchema,
    annotations: { readOnlyHint: hints.readOnlyHint === true, destructiveHint: hints.destructiveHint === true },
    inputContract: await compileMcpSchemaContract(inputSchema, true),
    outputContract: await compileMcpSchemaContract(listed.outputSchema ?? undefined),
  };
}

export async function readToolListing(serverId: string, listing: JsonObject): Promise<McpListedTool[]> {
  if (!Array.isArray(listing.tools)) throw new Error('MCP 服务未返回有效工具清单。');
  if (listing.tools.length > MAX_TOOLS) throw new Error(`单个 MCP 服务工具数不能超过 ${MAX_TOOLS}。`);
  const tools: McpListedTool[] = [];
  const start = performance.now();
  const takenNames = new Set<string>();
  for (const listed of listing.tools.filter(isRecord).filter(({ name }) => asText(name))) {
    if (performance.now() - start > MAX_COMPILING_MS) throw new Error('MCP 服务的工具 schema 过于复杂，已停止编译。');
    await breathe();
    tools.push(await readTool(serverId, listed, takenNames));
  }
  return tools;
}
