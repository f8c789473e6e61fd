// One interactive shell in a pseudo-terminal.

import { readSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { StringDecoder } from 'node:string_decoder';
import { setTimeout as sleep } from 'node:timers/promises';
import type { IDisposable, IPty } from '@lydell/node-pty';
import type { TerminalSize } from '../../../contracts/terminal.ts';
import type { NativeShellSpec } from '../../base/platform.ts';
import { signalProcessGroup } from '../child-process.ts';
import { runProcess } from '../commands/run-process.ts';
import { shellEnvironment } from '../commands/shell-environment.ts';
import { powerShellStartUp } from './command-script.ts';

const TERMINAL_NAME = 'xterm-256color';
const CTRL_C = '\x03';
const REST_BUFFER_BYTES = 65_536;
const EXIT_WAIT_MS = 1_000;
const SYSTEM_PROGRAM_TIMEOUT_MS = 5_000;
/** Shells report a death by signal as this plus the signal's number. */
const SIGNAL_EXIT_BASE = 128;
const KILLED_EXIT_CODE = SIGNAL_EXIT_BASE + 9;

export interface ShellLaunch extends TerminalSize {
  spec: NativeShellSpec;
  platform: NodeJS.Platform;
  cwd: string;
  env: NodeJS.ProcessEnv;
}

export interface ShellListener {
  onData(chunk: string): void;
  /** Called once, and nothing after it. */
  onExit(code: number): void;
}

async function terminalProcessGroup(pid: number, platform: NodeJS.Platform): Promise<number> {
  if (platform === 'linux') {
    // After the name, which may hold anything: state, parent, group, session, terminal, the terminal's group.
    const stat = await readFile(`/proc/${pid}/stat`, 'utf8');
    return Number(stat.slice(stat.lastIndexOf(')') + 2).split(' ')[5]);
  }
  return Number((await runProcess('ps', ['-o', 'tpgid=', '-p', `${pid}`], SYSTEM_PROGRAM_TIMEOUT_MS)).stdout);
}

/** What the library's terminals have off Windows, beyond its typings. */
interface UnixTerminal extends IPty {
  fd: number;
  on(event: 'end', listener: () => void): void;
}

const isUnixTerminal = (pty: IPty): pty is UnixTerminal => process.platform !== 'win32' && 'fd' in pty;

/** Node takes a terminal's hang-up for the end of its data, and leaves the last of it, an error message say, unread. */
function readRest(fd: number, take: (bytes: Buffer) => void): void {
  const buffer = Buffer.alloc(REST_BUFFER_BYTES);
  try {
    for (let count = readSync(fd, buffer); count > 0; count = readSync(fd, buffer)) take(buffer.subarray(0, count));
  } catch {
    // An empty terminal that has hung up answers with an error.
  }
}

export class ShellProcess {
  /** The shell ends because it was told to, not by a command's doing. */
  isStopping = false;
  private hasExited = false;
  private announceExit = () => {};
  private readonly exited = new Promise<void>((resolve) => (this.announceExit = resolve));
  private readonly subscriptions: IDisposable[];

  /** The library is loaded with the first shell, so that it costs nothing at start-up. */
  static async launcher(): Promise<(launch: ShellLaunch, listener: ShellListener) => ShellProcess> {
    const { spawn } = await import('@lydell/node-pty');
    return ({ spec, platform, cwd, env, cols, rows }, listener) => {
      const args = [...spec.interactiveArguments, ...(platform === 'win32' ? [powerShellStartUp(cwd)] : [])];
      const variables = { ...shellEnvironment(env), TERM: TERMINAL_NAME, COLORTERM: 'truecolor' };
      const encoding = platform === 'win32' ? undefined : null;
      const pty = spawn(spec.executable, args, { name: TERMINAL_NAME, cols, rows, cwd, env: variables, encoding });
      return new ShellProcess(pty, platform, listener);
    };
  }

  private constructor(
    private readonly pty: IPty,
    readonly platform: NodeJS.Platform,
    private readonly listener: ShellListener,
  ) {
    const decoder = new StringDecoder();
    const take = (chunk: string | Buffer) => {
      if (!this.hasExited) listener.onData(decoder.write(chunk));
    };
    if (isUnixTerminal(pty)) pty.on('end', () => readRest(pty.fd, take));
    this.subscriptions = [
      pty.onData(take),
      pty.onExit(({ exitCode, signal }) => this.reportExit(signal ? SIGNAL_EXIT_BASE + signal : exitCode)),
    ];
  }

  get pid(): number {
    return this.pty.pid;
  }

  write(data: string): void {
    this.pty.write(data);
  }

  pressCtrlC(): void {
    this.pty.write(CTRL_C);
  }

  resize({ cols, rows }: TerminalSize): void {
    if (cols === this.pty.cols && rows === this.pty.rows) return;
    try {
      this.pty.resize(cols, rows);
    } catch {
      // The terminal has closed, and the report of the exit is on its way.
    }
  }

  clearScreen(): void {
    this.pty.clear();
  }

  /** The process group of the program that has the terminal; nothing while the shell itself has it. */
  async foregroundProgram(): Promise<number | undefined> {
    const group = await terminalProcessGroup(this.pid, this.platform).catch(() => 0);
    return group > 1 && group !== this.pid ? group : undefined;
  }

  /** Ends the shell with the program that runs in it. When this returns, the exit has been reported. */
  async stop(): Promise<void> {
    this.isStopping = true;
    await this.hangUp();
    await Promise.race([this.exited, sleep(EXIT_WAIT_MS, undefined, { ref: false })]);
    if (this.hasExited) return;
    if (this.platform !== 'win32') this.pty.kill('SIGKILL');
    this.reportExit(KILLED_EXIT_CODE);
  }

  private async hangUp(): Promise<void> {
    if (this.platform === 'win32') {
      // Whether it ends or can't start, the wait for the exit follows.
      await runProcess('taskkill.exe', ['/PID', `${this.pid}`, '/T', '/F'], SYSTEM_PROGRAM_TIMEOUT_MS).catch(() => {});
      return;
    }
    const program = await this.foregroundProgram();
    if (program) signalProcessGroup(program, 'SIGHUP');
    if (!this.hasExited) this.pty.kill('SIGHUP');
  }

  private reportExit(code: number): void {
    this.hasExited = true;
    for (const subscription of this.subscriptions) subscription.dispose();
    this.listener.onExit(code);
    this.announceExit();
  }
}
