/*
 * Holds the checks on a command before it runs: blanks are trimmed first, so spaces alone count as
 * empty, and both refusals are marked as having done nothing.
 */
import { nothingDoneError } from '../../../contracts/errors.ts';
import { MAX_COMMAND_CHARS } from '../../../contracts/terminal.ts';
import { trimmedText } from '../../../contracts/values.ts';

export const DEFAULT_COMMAND_TIMEOUT_MS = 120_000;

export const commandTimeoutMessage = (seconds: number) => `命令运行超过 ${seconds} 秒，已中断。`;

export function checkedCommand(text: unknown): string {
  const command = trimmedText(text);
  if (!command) throw nothingDoneError('命令不能为空。');
  if (command.length > MAX_COMMAND_CHARS) throw nothingDoneError('单条终端命令不能超过 4000 个字符。');
  return command;
}
