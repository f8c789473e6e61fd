import type { CommandResult } from '../../../contracts/terminal.ts';

/** Leaves room for the end and the line before it, so that all of it has at most 2^20 characters. */
const MAX_START_CHARS = 1_044_500;
const MAX_END_CHARS = 4_000;

/** Stands where the middle of an output was left out. The dots show that the lines around it are cut. */
export function omissionLine(chars: number): string {
  return `……\n（中间省略 ${chars} 个字符）\n……`;
}

/** One stream of a command's output. Of a very long one only the start and the end, where results and errors stand. */
export class CommandOutput {
  private start = '';
  private end = '';
  private omittedChars = 0;

  add(text: string): void {
    const room = MAX_START_CHARS - this.start.length;
    this.start += text.slice(0, room);
    const end = this.end + text.slice(room);
    this.end = end.slice(-MAX_END_CHARS);
    this.omittedChars += end.length - this.end.length;
  }

  text(): string {
    return this.start + (this.omittedChars > 0 ? omissionLine(this.omittedChars) : '') + this.end;
  }
}

/** The command ran, and is known to be over: its time ran out, or it ended its own shell. */
export class CommandCutShortError extends Error {
  constructor(
    message: string,
    readonly result: CommandResult,
  ) {
    super(message);
  }
}
