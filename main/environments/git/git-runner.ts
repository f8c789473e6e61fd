import { resolve } from 'node:path';
import { throwIfAborted } from '../../base/time-limit.ts';
import { type OutputStream, runChild } from '../child-process.ts';

const COMMON_ENVIRONMENT = {
  GIT_TERMINAL_PROMPT: '0',
  GCM_INTERACTIVE: 'Never',
  // Otherwise a status read takes the index lock, and the user's own commit fails on it.
  GIT_OPTIONAL_LOCKS: '0',
};
/** Settings of the user's that would change the output that is parsed here. */
const COMMON_SETTINGS = ['color.ui=false', 'core.quotepath=false', 'log.showSignature=false', 'diff.submodule=short'];
/**
 * Looking at a folder starts no program that the folder names: neither a file monitor, nor anything in the settings of a
 * repository that is only made of ordinary files (`HEAD`, `config`, …), as the agent or a download can leave them.
 */
const SAFE_SETTINGS = ['core.fsmonitor=', 'safe.bareRepository=explicit'];

export const KILLED = -1;
const MAX_COMPARISONS = 10;

/** What tells one service's git calls from another's. */
export interface GitPolicy {
  settings?: string[];
  env?: Record<string, string>;
  maxBytes: number;
  timeoutMs?: number;
  /** The refusal, once the bytes read so far are too many. */
  overflow: (bytes: Record<OutputStream, number>, maxBytes: number) => string | undefined;
  /** The failure of a call for which git gave no words. */
  silentFailure: (code: number) => string;
}

export interface GitCallOptions extends Partial<Pick<GitPolicy, 'env' | 'maxBytes' | 'timeoutMs'>> {
  input?: Buffer;
  /** A non-zero exit code is a result. Limits and a failure to start still fail the call. */
  allowFailure?: boolean;
  /** For calls that compare files: git maps them, and is killed when another program shortens one meanwhile. */
  comparesFiles?: boolean;
  /** For calls that write into the user's checkout: ended midway, they would leave half of it behind. */
  outlivesStop?: boolean;
}

export interface GitRunResult {
  /** `KILLED` when the process gave none. */
  code: number;
  stdout: Buffer;
  stderr: string;
}

/** Git, bound to a folder. */
export interface Git {
  folder: string;
  run(args: string[], options?: GitCallOptions): Promise<GitRunResult>;
  /** The trimmed output of a call that must succeed. */
  read(args: string[]): Promise<string>;
  /** The trimmed output; nothing when git exits with another code than 0. */
  tryRead(args: string[]): Promise<string | undefined>;
}

export function bindGit(folder: string, run: Git['run']): Git {
  return {
    folder,
    run,
    read: async (args) => (await run(args)).stdout.toString().trim(),
    async tryRead(args) {
      const { code, stdout } = await run(args, { allowFailure: true });
      return code === 0 ? stdout.toString().trim() : undefined;
    },
  };
}

export class GitRunner {
  private readonly gitPath: string;

  constructor(
    gitPath: string | undefined,
    private readonly policy: GitPolicy,
    private readonly stopped?: AbortSignal,
  ) {
    this.gitPath = gitPath?.trim() || 'git';
  }

  async run(args: string[], options: GitCallOptions = {}): Promise<GitRunResult> {
    const attempts = options.comparesFiles ? MAX_COMPARISONS : 1;
    let result = await this.runOnce(args, options);
    for (let count = 1; count < attempts && result.code === KILLED; count++) result = await this.runOnce(args, options);
    const { code, stderr } = result;
    if (code !== 0 && !options.allowFailure) throw new Error(stderr || this.policy.silentFailure(code));
    return result;
  }

  private async runOnce(args: string[], options: GitCallOptions): Promise<GitRunResult> {
    const { policy, stopped } = this;
    throwIfAborted(stopped);
    const { maxBytes = policy.maxBytes, timeoutMs = policy.timeoutMs } = options;
    const chunks: Record<OutputStream, Buffer[]> = { stdout: [], stderr: [] };
    const bytes = { stdout: 0, stderr: 0 };
    const exitCode = await runChild({
      executable: this.gitPath,
      args: [
        ...[...COMMON_SETTINGS, ...SAFE_SETTINGS, ...(policy.settings ?? [])].flatMap((setting) => ['-c', setting]),
        ...args,
      ],
      env: { ...process.env, ...COMMON_ENVIRONMENT, ...policy.env, ...options.env },
      input: options.input,
      timeout: timeoutMs
        ? { ms: timeoutMs, failure: () => new Error(`Git 操作超过 ${Math.round(timeoutMs / 1000)} 秒，已停止。`) }
        : undefined,
      signal: options.outlivesStop ? undefined : stopped,
      // Git removes its lock files on this signal, and can't on SIGKILL.
      stopSignal: 'SIGTERM',
      collect(stream, chunk) {
        chunks[stream].push(chunk);
        bytes[stream] += chunk.length;
        const refusal = policy.overflow(bytes, maxBytes);
        return refusal ? new Error(refusal) : undefined;
      },
    });
    return {
      code: exitCode ?? KILLED,
      stdout: Buffer.concat(chunks.stdout),
      stderr: Buffer.concat(chunks.stderr).toString().trim(),
    };
  }

  git(path: string): Git {
    const folder = resolve(path);
    return bindGit(folder, (args, options) => this.run(['-C', folder, ...args], options));
  }
}
