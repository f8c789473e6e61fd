import { errorMessage } from '../../../contracts/errors.ts';
import type { McpServerStatus } from '../../../contracts/extensions.ts';
import { errorWithoutSecrets } from '../../base/secret-quotes.ts';
import type { McpConnection } from './connection.ts';
import { withShortMessage } from './failure-text.ts';
import type { McpServerConfig } from './server-config.ts';
import { credentialsOf } from './server-secrets.ts';

/** The live state of one server: at most one connection, and at most one attempt at it. */
export class McpRuntime {
  /** Stays until the next attempt begins. */
  error?: string;
  /** Whether the last attempt did, also while another is on its way. */
  hasFailed = false;

  private latest?: McpConnection;
  private attempt?: Promise<void>;
  private isDisposed = false;
  /** Settles when every process of an earlier connection is gone. */
  private ended: Promise<unknown> = Promise.resolve();

  constructor(private readonly clientVersion: string) {}

  get connection(): McpConnection | undefined {
    return this.latest?.isOpen ? this.latest : undefined;
  }

  get status(): McpServerStatus {
    if (this.connection) return 'connected';
    if (this.attempt) return 'connecting';
    return this.hasFailed ? 'failed' : 'disconnected';
  }

  async connect(config: McpServerConfig): Promise<void> {
    if (this.connection) return;
    this.attempt ??= this.tryToConnect(config).finally(() => (this.attempt = undefined));
    await this.attempt;
  }

  async disconnect(): Promise<void> {
    // The attempt's own caller hears of its failure.
    await this.attempt?.catch(() => undefined);
    this.hasFailed = false;
    this.dropConnection();
    await this.ended;
  }

  /** Doesn't wait for an attempt: a mute server would hold up quitting. */
  async dispose(): Promise<void> {
    this.isDisposed = true;
    this.dropConnection();
    await this.ended;
  }

  private async tryToConnect(config: McpServerConfig): Promise<void> {
    this.error = undefined;
    this.dropConnection();
    try {
      const { McpConnection } = await import('./connection.ts');
      if (this.isDisposed) throw new Error('MCP 连接已关闭。');
      this.latest = new McpConnection(config, this.clientVersion, (error) => this.noteError(error, config));
      await this.latest.open();
      this.hasFailed = false;
    } catch (error) {
      this.dropConnection();
      this.hasFailed = true;
      this.noteError(error, config);
      throw error;
    }
  }

  /** Takes the credentials out of the error itself, which may travel on. */
  private noteError(error: unknown, config: McpServerConfig): void {
    this.error = errorMessage(withShortMessage(errorWithoutSecrets(error, credentialsOf(config))));
  }

  private dropConnection(): void {
    if (this.latest) this.ended = Promise.all([this.ended, this.latest.close()]);
    this.latest = undefined;
  }
}
