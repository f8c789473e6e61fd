import type { Code, Construct, State, TokenizeContext, TokenType } from 'micromark-util-types';

/** A token with its parts, each as many characters long as it says. */
export interface LinePiece {
  type: TokenType;
  parts: [type: TokenType, length: number][];
}

const MAX_PIECE_LENGTH = 4_000;

/** What the line holds from here on. The parser keeps each line whole. */
function restOfLine(context: TokenizeContext): string {
  const start = context.now();
  start._bufferIndex = Math.max(0, start._bufferIndex);
  return context.sliceSerialize({ start, end: { ...start, _bufferIndex: start._bufferIndex + MAX_PIECE_LENGTH } });
}

/** A construct of the Markdown parser for what `match` finds in a line behind a character that `follows` accepts. */
export function lineConstruct(
  match: (rest: string, context: TokenizeContext) => LinePiece | undefined,
  follows: (previous: Code) => boolean = () => true,
): Construct {
  return {
    previous: follows,
    tokenize(effects, ok, nok) {
      let parts: LinePiece['parts'] = [];
      let outer: TokenType;
      let consumed = 0;
      const consume: State = (code) => {
        const [[type, length] = []] = parts;
        if (!type) {
          effects.exit(outer);
          return ok(code);
        }
        if (consumed === 0) effects.enter(type);
        if (consumed === length) {
          effects.exit(type);
          parts = parts.slice(1);
          consumed = 0;
          return consume(code);
        }
        consumed += 1;
        effects.consume(code);
        return consume;
      };
      return (code) => {
        const piece = follows(this.previous) && match(restOfLine(this), this);
        if (!piece) return nok(code);
        ({ type: outer, parts } = piece);
        effects.enter(outer);
        return consume(code);
      };
    },
  };
}
