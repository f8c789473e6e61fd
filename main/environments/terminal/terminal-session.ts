// One task's terminal: its record, its shell while one runs, and its commands.

import { randomUUID } from 'node:crypto';
import { truncateSync, writeFileSync } from 'node:fs';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { errorMessage, markNothingDone } from '../../../contracts/errors.ts';
import type { CommandResult, TerminalSize } from '../../../contracts/terminal.ts';
import { isFolder } from '../../base/is-folder.ts';
import type { NativeShellSpec } from '../../base/platform.ts';
import { requireProjectFolder } from '../../base/project-folder.ts';
import { createSerialQueue } from '../../base/serial-queue.ts';
import { throwIfAborted } from '../../base/time-limit.ts';
import { ActiveCommand, type CommandRequest } from './active-command.ts';
import { CommandQueue, notReadyError } from './command-queue.ts';
import { scriptFileText } from './command-script.ts';
import { IdleOutput } from './idle-output.ts';
import type { DoneMarker } from './marker-scanner.ts';
import { normalizedSize } from './session-file.ts';
import type { SessionRecord } from './session-record.ts';
import { ShellProcess } from './shell-process.ts';

export interface ShellSetting {
  spec: NativeShellSpec;
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  scriptPath: string;
}

export class TerminalSession {
  private shell?: ShellProcess;
  private active?: ActiveCommand;
  private isClosed = false;
  private readonly commands = new CommandQueue();
  /** Starts, stops and the script file take turns, so simultaneous callers get one shell. */
  private readonly inTurn = createSerialQueue();
  private readonly idle: IdleOutput;

  constructor(
    readonly record: SessionRecord,
    private readonly setting: ShellSetting,
  ) {
    this.idle = new IdleOutput(setting.platform === 'win32');
  }

  get hasActiveCommand(): boolean {
    return this.commands.isBusy;
  }

  ensure(workspacePath: string, size: Partial<TerminalSize>): Promise<ShellProcess> {
    return this.inTurn(() => {
      if (size.cols !== undefined || size.rows !== undefined) this.resize(size);
      return this.shell ?? this.startShell(resolve(workspacePath));
    });
  }

  execute(workspacePath: string, request: CommandRequest): Promise<CommandResult> {
    return this.commands.run(request, async () => {
      const begin = this.inTurn(() => this.beginCommand(resolve(workspacePath), request));
      return (await begin.catch((error: unknown) => Promise.reject(markNothingDone(error)))).result;
    });
  }

  /** False when no shell runs. */
  write(data: string): boolean {
    this.shell?.resize(this.record.state);
    this.shell?.write(data);
    return this.shell !== undefined;
  }

  resize(size: Partial<TerminalSize>): void {
    const normalized = normalizedSize(size, this.record.state);
    this.record.update(normalized);
    // An idle shell would print its prompt again at every step of a drag, so it learns its size with its next input.
    if (this.active) this.shell?.resize(normalized);
  }

  interrupt(): boolean {
    if (this.active) this.active.interrupt();
    else this.shell?.pressCtrlC();
    return this.shell !== undefined;
  }

  clear(): void {
    this.shell?.clearScreen();
    this.record.clear();
  }

  stop(): Promise<boolean> {
    return this.inTurn(async () => {
      const { shell } = this;
      await shell?.stop();
      return shell !== undefined;
    });
  }

  /** A waiting command would start the next shell, and with it make a removed workspace's folder anew. */
  async stopAndDropQueue(): Promise<void> {
    this.commands.dropWaiting();
    await this.stop();
  }

  /** No shell starts after this. */
  async close(): Promise<void> {
    this.isClosed = true;
    this.active?.abandon();
    await this.stopAndDropQueue();
    await this.deleteScript();
  }

  private async startShell(workspacePath: string): Promise<ShellProcess> {
    const { record, setting } = this;
    if (this.isClosed) throw notReadyError();
    await requireProjectFolder(workspacePath);
    // The first shell after a restart of the application goes on where the last one stood, unless the task has moved.
    const { recovered, cwd: storedFolder, workspacePath: storedWorkspace } = record.state;
    const goesOn = recovered && storedWorkspace === workspacePath && (await isFolder(storedFolder));
    const cwd = goesOn ? storedFolder : workspacePath;
    record.announce({ workspacePath, cwd, status: 'starting', exitCode: undefined });
    try {
      const launch = await ShellProcess.launcher();
      const { taskId, cols, rows } = record.state;
      const env = { ...setting.env, QUILLFEN_TASK_ID: taskId, QUILLFEN_TERMINAL_SCRIPT: setting.scriptPath };
      this.shell = launch(
        { ...setting, env, cwd, cols, rows },
        { onData: (chunk) => this.onData(chunk), onExit: (code) => this.onExit(code) },
      );
    } catch (error) {
      record.appendLine(`终端启动失败：${errorMessage(error)}`);
      record.announce({ status: 'failed' });
      throw error;
    }
    record.appendLine(`── Quillfen 终端会话 · ${new Date().toLocaleString('zh-CN')} ──`);
    record.announce({ status: 'ready', pid: this.shell.pid, recovered: false });
    return this.shell;
  }

  private async beginCommand(workspacePath: string, request: CommandRequest): Promise<ActiveCommand> {
    const { record } = this;
    const { scriptPath, platform, spec } = this.setting;
    const shell = this.shell ?? (await this.startShell(workspacePath));
    const token = randomUUID().replaceAll('-', '');
    // A run's command neither starts in the folder that the user has gone to, nor takes the user elsewhere.
    const isFromRun = request.signal !== undefined;
    if (isFromRun) await requireProjectFolder(workspacePath);
    const cwd = isFromRun ? workspacePath : record.state.cwd;
    await mkdir(dirname(scriptPath), { recursive: true });
    throwIfAborted(request.signal);
    if (this.shell !== shell || this.isClosed) throw notReadyError();

    // In one step with listening for its marks: a withdrawn command's sourcing line may start it at once.
    writeFileSync(scriptPath, scriptFileText(request.command, token, cwd, platform), { mode: 0o600 });
    this.active = new ActiveCommand({ ...request, token, cwd }, shell, {
      onOutput: (text) => record.append(text),
      onWithdraw: () => this.emptyScript(),
      onEnd: (output, marker) => this.finishCommand(output, marker, isFromRun ? undefined : marker?.cwd),
    });
    shell.resize(record.state);
    shell.write(spec.sourceActiveScript);
    record.appendLine(`❯ ${request.command}`);
    record.announce({ status: 'running', activeCommand: request.command });
    return this.active;
  }

  private finishCommand(output: string, marker?: DoneMarker, folder?: string): void {
    const { record, shell } = this;
    this.active = undefined;
    if (marker) {
      record.append(this.idle.resumeAfter(output, marker.rest));
      shell?.clearScreen();
    }
    const cwd = folder || record.state.cwd;
    record.announce({ status: shell ? 'ready' : 'exited', activeCommand: undefined, cwd });
  }

  private onData(chunk: string): void {
    if (this.active) this.active.receive(chunk);
    else this.record.append(this.idle.push(chunk));
  }

  private onExit(exitCode: number): void {
    const { record } = this;
    this.shell = undefined;
    record.update({ pid: undefined, exitCode });
    this.active?.shellExited(exitCode);
    record.appendLine(`── 终端会话已结束 · 退出码 ${exitCode} ──`);
    record.announce({ status: 'exited' });
    void this.deleteScript();
  }

  /** At once: the shell may reach the sourcing line at any moment. */
  private emptyScript(): void {
    try {
      truncateSync(this.setting.scriptPath);
    } catch {
      // A script that is gone can't run either.
    }
  }

  /** Never fails: a script that stays is overwritten by the next command. */
  private deleteScript(): Promise<void> {
    const remove = () => (this.active ? undefined : rm(this.setting.scriptPath, { force: true }));
    return this.inTurn(remove).catch(() => {});
  }
}
