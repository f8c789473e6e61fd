import { spawn } from 'node:child_process';

export interface PowerShellCall {
  /** What follows `-NoProfile -NonInteractive`. */
  args: string[];
  /** Added to the application's own environment. */
  env?: NodeJS.ProcessEnv;
  timeoutMs: number;
  timeoutMessage: string;
  /** Kills the process, which then ends without a code. */
  signal?: AbortSignal;
}

export interface PowerShellOutcome {
  code: number | null;
  output: string;
  errorOutput: string;
}

/** Fails only when the process can't start or outlasts its time. */
export function runPowerShell(call: PowerShellCall): Promise<PowerShellOutcome> {
  return new Promise((resolve, reject) => {
    const child = spawn('powershell.exe', ['-NoProfile', '-NonInteractive', ...call.args], {
      env: { ...process.env, ...call.env },
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    const outcome = { output: '', errorOutput: '' };
    // The streams' own decoding joins a character that arrives in two pieces.
    child.stdout.setEncoding('utf8').on('data', (text: string) => (outcome.output += text));
    child.stderr.setEncoding('utf8').on('data', (text: string) => (outcome.errorOutput += text));
    const timer = setTimeout(() => {
      child.kill();
      reject(new Error(call.timeoutMessage));
    }, call.timeoutMs);
    call.signal?.addEventListener('abort', () => child.kill(), { once: true });
    child.once('error', reject);
    child.once('close', (code) => {
      clearTimeout(timer);
      resolve({ code, ...outcome });
    });
  });
}
