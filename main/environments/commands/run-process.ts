/*
 * Runs a program through runChild and gathers what it prints into one result of limited size. Each
 * chunk passes through its stream's decoder into its CommandOutput, and the texts are put together
 * when the program ends or its time runs out.
 */
import { StringDecoder } from 'node:string_decoder';
import type { CommandResult } from '../../../contracts/terminal.ts';
import { type ChildRequest, runChild } from '../child-process.ts';
import { CommandCutShortError, CommandOutput } from './command-output.ts';

interface ProcessOptions extends Pick<ChildRequest, 'cwd' | 'env' | 'signal'> {
  timeoutMessage?: (seconds: number) => string;
}

const isolatedTimeout = (seconds: number) => `隔离命令运行超过 ${seconds} 秒，已终止。`;

/** Any exit code is a result. */
export async function runProcess(
  executable: string,
  args: string[],
  timeoutMs: number,
  { timeoutMessage = isolatedTimeout, ...options }: ProcessOptions = {},
): Promise<CommandResult> {
  const outputs = { stdout: new CommandOutput(), stderr: new CommandOutput() };
  // A chunk can end in the middle of a character. The decoder keeps those bytes for the next
  // chunk, so each stream needs its own.
  const decoders = { stdout: new StringDecoder(), stderr: new StringDecoder() };
  const resultWith = (code: number | null) => ({
    code,
    stdout: outputs.stdout.text(),
    stderr: outputs.stderr.text(),
  });
  // Called only when the time runs out, so the error carries the output gathered until then.
  const failure = () => new CommandCutShortError(timeoutMessage(Math.round(timeoutMs / 1000)), resultWith(null));
  const code = await runChild({
    ...options,
    executable,
    args,
    timeout: { ms: timeoutMs, failure },
    // The docker client would only pass a gentler signal on to the container, and keep waiting.
    stopSignal: 'SIGKILL',
    collect(stream, chunk) {
      outputs[stream].add(decoders[stream].write(chunk));
    },
  });
  return resultWith(code);
}
