// A terminal's output as plain text.

const OPERATING_SYSTEM_COMMAND = /\x1b\][^\x07]*?(?:\x07|\x1b\\)/g;
const CONTROL_SEQUENCE = /\x1b\[[0-?]*[ -/]*[@-~]/g;
const CHARACTER_SET = /\x1b[()][0-9A-Z]/g;
const CONTROL_CHARACTER = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g;
const LONE_CARRIAGE_RETURN = /\r(?!\n)/g;
const UNFINISHED_SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*|[()])?$/;
/** A sequence that is still open after this many characters was none: binary data holds stray escapes. */
const MAX_HELD_CHARS = 8_192;

function withoutSequences(text: string): string {
  return text.replace(CONTROL_SEQUENCE, '').replace(CHARACTER_SET, '').replace(CONTROL_CHARACTER, '');
}

export function cleanTerminalText(text: string): string {
  return withoutSequences(text.replace(OPERATING_SYSTEM_COMMAND, '')).replace(LONE_CARRIAGE_RETURN, '\n');
}

/** Cleans output chunk by chunk. What a chunk leaves unfinished waits for the next one. */
export class TerminalTextStream {
  private held = '';

  push(chunk: string): string {
    const text = (this.held + chunk).replace(OPERATING_SYSTEM_COMMAND, '');
    const openCommand = text.indexOf('\x1b]', text.length - MAX_HELD_CHARS);
    const unfinished = openCommand >= 0 ? openCommand : text.search(UNFINISHED_SEQUENCE);
    const cut = unfinished >= 0 ? unfinished : text.length;
    const cleaned = withoutSequences(text.slice(0, cut));
    // Only what follows a carriage return tells whether it is half of a line's end.
    const heldReturn = cleaned.endsWith('\r') ? '\r' : '';
    this.held = heldReturn + text.slice(cut);
    return cleaned.slice(0, cleaned.length - heldReturn.length).replace(LONE_CARRIAGE_RETURN, '\n');
  }

  end(): string {
    const rest = cleanTerminalText(this.held);
    this.held = '';
    return rest;
  }
}
