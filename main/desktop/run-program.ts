import { execFile, spawn } from 'node:child_process';
import { errorCode } from '../../contracts/errors.ts';

export interface Command {
  program: string;
  args: string[];
  /** Texts travel to scripts in variables, never inside the script. */
  env?: Record<string, string>;
}

/** What a desktop program printed and how it ended; nothing when it isn't installed. */
export function runProgram({ program, args, env }: Command): Promise<{ code: number; output: string } | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, { env: { ...process.env, ...env }, windowsHide: true }, (error, output) => {
      if (errorCode(error) === 'ENOENT') resolve(undefined);
      else resolve({ code: error ? Number(error.code ?? -1) : 0, output });
    });
  });
}

/** An opener may live as long as the application that it opens: after this time it counts as successful. */
const OPENER_WAIT_MS = 1_500;

/** Starts a program that outlives Quillfen. Gives an error text, empty on success. */
export function startOpener({ program, args }: Command): Promise<string> {
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: 'ignore', detached: true });
    child.unref();
    setTimeout(() => resolve(''), OPENER_WAIT_MS).unref();
    child.once('error', () => resolve(`找不到用于打开文件和链接的系统程序 ${program}。`));
    // The Windows explorer ends with 1 whatever happened.
    child.once('exit', (code) => resolve(code && program !== 'explorer' ? '系统没有可以打开它的应用。' : ''));
  });
}
