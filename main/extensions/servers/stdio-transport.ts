// The library's own stdio transport parses whatever a process writes in one go, which lets a flood freeze the window.

import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { getDefaultEnvironment } from '@modelcontextprotocol/sdk/client/stdio.js';
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import spawn from 'cross-spawn';
import { errorCode, errorMessage } from '../../../contracts/errors.ts';
import { MAX_MESSAGE_BYTES, MESSAGE_TOO_LARGE, Pacer } from './pacing.ts';
import type { McpServerConfig } from './server-config.ts';

const MAX_STDERR_CHARS = 16_000;
const STDERR_PAUSE_MS = 5;
/** How long a process is given at each step of its ending: closed input, then each signal. */
const GRACE_MS = 700;
const LINE_FEED = 0x0a;

export class StdioTransport implements Transport {
  onclose?: () => void;
  onerror?: (error: Error) => void;
  onmessage?: (message: JSONRPCMessage) => void;
  /** The latest of the process's error output. */
  stderr = '';

  private child?: ChildProcessWithoutNullStreams;
  private exited: Promise<unknown> = Promise.resolve();
  private closing?: Promise<void>;

  constructor(private readonly config: McpServerConfig) {}

  get pid(): number | undefined {
    return this.child?.pid;
  }

  async start(): Promise<void> {
    const { command = '', args, workingDirectory: cwd, environment } = this.config;
    const child = spawn(command, args, { cwd, env: { ...getDefaultEnvironment(), ...environment }, windowsHide: true });
    this.child = child;
    this.exited = new Promise((resolve) => child.once('exit', resolve).once('error', resolve));
    child.on('error', (error) => this.report(error));
    child.stdin.on('error', (error) => this.report(error));
    await once(child, 'spawn');

    this.readErrorOutput(child.stderr).catch((error: unknown) => this.report(error));
    const read = this.readMessages(child.stdout).catch((error: unknown) => this.report(error));
    // A process that the server started may hold the pipe open after the server itself has gone.
    void Promise.race([read, this.exited.then(() => sleep(GRACE_MS, undefined, { ref: false }))]).then(() =>
      this.close(),
    );
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.child || this.closing) throw new Error('MCP 连接已关闭。');
    if (this.child.stdin.writableLength > MAX_MESSAGE_BYTES) throw new Error('MCP 服务不再读取输入。');
    this.child.stdin.write(serializeMessage(message));
  }

  /** Tells the client at once, and settles when the process is gone. */
  close(): Promise<void> {
    if (!this.closing) {
      this.closing = this.endProcess();
      this.onclose?.();
    }
    return this.closing;
  }

  private async endProcess(): Promise<void> {
    const { child } = this;
    if (!child) return;
    const steps = [() => child.stdin.end(), () => child.kill('SIGTERM'), () => child.kill('SIGKILL')];
    for (const step of steps) {
      step();
      if (await Promise.race([this.exited.then(() => true), sleep(GRACE_MS, false, { ref: false })])) break;
    }
    for (const stream of child.stdio) stream?.destroy();
  }

  private report(error: unknown): void {
    if (this.closing || errorCode(error) === 'EPIPE') return;
    this.onerror?.(error instanceof Error ? error : new Error(errorMessage(error)));
  }

  private deliver(line: string): void {
    try {
      if (line.trim()) this.onmessage?.(deserializeMessage(line));
    } catch (error) {
      this.report(error);
    }
  }

  private async readMessages(stdout: Readable): Promise<void> {
    const pacer = new Pacer();
    let pieces: Buffer[] = [];
    let pendingBytes = 0;
    for await (const chunk of stdout as AsyncIterable<Buffer>) {
      let start = 0;
      for (let end = chunk.indexOf(LINE_FEED); end >= 0 && !this.closing; end = chunk.indexOf(LINE_FEED, start)) {
        const line = [...pieces, chunk.subarray(start, end)];
        [pieces, pendingBytes, start] = [[], 0, end + 1];
        const rest = pacer.run(() => this.deliver(Buffer.concat(line).toString()));
        if (rest) await rest;
      }
      if (this.closing) return;
      pieces.push(chunk.subarray(start));
      pendingBytes += chunk.length - start;
      if (pendingBytes > MAX_MESSAGE_BYTES) throw new Error(MESSAGE_TOO_LARGE);
    }
  }

  private async readErrorOutput(stderr: Readable): Promise<void> {
    for await (const text of stderr.setEncoding('utf8') as AsyncIterable<string>) {
      this.stderr = (this.stderr + text).slice(-MAX_STDERR_CHARS);
      await sleep(STDERR_PAUSE_MS);
    }
  }
}
