/*
 * Builds a native shell call from one command line and runs it under the default time limit.
 * Nothing carries over between calls: a `cd` or a variable is gone for the next one.
 */
import type { CommandResult } from '../../contracts/terminal.ts';
import { nativeShellSpec } from '../base/platform.ts';
import { checkedCommand, commandTimeoutMessage, DEFAULT_COMMAND_TIMEOUT_MS } from './commands/command-line.ts';
import { runProcess } from './commands/run-process.ts';
import { shellEnvironment } from './commands/shell-environment.ts';

/** Runs one command in a shell of its own, apart from any task's terminal. */
export async function runSingleCommand(folder: string, command: string): Promise<CommandResult> {
  const shell = nativeShellSpec();
  // The command is checked while the arguments are built, so a rejected one starts no process.
  return runProcess(shell.executable, shell.commandArguments(checkedCommand(command)), DEFAULT_COMMAND_TIMEOUT_MS, {
    cwd: folder,
    env: shellEnvironment(process.env),
    timeoutMessage: commandTimeoutMessage,
  });
}
