export const MAX_TRANSCRIPT_CHARS = 2_097_152;

/** The newest output, kept as chunks: cutting one long text at each chunk would copy all of it each time. */
export class Transcript {
  private chunks: string[] = [];
  private length = 0;

  constructor(
    text = '',
    public truncated = false,
  ) {
    this.append(text);
  }

  append(chunk: string): void {
    if (!chunk) return;
    this.chunks.push(chunk);
    this.length += chunk.length;
    this.truncated ||= this.length > MAX_TRANSCRIPT_CHARS;
    while (this.length - (this.chunks[0]?.length ?? 0) >= MAX_TRANSCRIPT_CHARS) {
      this.length -= this.chunks.shift()?.length ?? 0;
    }
  }

  get isAtLineStart(): boolean {
    return this.chunks.at(-1)?.endsWith('\n') ?? true;
  }

  text(): string {
    const text = this.chunks.join('').slice(-MAX_TRANSCRIPT_CHARS);
    this.chunks = text ? [text] : [];
    this.length = text.length;
    return text;
  }
}
