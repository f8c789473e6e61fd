// The host's own check of what goes to an MCP tool and of what comes back.

export { auditMcpMutationOutcome, auditMcpSchemaValue } from './schemas/audits.ts';
export type { McpSchemaAudit, McpSchemaContract } from './schemas/audits.ts';
export { compileMcpSchemaContract } from './schemas/compile.ts';
