// The configured MCP servers and their tools in runs. The client library loads with the first connection.

export { McpRegistry } from './servers/registry.ts';
export { type McpServerConfig, validateInput } from './servers/server-config.ts';
export type { McpCallPolicy } from './servers/call-approval.ts';
export { dynamicToolName } from './servers/listed-tool.ts';
