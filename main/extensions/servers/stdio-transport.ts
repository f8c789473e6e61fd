// The library's own stdio transport parses whatever a process writes in one go, which lets a flood freeze the window.

import { type ChildProcessWithoutNullStreams, execFile } from 'node:child_process';
import { once } from 'node:events';
import type { Readable } from 'node:stream';
import { setTimeout as sleep } from 'node:timers/promises';
import { getDefaultEnvironment } from '@modelcontextprotocol/sdk/client/stdio.js';
import { deserializeMessage, serializeMessage } from '@modelcontextprotocol/sdk/shared/stdio.js';
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js';
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js';
import spawn from 'cross-spawn';
import { errorCode, errorMessage } from '../../../contracts/errors.ts';
import { hasProcessGroups, signalProcessGroup } from '../../environments/child-process.ts';
import { MAX_MESSAGE_BYTES, MESSAGE_TOO_LARGE, Pacer } from './pacing.ts';
import type { McpServerConfig } from './server-config.ts';

const MAX_STDERR_CHARS = 16_000;
const STDERR_PAUSE_MS = 5;
/** How long the processes are given at each step of their ending: closed input, then each signal. */
const GRACE_MS = 700;
const POLL_MS = 20;
const LINE_FEED = 0x0a;

/** `npx` and shells start the server as a process of its own, which outlives them when only they are ended. */
function endProcessTree(child: ChildProcessWithoutNullStreams, signal: NodeJS.Signals): void {
  if (!child.pid) return;
  if (hasProcessGroups) signalProcessGroup(child.pid, signal);
  else execFile('taskkill', ['/PID', `${child.pid}`, '/T', '/F'], { windowsHide: true }, () => undefined);
}

function isProcessTreeGone({ pid, exitCode, signalCode }: ChildProcessWithoutNullStreams): boolean {
  if (!pid) return true;
  if (!hasProcessGroups) return exitCode !== null || signalCode !== null;
  try {
    return !process.kill(-pid, 0);
  } catch {
    return true;
  }
}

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
    const env = { ...getDefaultEnvironment(), ...environment };
    const child = spawn(command, args, { cwd, env, windowsHide: true, detached: hasProcessGroups });
    this.child = child;
    this.exited = new Promise((resolve) => child.once('exit', resolve).once('error', resolve));
    child.on('error', (error) => this.report(error));
    child.stdin.on('error', (error) => this.report(error));
    await once(child, 'spawn');

    const pause = () => sleep(GRACE_MS, undefined, { ref: false });
    const errorsRead = this.readErrorOutput(child.stderr).catch((error: unknown) => this.report(error));
    // A server that fails writes its reason last.
    const read = this.readMessages(child.stdout)
      .catch((error: unknown) => this.report(error))
      .then(() => Promise.race([errorsRead, pause()]));
    // A process that the server started may hold the pipe open after the server itself has gone.
    void Promise.race([read, this.exited.then(pause)]).then(() => this.close());
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.child || this.closing) throw new Error('MCP 连接已关闭。');
    if (this.child.stdin.writableLength > MAX_MESSAGE_BYTES) throw new Error('MCP 服务不再读取输入。');
    this.child.stdin.write(serializeMessage(message));
  }

  /** Tells the client at once, and settles when its processes are gone. */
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
    const steps = [
      () => child.stdin.end(),
      () => endProcessTree(child, 'SIGTERM'),
      () => endProcessTree(child, 'SIGKILL'),
    ];
    for (const step of steps) {
      step();
      const deadline = performance.now() + GRACE_MS;
      while (!isProcessTreeGone(child) && performance.now() < deadline) await sleep(POLL_MS);
      if (isProcessTreeGone(child)) break;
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
