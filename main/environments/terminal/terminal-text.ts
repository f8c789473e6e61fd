// A terminal's output as plain text.

const OPERATING_SYSTEM_COMMAND = /\x1b\][^\x07]*?(?:\x07|\x1b\\)/g;
const CONTROL_SEQUENCE = /\x1b\[[0-?]*[ -/]*[@-~]/g;
const CHARACTER_SET = /\x1b[()][0-9A-Z]/g;
const CONTROL_CHARACTER = /[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g;
/** A terminal puts a carriage return before every line feed, also before one that has its own. */
const CARRIAGE_RETURNS = /\r+(\n?)/g;
const UNFINISHED_SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*|[()])?$/;
/** A sequence that is still open after this many characters was none: binary data holds stray escapes. */
const MAX_HELD_CHARS = 8_192;

function withoutSequences(text: string): string {
  return text.replace(CONTROL_SEQUENCE, '').replace(CHARACTER_SET, '').replace(CONTROL_CHARACTER, '');
}

function withPlainLineEnds(text: string): string {
  return text.replace(CARRIAGE_RETURNS, (_, lineFeed: string) => (lineFeed ? '\r\n' : '\n'));
}

export function cleanTerminalText(text: string): string {
  return withPlainLineEnds(withoutSequences(text.replace(OPERATING_SYSTEM_COMMAND, '')));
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
    // Only what follows carriage returns tells whether they belong to a line's end.
    const [heldReturns = ''] = /\r+$/.exec(cleaned) ?? [];
    this.held = heldReturns + text.slice(cut);
    return withPlainLineEnds(cleaned.slice(0, cleaned.length - heldReturns.length));
  }

  end(): string {
    const rest = cleanTerminalText(this.held);
    this.held = '';
    return rest;
  }
}
