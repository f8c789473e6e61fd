import type { CommandResult } from '../../../contracts/terminal.ts';

export const MAX_COMMAND_OUTPUT_CHARS = 1_048_576;
const KEPT_END_CHARS = 4_000;

/** One stream of a command's output. Past the limit, the rest is dropped but for its very end. */
export class CommandOutput {
  private start = '';
  private end = '';

  add(text: string): void {
    const room = MAX_COMMAND_OUTPUT_CHARS - this.start.length;
    this.start += text.slice(0, room);
    if (text.length > room) this.end = (this.end + text.slice(room)).slice(-KEPT_END_CHARS);
  }

  /** A failed command says why at the end, so its real end takes the last of the room. */
  text(code: number | null): string {
    return code === 0 ? this.start : this.start.slice(0, MAX_COMMAND_OUTPUT_CHARS - this.end.length) + this.end;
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
