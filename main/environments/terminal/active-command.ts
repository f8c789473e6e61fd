// The command in flight. It ends once: at its marker, after an interruption, or with its shell.

import { setTimeout as sleep } from 'node:timers/promises';
import { markNothingDone } from '../../../contracts/errors.ts';
import type { CommandResult } from '../../../contracts/terminal.ts';
import { operationAborted } from '../../base/time-limit.ts';
import { signalProcessGroup } from '../child-process.ts';
import { commandTimeoutMessage } from '../commands/command-line.ts';
import { CommandCutShortError, CommandOutput } from '../commands/command-output.ts';
import { type DoneMarker, MarkerScanner } from './marker-scanner.ts';
import { withoutOwnLines } from './marks.ts';
import type { ShellProcess } from './shell-process.ts';

const POLL_MS = 40;
/** Between two programs of one command line the shell has the terminal for an instant, so one look proves nothing. */
const LOOKS_AT_IDLE_SHELL = 3;
const TERMINATE_AFTER_MS = 3_000;
const KILL_AFTER_MS = 4_000;
const END_SHELL_AFTER_MS = 8_000;

export interface CommandRequest {
  command: string;
  timeoutMs: number;
  /**
   * The run's; the user's own commands have none. Only a run's command always starts in the project folder, and only it
   * is ever ended by force: the user's program may hold unsaved work.
   */
  signal?: AbortSignal;
}

export interface CommandListener {
  onOutput(text: string): void;
  /** The shell hasn't taken the command up yet, and must not do so later. */
  onWithdraw(): void;
  /** Comes before the result settles. */
  onEnd(output: string, marker?: DoneMarker): void;
}

export class ActiveCommand {
  readonly result: Promise<CommandResult>;
  private settle: (outcome: CommandResult | Error) => void = () => {};
  private hasEnded = false;
  private interruption?: 'timeout' | 'abort';
  /** When the run stopped waiting for its program. */
  private givenUpAt?: number;

  private readonly scanner: MarkerScanner;
  private readonly captured = new CommandOutput();
  private readonly startedAt = performance.now();
  private readonly timer: NodeJS.Timeout;
  private readonly onAbort = () => this.giveUp('abort');

  constructor(
    private readonly request: CommandRequest & { token: string; cwd: string },
    private readonly shell: ShellProcess,
    private readonly listener: CommandListener,
  ) {
    this.scanner = new MarkerScanner(request.token);
    this.result = new Promise((resolve, reject) => {
      this.settle = (outcome) => (outcome instanceof Error ? reject(outcome) : resolve(outcome));
    });
    this.timer = setTimeout(() => this.giveUp('timeout'), request.timeoutMs);
    request.signal?.addEventListener('abort', this.onAbort, { once: true });
  }

  receive(chunk: string): void {
    const { output, marker } = this.scanner.push(chunk);
    this.appendCommandData(output);
    if (marker) this.finish(marker.code, { marker });
  }

  /** A program such as R outlives Ctrl-C. The command then goes on, or the next one would be typed into it. */
  interrupt(reason: 'timeout' | 'abort' = 'abort'): void {
    const isFirst = !this.interruption;
    if (this.interruption !== 'abort') this.interruption = reason;
    if (!this.scanner.hasStarted) this.listener.onWithdraw();
    this.shell.pressCtrlC();
    if (this.shell.platform === 'win32') this.finish(null);
    else if (isFirst) void this.finishWhenShellIsBack();
  }

  /** At quit. */
  abandon(): void {
    this.interruption = 'abort';
    this.finish(null);
  }

  shellExited(code: number): void {
    this.finish(code, { shellFailure: `终端会话已退出（代码 ${code}）。` });
  }

  private giveUp(reason: 'timeout' | 'abort'): void {
    if (this.request.signal) this.givenUpAt ??= performance.now();
    this.interrupt(reason);
  }

  private async finishWhenShellIsBack(): Promise<void> {
    for (let idleLooks = 0; idleLooks < LOOKS_AT_IDLE_SHELL; ) {
      await sleep(POLL_MS);
      // What runs before the start mark, a slow start-up file say, is not this command's program.
      const program = this.scanner.hasStarted ? await this.shell.foregroundProgram() : undefined;
      if (this.hasEnded) return;
      idleLooks = program ? 0 : idleLooks + 1;
      if (program) await this.endByForce(program);
    }
    this.finish(null);
  }

  private async endByForce(program: number): Promise<void> {
    const waitedMs = this.givenUpAt === undefined ? 0 : performance.now() - this.givenUpAt;
    if (waitedMs >= END_SHELL_AFTER_MS) await this.shell.stop();
    else if (waitedMs >= KILL_AFTER_MS) signalProcessGroup(program, 'SIGKILL');
    else if (waitedMs >= TERMINATE_AFTER_MS) signalProcessGroup(program, 'SIGTERM');
  }

  private appendCommandData(text: string): void {
    this.captured.add(text);
    this.listener.onOutput(text);
  }

  private finish(
    exitCode: number | null,
    { marker, shellFailure }: { marker?: DoneMarker; shellFailure?: string } = {},
  ) {
    if (this.hasEnded) return;
    this.hasEnded = true;
    clearTimeout(this.timer);
    this.request.signal?.removeEventListener('abort', this.onAbort);
    this.appendCommandData(withoutOwnLines(this.scanner.end()));

    const result: CommandResult = {
      code: this.interruption ? null : exitCode,
      stdout: this.captured.text(),
      stderr: '',
      cwd: marker?.cwd || this.request.cwd,
      durationMs: Math.round(performance.now() - this.startedAt),
    };
    this.listener.onEnd(result.stdout, marker);
    this.settle(this.failure(result, shellFailure) ?? result);
  }

  private failure(result: CommandResult, shellFailure?: string): Error | undefined {
    const { interruption, scanner, shell, request } = this;
    if (interruption === 'abort') return scanner.hasStarted ? operationAborted() : markNothingDone(operationAborted());
    const message = interruption ? commandTimeoutMessage(Math.round(request.timeoutMs / 1000)) : shellFailure;
    if (!message) return undefined;
    if (!scanner.hasStarted) return markNothingDone(message);
    // Nobody knows how far a command had come whose shell was stopped under it.
    return !interruption && shell.isStopping ? new Error(message) : new CommandCutShortError(message, result);
  }
}
