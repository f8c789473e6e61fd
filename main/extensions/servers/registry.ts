import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage, nothingDoneError } from '../../../contracts/errors.ts';
import type { McpServerInput, McpServerSummary } from '../../../contracts/extensions.ts';
import type { ToolCall, ToolResult } from '../../../contracts/tools.ts';
import { asRecord } from '../../../contracts/values.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import type { ExternalToolSet } from '../../tools/agent-tools.ts';
import type { ApprovalChannel, McpCallPolicy, ToolScope } from './call-approval.ts';
import { filteredTools, publicTool } from './listed-tool.ts';
import { MAX_SERVERS, type McpServerConfig, validateInput } from './server-config.ts';
import { readServerFile, type ServerFileOptions, writeServerFile } from './server-file.ts';
import { McpRuntime } from './server-runtime.ts';
import { callTool, type ResolvedTool, toolGone } from './tool-call.ts';
import { type ConnectedServer, offerTools } from './tool-offer.ts';

/** How long a run waits for a server that could not be reached the last time. The attempt goes on for the next run. */
const UNRELIABLE_SERVER_WAIT_MS = 2_000;

export interface McpRegistryOptions extends ServerFileOptions {
  clientVersion: string;
}

export class McpRegistry {
  private loaded?: McpServerConfig[];
  private loadFailure?: string;
  private isDisposed = false;
  private readonly runtimes = new Map<string, McpRuntime>();
  private readonly inTurn = createSerialQueue();

  constructor(private readonly options: McpRegistryOptions) {}

  /** A file that can't be loaded stays untouched: runs then go without outside tools, and requests tell why. */
  async initialize(): Promise<void> {
    try {
      this.loaded = await readServerFile(this.options);
    } catch (error) {
      this.loadFailure = `MCP 配置未能加载：${errorMessage(error)}（${this.options.filePath}）`;
      throw error;
    }
    await this.inTurn(() => this.persist(this.servers));
  }

  async list(connect = false): Promise<McpServerSummary[]> {
    if (connect) await Promise.allSettled(this.servers.map(({ id }) => this.connect(id)));
    return this.servers.map((config) => this.summary(config));
  }

  async save(input: McpServerInput): Promise<McpServerSummary> {
    const given = Object.fromEntries(Object.entries(asRecord(input)).filter(([, value]) => value !== undefined));
    const saved = await this.inTurn(async () => {
      const { servers } = this;
      const existing = servers.find(({ id }) => id === given.id);
      if (given.id !== undefined && !existing) throw new Error('需要更新的 MCP 服务不存在。');
      if (!existing && servers.length >= MAX_SERVERS) throw new Error(`最多配置 ${MAX_SERVERS} 个 MCP 服务。`);
      const config = validateInput({ ...existing, ...given }, existing?.id);
      await this.persist(existing ? servers.with(servers.indexOf(existing), config) : [...servers, config]);
      return config;
    });
    await this.disconnect(saved.id);
    return this.summary(saved);
  }

  /** Enabling doesn't connect. */
  async setEnabled(id: string, enabled: boolean): Promise<McpServerSummary> {
    const changed = await this.inTurn(async () => {
      const config = { ...this.require(id), enabled, updatedAt: new Date().toISOString() };
      await this.persist(this.servers.map((server) => (server.id === id ? config : server)));
      return config;
    });
    if (!enabled) await this.disconnect(id);
    return this.summary(changed);
  }

  async remove(id: string): Promise<void> {
    await this.inTurn(() => this.persist(this.servers.toSpliced(this.servers.indexOf(this.require(id)), 1)));
    await this.runtimes.get(id)?.dispose();
    this.runtimes.delete(id);
  }

  async restart(id: string): Promise<McpServerSummary> {
    await this.disconnect(id);
    return this.connect(id);
  }

  async connect(id: string): Promise<McpServerSummary> {
    const config = this.require(id);
    if (config.enabled && !this.isDisposed) await this.runtimeOf(id).connect(config);
    return this.summary(this.require(id));
  }

  async disconnect(id: string): Promise<void> {
    await this.runtimes.get(id)?.disconnect();
  }

  async dispose(): Promise<void> {
    this.isDisposed = true;
    await Promise.all([...this.runtimes.values()].map((runtime) => runtime.dispose()));
  }

  /** The tools for one turn. Servers that aren't connected yet are connected first. */
  async agentTools({ readOnlyOnly = false, includesServer = () => true }: ToolScope = {}): Promise<ExternalToolSet> {
    if (this.loadFailure) return offerTools([], readOnlyOnly);
    const wanted = this.servers.filter((config) => config.enabled && includesServer(config));
    const attempts = await Promise.allSettled(wanted.map((config) => this.connectForRun(config)));
    for (const [index, { name, required }] of wanted.entries()) {
      const attempt = attempts[index];
      if (required && attempt?.status === 'rejected') {
        throw new Error(`必需 MCP 服务“${name}”启动失败：${errorMessage(attempt.reason)}`);
      }
    }
    return offerTools(this.connectedServers(includesServer), readOnlyOnly);
  }

  /** Connects nothing: a connection that dropped after the listing makes the call fail. */
  resolveDynamicCall(dynamicName: string, { includesServer = () => true }: ToolScope = {}): ResolvedTool {
    for (const { config, connection } of this.connectedServers(includesServer)) {
      const tool = filteredTools(config, connection.tools).find((listed) => listed.dynamicName === dynamicName);
      if (tool) return { config, connection, tool };
    }
    throw nothingDoneError(toolGone(dynamicName));
  }

  callTool(
    call: ToolCall,
    requestApproval?: ApprovalChannel,
    signal?: AbortSignal,
    policy: McpCallPolicy = {},
  ): Promise<ToolResult> {
    return callTool(call, () => this.resolveDynamicCall(call.name, policy), { requestApproval, signal, policy });
  }

  private async connectForRun({ id, required }: McpServerConfig): Promise<void> {
    const hasFailed = this.runtimes.get(id)?.hasFailed;
    const attempt = this.connect(id);
    await (hasFailed && !required ? Promise.race([attempt, sleep(UNRELIABLE_SERVER_WAIT_MS)]) : attempt);
  }

  private get servers(): McpServerConfig[] {
    if (!this.loaded) throw new Error(this.loadFailure ?? 'MCP 运行时尚未初始化。');
    return this.loaded;
  }

  private require(id: string): McpServerConfig {
    const config = this.servers.find((server) => server.id === id);
    if (!config) throw new Error('MCP 服务不存在。');
    return config;
  }

  /** A change counts only once it is on disk. */
  private async persist(servers: McpServerConfig[]): Promise<void> {
    await writeServerFile(servers, this.options);
    this.loaded = servers;
  }

  private runtimeOf(id: string): McpRuntime {
    const runtime = this.runtimes.get(id) ?? new McpRuntime(this.options.clientVersion);
    this.runtimes.set(id, runtime);
    return runtime;
  }

  private connectedServers(includesServer: (config: McpServerConfig) => boolean): ConnectedServer[] {
    return (this.loaded ?? []).flatMap((config) => {
      const connection = this.runtimes.get(config.id)?.connection;
      return connection && config.enabled && includesServer(config) ? [{ config, connection }] : [];
    });
  }

  private summary(config: McpServerConfig): McpServerSummary {
    const { environment, headers, ...settings } = structuredClone(config);
    const runtime = this.runtimes.get(config.id);
    const connection = runtime?.connection;
    return {
      ...settings,
      environmentKeys: Object.keys(environment).sort(),
      headerKeys: Object.keys(headers).sort(),
      status: config.enabled ? (runtime?.status ?? 'disconnected') : 'disabled',
      tools: filteredTools(config, connection?.tools ?? []).map(publicTool),
      ...connection?.facts,
      error: runtime?.error,
    };
  }
}
