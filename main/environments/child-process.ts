// Runs a program without a shell, until it ends or is stopped.

import { type ChildProcess, spawn } from 'node:child_process';
import { markNothingDone } from '../../contracts/errors.ts';
import { operationAborted } from '../base/time-limit.ts';

const KILL_AFTER_MS = 5_000;
export const hasProcessGroups = process.platform !== 'win32';

export type OutputStream = 'stdout' | 'stderr';

export interface ChildRequest {
  executable: string;
  args: string[];
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  input?: Buffer;
  timeout?: { ms: number; failure: () => Error };
  signal?: AbortSignal;
  stopSignal: 'SIGTERM' | 'SIGKILL';
  /** Takes each chunk. An error that it gives back stops the program and fails the call. */
  collect: (stream: OutputStream, chunk: Buffer) => Error | undefined;
}

export function signalProcessGroup(groupId: number, signal: NodeJS.Signals): void {
  try {
    process.kill(-groupId, signal);
  } catch {
    // The group has ended meanwhile, or belongs to another user.
  }
}

function signalChild(child: ChildProcess, signal: NodeJS.Signals): void {
  if (hasProcessGroups && child.pid) signalProcessGroup(child.pid, signal);
  else child.kill(signal);
}

/** Gives the exit code, or null when a signal ended the program. */
export function runChild(request: ChildRequest): Promise<number | null> {
  const { executable, args, cwd, env, input, timeout, signal, stopSignal, collect } = request;
  return new Promise((resolve, reject) => {
    if (signal?.aborted) throw markNothingDone(operationAborted());
    // In a session of its own, nothing that it starts (ssh, say) can prompt in the terminal that started Quillfen.
    const child = spawn(executable, args, {
      cwd,
      env,
      detached: hasProcessGroups,
      windowsHide: true,
      stdio: [input ? 'pipe' : 'ignore', 'pipe', 'pipe'],
    });
    let failure: Error | undefined;
    let timer = timeout && setTimeout(() => stop(timeout.failure()), timeout.ms);
    const abort = () => stop(operationAborted());

    function stop(reason: Error): void {
      if (failure) return;
      failure = reason;
      signalChild(child, stopSignal);
      // What the program has started may keep the pipes open.
      child.stdout?.destroy();
      child.stderr?.destroy();
      clearTimeout(timer);
      timer = setTimeout(() => signalChild(child, 'SIGKILL'), KILL_AFTER_MS);
    }

    function settle(code: number | null): void {
      clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
      if (failure) reject(failure);
      else resolve(code);
    }

    signal?.addEventListener('abort', abort, { once: true });
    for (const stream of ['stdout', 'stderr'] as const) {
      child[stream]?.on('data', (chunk: Buffer) => {
        const refusal = collect(stream, chunk);
        if (refusal) stop(refusal);
      });
    }
    // A program that ends before it has read its input says why by its exit code.
    child.stdin?.on('error', () => {}).end(input);
    child.once('close', settle).on('error', (error) => {
      failure ??= markNothingDone(error);
      settle(null);
    });
  });
}
