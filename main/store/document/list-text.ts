import { rowsAtDepth } from './json-chunks.ts';

const ROWS_PER_BLOCK = 32;
const [LIST, RECORD, END] = [Symbol('list'), Symbol('record'), Symbol('end')];

interface Block {
  tokens: unknown[];
  text: Buffer;
}

/**
 * Lists, in order, everything that the value's JSON text depends on. Whatever isn't plain data becomes NaN, which
 * equals nothing, so its text is never used twice.
 */
function collectTokens(value: unknown, tokens: unknown[]): unknown[] {
  if (typeof value !== 'object' || value === null) {
    tokens.push(typeof value === 'function' ? Number.NaN : value);
  } else if (Array.isArray(value)) {
    tokens.push(LIST);
    for (const item of value) collectTokens(item, tokens);
    tokens.push(END);
  } else if (Object.getPrototypeOf(value) === Object.prototype) {
    tokens.push(RECORD);
    for (const key in value) {
      tokens.push(key);
      collectTokens(Reflect.get(value, key), tokens);
    }
    tokens.push(END);
  } else {
    tokens.push(Number.NaN);
  }
  return tokens;
}

const areSame = (a: unknown[], b: unknown[]) => a.length === b.length && a.every((token, index) => token === b[index]);

/**
 * The text of a long list of which few rows change. Nobody has to say which: every row is compared with what its text
 * was made from, and that is cheap, since an unchanged string is the very same string.
 */
export class ListText {
  private blocks: Block[] = [];

  /** How deep the list stands in its document. */
  constructor(private readonly depth: number) {}

  /** The rows in blocks, each without the separators around it. */
  blocksOf(rows: unknown[]): Buffer[] {
    this.blocks = Array.from({ length: Math.ceil(rows.length / ROWS_PER_BLOCK) }, (_, index) => {
      const blockRows = rows.slice(index * ROWS_PER_BLOCK, (index + 1) * ROWS_PER_BLOCK);
      const tokens = collectTokens(blockRows, []);
      const kept = this.blocks[index];
      return { tokens, text: kept && areSame(kept.tokens, tokens) ? kept.text : rowsAtDepth(blockRows, this.depth) };
    });
    return this.blocks.map(({ text }) => text);
  }
}
