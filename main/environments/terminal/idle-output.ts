import { withoutOwnLines } from './marks.ts';
import { TerminalTextStream } from './terminal-text.ts';

const ECHO_WINDOW_MS = 750;

/** What the shell prints between commands, as the transcript gets it. */
export class IdleOutput {
  private readonly text = new TerminalTextStream();
  private echoes: string[] = [];
  private echoesEndAt = 0;

  /** The Windows console paints its screen again after a command, which repeats the output and the prompt. */
  constructor(private readonly suppressesEchoes: boolean) {}

  push(chunk: string): string {
    let text = withoutOwnLines(this.text.push(chunk));
    if (performance.now() > this.echoesEndAt) this.echoes = [];
    this.echoes = this.echoes.filter((echo) => {
      const isRepeated = text.includes(echo);
      text = text.replace(echo, '');
      return !isRepeated;
    });
    return text;
  }

  /** Gives the prompt from the raw text that followed a command's marker. */
  resumeAfter(output: string, rest: string): string {
    this.text.end();
    const prompt = this.text.push(rest).trimStart();
    this.echoes = this.suppressesEchoes && output.trim() ? [output.trim(), prompt].filter(Boolean) : [];
    this.echoesEndAt = performance.now() + ECHO_WINDOW_MS;
    return prompt;
  }
}
