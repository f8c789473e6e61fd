const DIGIT = /\d/;
const BEGINS_RAISED_NUMBER = /^[\d+\-\u2212\u2013]/;

/** Joins the runs of a paragraph. Without the "^", 10⁶ would read 106, and 7420 with the footnote mark 1 74201. */
export class RunText {
  text = '';
  private isRaised?: boolean;
  private lastIsRaised = false;
  private lastCharacter = '';

  beginRun(): void {
    this.isRaised = undefined;
  }

  /** A run's own format comes first; what follows is the one before a tracked change. */
  format(isRaised: boolean): void {
    this.isRaised ??= isRaised;
  }

  append(piece: string): void {
    if (!piece) return;
    const isRaised = this.isRaised === true;
    const beginsRaised = isRaised && !this.lastIsRaised;
    if (beginsRaised && DIGIT.test(this.lastCharacter) && BEGINS_RAISED_NUMBER.test(piece)) this.text += '^';
    this.text += piece;
    this.lastIsRaised = isRaised;
    this.lastCharacter = piece.slice(-1);
  }
}
