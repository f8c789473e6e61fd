import { POSIX_SOURCING_LINE } from '../../base/platform.ts';
import { doneMarkPattern, donePrefix, startMark } from './marks.ts';
import { TerminalTextStream } from './terminal-text.ts';

const MAX_PRELUDE_CHARS = 16_384;
const MAX_MARKER_CHARS = 16_384;
/** A withdrawn command's sourcing line may start this command, whose own line is then echoed after the start mark. */
const LATE_ECHO = `${POSIX_SOURCING_LINE}\n`;

export interface DoneMarker {
  code: number;
  /** Empty when the shell named none. */
  cwd: string;
  /** The raw text that came after the marker. */
  rest: string;
}

/** Finds one command's output in what the shell prints, wherever the chunks happen to end. */
export class MarkerScanner {
  hasStarted = false;
  private unscanned = '';
  private readonly text = new TerminalTextStream();
  private readonly start: RegExp;
  private readonly prefix: string;
  private readonly done: RegExp;

  constructor(token: string) {
    this.start = new RegExp(`${startMark(token)}[^\\n]*\\n`);
    this.prefix = donePrefix(token);
    this.done = doneMarkPattern(token);
  }

  /** Gives the cleaned output that this chunk adds, and the marker once it is whole. */
  push(chunk: string): { output: string; marker?: DoneMarker } {
    this.unscanned += chunk;
    if (!this.hasStarted && !this.skipPrelude()) return { output: '' };
    this.unscanned = this.unscanned.replace(LATE_ECHO, '');
    const { unscanned } = this;
    const found = this.done.exec(unscanned);
    const end = found?.index ?? this.possibleMarkerStart();
    const output = this.text.push(unscanned.slice(0, end));
    this.unscanned = found ? '' : unscanned.slice(end);
    if (!found) return { output };
    const [whole, code, folder = ''] = found;
    const cwd = Buffer.from(folder, 'base64').toString();
    return {
      output: output + this.text.end(),
      marker: { code: Number(code), cwd, rest: unscanned.slice(end + whole.length) },
    };
  }

  /** What was held back of a command that ends without its marker. Before the start mark, that is all there was. */
  end(): string {
    return this.text.push(this.unscanned) + this.text.end();
  }

  /** A greeting, a prompt and the echo of the sourcing line come before the start mark. */
  private skipPrelude(): boolean {
    const found = this.start.exec(this.unscanned);
    this.unscanned = this.unscanned.slice(found ? found.index + found[0].length : -MAX_PRELUDE_CHARS);
    this.hasStarted = found !== null;
    return this.hasStarted;
  }

  private possibleMarkerStart(): number {
    const { unscanned, prefix } = this;
    const whole = unscanned.indexOf(prefix, unscanned.length - MAX_MARKER_CHARS);
    if (whole >= 0) return whole;
    let at = unscanned.indexOf('_', unscanned.length - prefix.length);
    while (at >= 0 && !prefix.startsWith(unscanned.slice(at))) at = unscanned.indexOf('_', at + 1);
    return at >= 0 ? at : unscanned.length;
  }
}
