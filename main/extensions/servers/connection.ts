// One client session with one server. Requests are sent raw: the library's `listTools` and `callTool` would reject a
// whole listing for one odd schema, and judge results that the host audits itself.

import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { abortError } from '../../../contracts/errors.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { errorWithoutSecrets, withoutSecrets } from '../../base/secret-quotes.ts';
import { withinLimits } from '../../base/time-limit.ts';
import { createHttpTransport, isSessionLost } from './http-transport.ts';
import { MAX_INSTRUCTIONS_CHARS, type McpListedTool } from './listed-tool.ts';
import type { McpServerConfig } from './server-config.ts';
import { answerWithoutCredentials, credentialsOf } from './server-secrets.ts';
import { StdioTransport } from './stdio-transport.ts';
import { readToolListing } from './tool-listing.ts';

export class McpConnection {
  tools: McpListedTool[] = [];
  isOpen = false;

  private readonly client: Client;
  private readonly transport: Transport;
  private connectedAt?: string;
  private isClosed = false;

  constructor(
    private readonly config: McpServerConfig,
    clientVersion: string,
    onError: (error: Error) => void,
  ) {
    this.transport = config.transport === 'stdio' ? new StdioTransport(config) : createHttpTransport(config);
    this.client = new Client({ name: 'Quillfen', version: clientVersion }, { capabilities: {} });
    this.client.onerror = (error) => this.isOpen && onError(error);
    this.client.onclose = () => this.markClosed();
  }

  get instructions(): string | undefined {
    const text = this.client.getInstructions()?.slice(0, MAX_INSTRUCTIONS_CHARS);
    return text && withoutSecrets(text, credentialsOf(this.config));
  }

  /** What a server's summary tells of the connection. */
  get facts() {
    const reported = this.client.getServerVersion();
    const process = this.transport instanceof StdioTransport ? this.transport : undefined;
    return {
      instructions: this.instructions,
      serverName: reported?.name,
      serverVersion: reported?.version,
      pid: process?.pid,
      stderr: withoutSecrets(process?.stderr ?? '', credentialsOf(this.config)) || undefined,
      connectedAt: this.connectedAt,
    };
  }

  async open(): Promise<void> {
    const timeout = this.config.startupTimeoutMs;
    await this.shakeHands(timeout);
    const listing = await this.client.request({ method: 'tools/list' }, ResultSchema, { timeout });
    this.tools = await readToolListing(this.config.id, listing);
    if (this.isClosed) throw new Error('MCP 连接已关闭。');
    this.connectedAt = new Date().toISOString();
    this.isOpen = true;
  }

  async callTool(name: string, args: JsonObject, runSignal?: AbortSignal): Promise<JsonObject> {
    // The library never takes its listener off a signal, and a run's signal outlives many calls.
    const call = new AbortController();
    const abort = () => call.abort();
    runSignal?.addEventListener('abort', abort);
    try {
      const options = { timeout: this.config.toolTimeoutMs, signal: call.signal };
      const answer = await this.client.request(
        { method: 'tools/call', params: { name, arguments: args } },
        ResultSchema,
        options,
      );
      return answerWithoutCredentials(answer, credentialsOf(this.config));
    } catch (error) {
      if (isSessionLost(this.transport, error)) await this.close();
      throw call.signal.aborted ? abortError() : errorWithoutSecrets(error, credentialsOf(this.config));
    } finally {
      runSignal?.removeEventListener('abort', abort);
    }
  }

  async close(): Promise<void> {
    this.markClosed();
    // Nothing more can be done about a transport that doesn't close.
    await this.transport.close().catch(() => undefined);
  }

  private markClosed(): void {
    this.isClosed = true;
    this.isOpen = false;
  }

  /** The library's time-out covers the handshake's request, but not the notification that follows it. */
  private shakeHands(timeout: number): Promise<void> {
    const message = `MCP 服务未在 ${timeout / 1000} 秒内响应。`;
    return withinLimits({ timeout: { ms: timeout, message } }, () => this.client.connect(this.transport, { timeout }));
  }
}
