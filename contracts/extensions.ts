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

export type McpTransport = 'stdio' | 'streamable-http';
export type McpApprovalMode = 'prompt' | 'read-only' | 'allow' | 'deny';

/** What the user sets of a server. Of the environment entries and headers a page learns only the names. */
export interface McpServerSettings {
  id: string;
  name: string;
  transport: McpTransport;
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
