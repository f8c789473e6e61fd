// MCP servers, built-in packs, plugins, skills and project instructions, as pages see them.

export const MCP_TRANSPORTS = ['stdio', 'streamable-http'] as const;
export type McpTransport = (typeof MCP_TRANSPORTS)[number];

export const MCP_APPROVAL_MODES = ['prompt', 'read-only', 'allow', 'deny'] as const;
export type McpApprovalMode = (typeof MCP_APPROVAL_MODES)[number];

export type McpServerStatus = 'disabled' | 'disconnected' | 'connecting' | 'connected' | 'failed';

export const DEFAULT_STARTUP_TIMEOUT_MS = 10_000;
export const DEFAULT_TOOL_TIMEOUT_MS = 60_000;
export const STARTUP_TIMEOUT_RANGE_MS = { min: 1_000, max: 60_000 };
export const TOOL_TIMEOUT_RANGE_MS = { min: 1_000, max: 600_000 };

/** What the user sets of a server. Of the environment entries and headers a page learns only the names. */
export interface McpServerSettings {
  id: string;
  name: string;
  transport: McpTransport;
  enabled: boolean;
  required: boolean;
  command?: string;
  args: string[];
  workingDirectory?: string;
  environmentKeys: string[];
  url?: string;
  bearerTokenEnvVar?: string;
  headerKeys: string[];
  approvalMode: McpApprovalMode;
  enabledTools: string[];
  disabledTools: string[];
  startupTimeoutMs: number;
  toolTimeoutMs: number;
}

/** With an id it changes that server: an absent field stays, an empty text clears, a map replaces the stored one. */
export interface McpServerInput extends Partial<Omit<McpServerSettings, 'environmentKeys' | 'headerKeys'>> {
  environment?: Record<string, string>;
  headers?: Record<string, string>;
}

export interface McpPublicTool {
  name: string;
  /** The name under which models see the tool. */
  dynamicName: string;
  description: string;
  readOnly: boolean;
  destructive: boolean;
  inputSchemaValid: boolean;
  outputSchema: 'none' | 'valid' | 'invalid';
}

export interface McpServerSummary extends McpServerSettings {
  status: McpServerStatus;
  tools: McpPublicTool[];
  instructions?: string;
  serverName?: string;
  serverVersion?: string;
  pid?: number;
  stderr?: string;
  error?: string;
  connectedAt?: string;
  updatedAt: string;
}

export type BuiltinMcpPackId =
  | 'research'
  | 'data'
  | 'developer'
  | 'writing'
  | 'geospatial'
  | 'release'
  | 'workspace'
  | 'git'
  | 'github'
  | 'crossref'
  | 'europepmc'
  | 'datacite';

export interface BuiltinMcpPack {
  id: BuiltinMcpPackId;
  name: string;
  description: string;
  toolNames: string[];
  online?: true;
}

export interface BuiltinMcpPackStatus extends BuiltinMcpPack {
  installed: boolean;
  serverId?: string;
  enabled: boolean;
  status: McpServerStatus;
  /** The folder that an installed `workspace` or `git` pack is bound to. */
  workspacePath?: string;
  scopeMatches: boolean;
}

export type PluginSource = 'workspace' | 'quillfen' | 'codex' | 'builtin';

export interface PluginMcpPreview {
  name: string;
  transport: McpTransport;
  /** The command, or the origin of the address. */
  target: string;
}

export interface PluginRecord {
  /** The source and the name, joined by ":". */
  id: string;
  name: string;
  displayName?: string;
  version: string;
  description: string;
  path: string;
  source: PluginSource;
  managed: boolean;
  skillsPath?: string;
  skillNames: string[];
  skillCount: number;
  hasMcp: boolean;
  mcpServers: PluginMcpPreview[];
  hasApp: boolean;
  hasHooks: boolean;
  updatedAt: string;
}

/** The name under which a plugin's service is configured as an MCP server. */
export function pluginServerName(pluginName: string, serviceName: string): string {
  return `${pluginName} · ${serviceName}`;
}

export type SkillSource = 'workspace' | 'plugin' | 'user' | 'codex' | 'builtin';

export interface SkillSummary {
  /** The source and the name, joined by ":". */
  id: string;
  name: string;
  displayName: string;
  description: string;
  shortDescription: string;
  path: string;
  source: SkillSource;
  enabled: boolean;
  resources: { scripts: number; references: number; assets: number };
}

export interface SkillDetail extends SkillSummary {
  instructions: string;
}

export const PROJECT_INSTRUCTIONS_BUDGET_BYTES = 32 * 1024;

export interface ProjectInstructionSource {
  path: string;
  scope: 'global' | 'project';
  bytes: number;
  truncated: boolean;
  content: string;
}

export interface ProjectInstructions {
  workspacePath: string;
  projectRoot: string;
  /** In load order: a later source takes precedence. */
  sources: ProjectInstructionSource[];
  content: string;
  totalBytes: number;
  truncated: boolean;
  maximumBytes: number;
}
