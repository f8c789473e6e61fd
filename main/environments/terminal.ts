// One persistent shell for each task, which the user and the agent share.

import { mkdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { nothingDoneError } from '../../contracts/errors.ts';
import {
  type CommandResult,
  MAX_COMMAND_TIMEOUT_MS,
  type TerminalEvent,
  type TerminalSnapshot,
} from '../../contracts/terminal.ts';
import { clamp, isFiniteNumber } from '../../contracts/values.ts';
import { type NativeShellSpec, nativeShellSpec } from '../base/platform.ts';
import { checkedCommand, DEFAULT_COMMAND_TIMEOUT_MS } from './commands/command-line.ts';
import { notReadyError } from './terminal/command-queue.ts';
import { SessionFile } from './terminal/session-file.ts';
import { SessionRecord } from './terminal/session-record.ts';
import { TerminalSession } from './terminal/terminal-session.ts';

const MIN_COMMAND_TIMEOUT_MS = 1_000;
const MAX_INPUT_CHARS = 16_384;

/**
 * The identifier becomes part of a file name, so separators and dots are refused: `../x` would
 * lead out of the root folder.
 */
function safeTaskId(taskId: string): string {
  if (!/^[A-Za-z0-9_-]{1,128}$/.test(taskId)) throw nothingDoneError('终端任务标识无效。');
  return taskId;
}

/**
 * A missing or non-finite request gets the default; others are rounded and brought into range, so
 * 1 becomes 1,000.
 */
function commandTimeout(requestedMs: number | undefined): number {
  if (!isFiniteNumber(requestedMs)) return DEFAULT_COMMAND_TIMEOUT_MS;
  return clamp(Math.round(requestedMs), MIN_COMMAND_TIMEOUT_MS, MAX_COMMAND_TIMEOUT_MS);
}

/**
 * Finds or loads a task's session and passes calls on to it. `loads` has an entry from the first
 * request, `sessions` only once the saved record is read. Methods that look in `sessions`
 * therefore treat a session that is still loading as absent, while those that use `loads` wait for
 * it.
 */
export class TerminalSessionManager {
  private readonly root: string;
  private readonly spec: NativeShellSpec;
  private readonly sessions = new Map<string, TerminalSession>();
  /** Sessions from the moment they are asked for, so that simultaneous callers get the same one. */
  private readonly loads = new Map<string, Promise<TerminalSession>>();
  private isDisposed = false;

  constructor(
    persistenceRoot: string,
    private readonly emit: (event: TerminalEvent) => void = () => {},
    private readonly env = process.env,
  ) {
    this.root = resolve(persistenceRoot);
    this.spec = nativeShellSpec(process.platform, env);
  }

  async initialize(): Promise<void> {
    await mkdir(this.root, { recursive: true });
  }

  /** Starts no shell. */
  async inspect(taskId: string, workspacePath: string): Promise<TerminalSnapshot> {
    return (await this.getOrLoad(taskId, workspacePath)).record.snapshot();
  }

  async ensure(taskId: string, workspacePath: string, cols?: number, rows?: number): Promise<TerminalSnapshot> {
    const session = await this.getOrLoad(taskId, workspacePath);
    await session.ensure(workspacePath, { cols, rows });
    return session.record.snapshot();
  }

  /** A run passes its signal; a command of the user's has none. */
  async execute(
    taskId: string,
    workspacePath: string,
    command: string,
    timeoutMs?: number,
    signal?: AbortSignal,
  ): Promise<CommandResult> {
    // Checked before the session is looked up, so a bad command loads nothing.
    const request = { command: checkedCommand(command), timeoutMs: commandTimeout(timeoutMs), signal };
    return (await this.getOrLoad(taskId, workspacePath)).execute(workspacePath, request);
  }

  write(taskId: string, data: string): void {
    if (data.length > MAX_INPUT_CHARS) throw new Error('单次终端输入过长。');
    // Throws both when the task has no loaded session and when its session doesn't take the input.
    if (!this.sessions.get(taskId)?.write(data)) throw new Error('终端会话尚未启动。');
  }

  resize(taskId: string, cols: number, rows: number): void {
    this.sessions.get(taskId)?.resize({ cols, rows });
  }

  interrupt(taskId: string): boolean {
    return this.sessions.get(taskId)?.interrupt() ?? false;
  }

  async clear(taskId: string, workspacePath: string): Promise<TerminalSnapshot> {
    const session = await this.getOrLoad(taskId, workspacePath);
    session.clear();
    return session.record.snapshot();
  }

  async stop(taskId: string): Promise<boolean> {
    return this.sessions.get(taskId)?.stop() ?? false;
  }

  /** Before the task's folder goes away. The transcript stays. */
  async stopAndDropQueue(taskId: string): Promise<void> {
    await (await this.loads.get(taskId))?.stopAndDropQueue();
  }

  async restart(taskId: string, workspacePath: string, cols?: number, rows?: number): Promise<TerminalSnapshot> {
    const session = await this.getOrLoad(taskId, workspacePath);
    // Stop is called first, and the new shell is requested without waiting for the old one to end.
    // The snapshot is taken when both are done.
    await Promise.all([session.stop(), session.ensure(workspacePath, { cols, rows })]);
    return session.record.snapshot();
  }

  /**
   * Also works for a task that was never loaded: its files are deleted by path, and missing ones
   * are no error.
   */
  async remove(taskId: string): Promise<void> {
    const { sessionPath, scriptPath } = this.pathsOf(taskId);
    const session = await this.loads.get(taskId);
    await session?.close();
    await session?.record.delete();
    await Promise.all([sessionPath, scriptPath].map((path) => rm(path, { force: true })));
    // The entries go last. Until then a caller gets the closing session, and not a second one that
    // would load from files about to be deleted.
    this.sessions.delete(taskId);
    this.loads.delete(taskId);
  }

  async dispose(): Promise<void> {
    // Set before the list is copied: from here on `getOrLoad` refuses, so no session can be added
    // that this loop would miss.
    this.isDisposed = true;
    const closings = [...this.loads.values()].map(async (load) => {
      const session = await load;
      // Closed before it is saved, so that the file includes what closing adds to the record.
      await session.close();
      await session.record.save();
    });
    // One session that fails to close or save neither holds up the others nor makes the whole call
    // fail.
    await Promise.allSettled(closings);
  }

  hasActiveCommand(taskId: string): boolean {
    return this.sessions.get(taskId)?.hasActiveCommand ?? false;
  }

  hasActiveCommands(): boolean {
    return [...this.sessions.values()].some((session) => session.hasActiveCommand);
  }

  private pathsOf(taskId: string): { sessionPath: string; scriptPath: string } {
    // For `task-1` the files are `task-1.json` and, with the extension `.sh`, `task-1.active.sh`.
    const stem = join(this.root, safeTaskId(taskId));
    return { sessionPath: `${stem}.json`, scriptPath: `${stem}.active${this.spec.scriptExtension}` };
  }

  /**
   * Deliberately has no `await`: between the lookup and the `set` no other caller can get in, so
   * simultaneous requests share one load. The direct throws become rejections in the async methods
   * that call this.
   */
  private getOrLoad(taskId: string, workspacePath: string): Promise<TerminalSession> {
    if (this.isDisposed) throw notReadyError();
    const load = this.loads.get(safeTaskId(taskId)) ?? this.load(taskId, workspacePath);
    this.loads.set(taskId, load);
    return load;
  }

  private async load(taskId: string, workspacePath: string): Promise<TerminalSession> {
    const { spec, env } = this;
    const { sessionPath, scriptPath } = this.pathsOf(taskId);
    const file = new SessionFile(sessionPath);
    const record = new SessionRecord(await file.load(taskId, workspacePath), spec.label, file, this.emit);
    const session = new TerminalSession(record, { spec, platform: process.platform, env, scriptPath });
    // Entered only when complete, so the synchronous methods never meet a half-built session.
    this.sessions.set(taskId, session);
    return session;
  }
}
