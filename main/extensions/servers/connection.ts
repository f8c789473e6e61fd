// One client session with one server. Requests are sent raw: the library's `listTools` and `callTool` would reject a
// whole listing for one odd schema, and judge results that the host audits itself.

import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import { ErrorCode, McpError, ResultSchema } from '@modelcontextprotocol/sdk/types.js';
import { abortError } from '../../../contracts/errors.ts';
import type { JsonObject } from '../../../contracts/values.ts';
import { errorWithoutSecrets, withoutSecrets } from '../../base/secret-quotes.ts';
import { withinLimits } from '../../base/time-limit.ts';
import { startFailure, withShortMessage } from './failure-text.ts';
import { createHttpTransport, isSessionLost } from './http-transport.ts';
import { MAX_INSTRUCTIONS_CHARS, type McpListedTool } from './listed-tool.ts';
import type { McpServerConfig } from './server-config.ts';
import { answerWithoutCredentials, credentialsOf } from './server-secrets.ts';
import { StdioTransport } from './stdio-transport.ts';
import { readToolListing } from './tool-listing.ts';

const PING_TIMEOUT_MS = 5_000;
/** The codes that the client itself gives to a request without an answer. */
const UNANSWERED: number[] = [ErrorCode.ConnectionClosed, ErrorCode.RequestTimeout];

const isAnswer = (error: unknown): error is McpError => error instanceof McpError && !UNANSWERED.includes(error.code);

export class McpConnection {
  tools: McpListedTool[] = [];
  isOpen = false;

  private readonly client: Client;
  private readonly transport: Transport;
  private connectedAt?: string;
  private isClosed = false;
  private waitingCalls = 0;
  private isPinging = false;

  constructor(
    private readonly config: McpServerConfig,
    clientVersion: string,
    onError: (error: Error) => void,
  ) {
    this.transport = config.transport === 'stdio' ? new StdioTransport(config) : createHttpTransport(config);
    this.client = new Client({ name: 'Quillfen', version: clientVersion }, { capabilities: {} });
    this.client.onerror = (error) => {
      if (this.isOpen) onError(error);
      if (this.waitingCalls > 0) void this.closeUnlessReachable();
    };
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
    try {
      await this.shakeHands(timeout);
      const listing = await this.client.request({ method: 'tools/list' }, ResultSchema, { timeout });
      this.tools = await readToolListing(this.config.id, listing);
    } catch (error) {
      throw new Error(startFailure(error, this.config, this.facts.stderr));
    }
    if (this.isClosed) throw new Error('MCP 连接已关闭。');
    this.connectedAt = new Date().toISOString();
    this.isOpen = true;
  }

  async callTool(name: string, args: JsonObject, runSignal?: AbortSignal): Promise<JsonObject> {
    // The library never takes its listener off a signal, and a run's signal outlives many calls.
    const call = new AbortController();
    const abort = () => call.abort();
    runSignal?.addEventListener('abort', abort);
    this.waitingCalls += 1;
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
      if (call.signal.aborted) throw abortError();
      const failure = errorWithoutSecrets(error, credentialsOf(this.config));
      if (isAnswer(failure)) return { isError: true, content: [{ type: 'text', text: failure.message }] };
      throw withShortMessage(failure);
    } finally {
      this.waitingCalls -= 1;
      runSignal?.removeEventListener('abort', abort);
    }
  }

  async close(): Promise<void> {
    this.markClosed();
    // Nothing more can be done about a transport that doesn't close.
    await this.transport.close().catch(() => undefined);
  }

  /**
   * A lost stream may have taken the answer of a waiting call along, so a server that can't be reached has ended the call.
   * One that is silent may be computing.
   */
  private async closeUnlessReachable(): Promise<void> {
    if (this.transport instanceof StdioTransport || this.isPinging) return;
    this.isPinging = true;
    const isReachable = await this.client.ping({ timeout: PING_TIMEOUT_MS }).then(
      () => true,
      (error: unknown) => error instanceof McpError,
    );
    this.isPinging = false;
    if (!isReachable) await this.close();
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
