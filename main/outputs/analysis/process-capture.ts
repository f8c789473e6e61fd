import { type ChildProcess, spawn } from 'node:child_process';
import type { AnalysisLanguage } from '../../../contracts/analysis.ts';

export const MAX_CAPTURE_CHARS = 1024 * 1024;
/** A descendant that escaped the kill may hold the streams open for ever. */
const CLOSE_WAIT_MS = 1_500;
const OVERFLOW_NOTICE = '[Quillfen：输出超过 1 MB，后续内容已截断。]';
const LOCALE_VARIABLES = ['LANG', 'LANGUAGE', 'LC_ALL', 'LC_CTYPE', 'LC_MESSAGES'];

export interface Host {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
}

export interface CaptureOptions {
  timeoutMs: number;
  cwd?: string;
  /** Added to the host's environment. */
  env?: Record<string, string>;
  language?: AnalysisLanguage;
  signal?: AbortSignal;
  host?: Host;
}

export interface CapturedProcess {
  /** Null when a signal ended the process. */
  code: number | null;
  stdout: string;
  stderr: string;
  timedOut: boolean;
  aborted: boolean;
  durationMs: number;
}

export const utf8Locale = (platform: NodeJS.Platform) => (platform === 'darwin' ? 'en_US.UTF-8' : 'C.UTF-8');

/** R can't parse Chinese without a UTF-8 locale, but on Windows it doesn't know "C.UTF-8". */
export function cleanRuntimeEnvironment(
  language: AnalysisLanguage | undefined,
  additions: Record<string, string> = {},
  host: Host = process,
): NodeJS.ProcessEnv {
  const env = { ...host.env, ...additions };
  if (language !== 'r') return env;
  if (host.platform === 'win32') {
    for (const name of LOCALE_VARIABLES) if (/C\.UTF-8/i.test(env[name] ?? '')) delete env[name];
  } else if (!/utf-?8/i.test(env.LC_ALL || env.LC_CTYPE || env.LANG || '')) {
    env.LC_ALL = utf8Locale(host.platform);
  }
  return env;
}

function terminateProcessTree(child: ChildProcess): void {
  if (child.pid === undefined) return;
  const killChild = () => child.kill('SIGKILL');
  if (process.platform === 'win32') {
    // The tree is found through its root, which must therefore still be alive.
    const taskkill = spawn('taskkill.exe', ['/PID', String(child.pid), '/T', '/F'], {
      windowsHide: true,
      stdio: 'ignore',
    });
    taskkill.once('error', killChild).once('exit', killChild);
    return;
  }
  try {
    process.kill(-child.pid, 'SIGKILL');
  } catch {
    // The group has ended already, or isn't ours to signal.
    killChild();
  }
}

/** Collects both streams up to their limit; the result gives what has come so far. */
function collectOutput(child: ChildProcess): () => Pick<CapturedProcess, 'stdout' | 'stderr'> {
  const texts = { stdout: '', stderr: '' };
  let hasOverflowed = false;
  for (const name of ['stdout', 'stderr'] as const) {
    child[name]?.setEncoding('utf8').on('data', (piece: string) => {
      const room = MAX_CAPTURE_CHARS - texts[name].length;
      hasOverflowed ||= piece.length > room;
      texts[name] += piece.slice(0, room);
    });
  }
  return () => {
    const { stdout, stderr } = texts;
    if (!hasOverflowed) return { stdout, stderr };
    return { stdout, stderr: `${stderr}${stderr.endsWith('\n') ? '' : '\n'}${OVERFLOW_NOTICE}\n` };
  };
}

/** Fails only when the process can't be started. Every other outcome is in the result. */
export function captureProcess(command: string, args: string[], options: CaptureOptions): Promise<CapturedProcess> {
  const { timeoutMs, cwd, env, language, signal, host } = options;
  const startedMs = Date.now();
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd,
      env: cleanRuntimeEnvironment(language, env, host),
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
      // A process group of its own, so that a stop also reaches the script's workers.
      detached: process.platform !== 'win32',
    });
    const output = collectOutput(child);
    const causes = { timedOut: false, aborted: false };
    const timers = [setTimeout(() => terminate('timedOut'), timeoutMs)];
    const abort = () => terminate('aborted');

    function terminate(cause: keyof typeof causes): void {
      causes[cause] = true;
      terminateProcessTree(child);
      timers.push(setTimeout(() => finish(child.exitCode), CLOSE_WAIT_MS));
    }
    function release(): void {
      for (const timer of timers) clearTimeout(timer);
      signal?.removeEventListener('abort', abort);
      child.stdout?.destroy();
      child.stderr?.destroy();
    }
    function finish(code: number | null): void {
      release();
      resolve({ code, ...output(), ...causes, durationMs: Date.now() - startedMs });
    }

    child.once('close', finish).on('error', (error) => {
      release();
      reject(error);
    });
    if (signal?.aborted) abort();
    else signal?.addEventListener('abort', abort, { once: true });
  });
}
