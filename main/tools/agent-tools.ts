// The built-in tools: their catalog, their activity cards and their execution.

export type { ToolActivityCard } from './activity-card.ts';
export { parseArguments } from './arguments.ts';
export { agentToolDefinitions, availableToolNames, isBuiltInTool } from './catalog.ts';
export { activityForToolCall, executeAgentTool } from './dispatcher.ts';
export { KnownVersions } from './known-versions.ts';
export { rememberAttachments } from './remembered-reads.ts';
export type * from './services.ts';
export type { BuiltInToolName } from './tool-names.ts';
