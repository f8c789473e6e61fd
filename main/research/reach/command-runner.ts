import { spawn } from 'node:child_process';
import { throwIfAborted, withinLimits } from '../../base/time-limit.ts';
import { findWindowsProgram, type Program } from './windows-program.ts';

/** Runs one program and gives its standard output, trimmed. */
export type CommandRunner = (
  executable: string,
  args: string[],
  timeoutMs: number,
  signal?: AbortSignal,
) => Promise<string>;

const MAX_OUTPUT_BYTES = 256_000;
const MAX_HELD_ERROR_CHARS = 4_000;
const MAX_SHOWN_ERROR_CHARS = 400;

async function findProgram(executable: string): Promise<Program> {
  return process.platform === 'win32' ? findWindowsProgram(executable) : { file: executable, leadingArgs: [] };
}

async function collectOutput(executable: string, args: string[], ended: AbortSignal): Promise<string> {
  const { file, leadingArgs } = await findProgram(executable);
  throwIfAborted(ended);
  const child = spawn(file, [...leadingArgs, ...args], { stdio: ['ignore', 'pipe', 'pipe'], windowsHide: true });
  const kill = () => {
    child.kill();
    child.stdout.destroy();
    child.stderr.destroy();
  };
  ended.addEventListener('abort', kill);
  const output: Buffer[] = [];
  let outputBytes = 0;
  let errorText = '';
  return new Promise((resolve, reject) => {
    child.stdout.on('data', (chunk: Buffer) => {
      output.push(chunk);
      outputBytes += chunk.length;
      if (outputBytes <= MAX_OUTPUT_BYTES) return;
      kill();
      reject(new Error(`${executable} 输出超过安全上限。`));
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errorText = (errorText + text).slice(-MAX_HELD_ERROR_CHARS);
    });
    child.on('error', reject);
    child.once('close', (code) => {
      if (code === 0) return resolve(Buffer.concat(output).toString().trim());
      const reason = errorText.replace(/\s+/g, ' ').slice(0, MAX_SHOWN_ERROR_CHARS);
      reject(new Error(`${executable} 退出码 ${code ?? '未知'}：${reason}`));
    });
  });
}

export const runAgentReachCommand: CommandRunner = (executable, args, timeoutMs, signal) =>
  withinLimits({ signal, timeout: { ms: timeoutMs, message: `${executable} 运行超时。` } }, (ended) =>
    collectOutput(executable, args, ended),
  );
